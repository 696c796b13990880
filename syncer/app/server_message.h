#ifndef SYNCER_APP_SERVER_MESSAGE_H_
#define SYNCER_APP_SERVER_MESSAGE_H_

#include <string>

namespace google::protobuf {
class Message;
}

namespace syncer {

// Parses what came from the server, by whatever road: the answer to a call, a
// bulk payload, a message of the websocket, an import, what a parcel holds.
// False if it is malformed or cut off.
//
// Parsers give up at some depth, and what is stored goes on to the server and
// the editor a few levels deeper than it came. A record that is nested too deep
// for that would take with it whatever travels beside it, so it is left out of
// `message`, with an error in the log.
bool ParseServerMessage(const std::string& bytes,
                        google::protobuf::Message* message);

}  // namespace syncer

#endif  // SYNCER_APP_SERVER_MESSAGE_H_
