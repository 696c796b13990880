// The page of an element's frame, and the policy that it is shown with.
//
// An element is a small application inside a document. Its controller frame
// loads the element API, its view frame the element's own files. All texts that
// go into them come from outside: the server, the host or the element's maker.

#ifndef SYNCER_APP_HANDLERS_ELEMENT_FRAME_H_
#define SYNCER_APP_HANDLERS_ELEMENT_FRAME_H_

#include <string>

namespace proto::handlers {
class GetElementFrame_Request;
}

namespace syncer {

class ElementConfig;
class ElementResourceManifest;

std::string ElementFramePage(
    const proto::handlers::GetElementFrame_Request& request,
    const ElementConfig& config, const ElementResourceManifest& manifest);

// The value of a Content-Security-Policy header.
std::string ElementFramePolicy(
    const proto::handlers::GetElementFrame_Request& request,
    const ElementResourceManifest& manifest);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_ELEMENT_FRAME_H_
