// Who is writing to whom right now.

#include <algorithm>

#include "handlers.pb.h"
#include "syncer/app/handlers/building_blocks.h"
#include "syncer/app/handlers/handlers.h"
#include "syncer/app/handlers/messages.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/database/database.h"

namespace syncer {

using namespace proto::handlers;  // the requests and responses

namespace {

constexpr int64_t kRecentUsec = 20 * 1000000;

}  // namespace

// The threads that the user writes to, as ParseMessaging (presence.h) reads
// them: the thread that has the focus, and those that were sent a message in
// the last 20 seconds.
bool Handlers::GetMessagingPresence(const GetMessagingPresence_Request& request,
                                    GetMessagingPresence_Response* response,
                                    Changes*) {
  const Lock lock(&presence_mutex_);
  // What lies ahead is from before the clock was set back.
  const int64_t now = timestamp();
  std::erase_if(recent_sends_, [now](const auto& send) {
    const int64_t sent_usec = send.second.sent_usec;
    return sent_usec > now || sent_usec + kRecentUsec < now;
  });
  std::map<std::string, int64_t> threads;
  // Others know a thread that was made here by the server's id alone.
  const Storage& storage = *database_->storage();
  for (const auto& [thread_id, send] : recent_sends_) {
    int64_t& usec = threads[storage.PresentId(thread_id)];
    usec = std::max(usec, send.latest_message_usec);
  }

  const std::string thread_id = storage.PresentId(request.thread_id());
  const bool was_focused =
      storage.PresentId(presence_thread_id_) == thread_id &&
      presence_usec_ <= now && presence_usec_ + kRecentUsec > now;
  if (request.focused() || (request.refresh_only() && was_focused)) {
    threads[thread_id] = LatestMessageUsec(storage, thread_id);
  }
  if (!request.refresh_only()) {
    presence_thread_id_ = thread_id;
    presence_usec_ = request.focused() ? now : 0;
  }

  std::vector<std::string> entries;
  for (const auto& [id, usec] : threads) {
    entries.push_back(id + "-" + std::to_string(usec));
  }
  response->set_presence(JoinWithCommas(entries));
  return true;
}

bool Handlers::GetMessagingUsers(const GetMessagingUsers_Request& request,
                                 GetMessagingUsers_Response* response,
                                 Changes*) {
  std::map<std::string, int64_t> users;
  database_->presence()->GetMessagingUsers(
      database_->storage()->PresentId(request.thread_id()), &users);
  for (const auto& [user_id, usec] : users) {
    auto* user = response->add_users();
    user->set_user_id(user_id);
    user->set_newest_message_usec(usec);
  }
  return true;
}

}  // namespace syncer
