#ifndef SYNCER_APP_HANDLERS_MESSAGES_H_
#define SYNCER_APP_HANDLERS_MESSAGES_H_

#include <cstdint>
#include <string>

namespace syncer {

class Storage;

// When the newest message of a thread that the server has was written, in
// microseconds since 1970; 0 when there is none.
int64_t LatestMessageUsec(const Storage& storage, const std::string& thread_id);

}  // namespace syncer

#endif  // SYNCER_APP_HANDLERS_MESSAGES_H_
