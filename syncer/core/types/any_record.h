#ifndef SYNCER_CORE_TYPES_ANY_RECORD_H_
#define SYNCER_CORE_TYPES_ANY_RECORD_H_

namespace google::protobuf {
class Message;
}

namespace syncer {

// A record of whatever class. Message is the name of one class: that of what is
// said in a chat.
using AnyRecord = google::protobuf::Message;

}  // namespace syncer

#endif  // SYNCER_CORE_TYPES_ANY_RECORD_H_
