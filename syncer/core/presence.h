#ifndef SYNCER_CORE_PRESENCE_H_
#define SYNCER_CORE_PRESENCE_H_

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "syncer/core/base/mutex.h"

namespace google::protobuf {
template <typename Element>
class RepeatedPtrField;
}
namespace proto::http {
enum Device_Type : int;
}

namespace syncer {

class Changes;
class Session;
class UserPresence;

// What is known of one user's whereabouts.
struct PresenceSummary {
  PresenceSummary();

  bool online = false;
  proto::http::Device_Type device;  // UNKNOWN until a better one is found
  int64_t last_online = 0;          // seconds since 1970
  std::vector<std::string> editing_doc_ids;
  std::vector<std::string> active_doc_ids;
};

// Who is online, and on which threads and folders, as the server reports it. It
// lives in memory alone, one object beside each open database. Any thread may
// call.
class Presence {
 public:
  // The signed-in user.
  explicit Presence(const std::string& user_id);
  ~Presence();

  // Takes in the reports of one payload.
  void UpdateFromPayload(
      const google::protobuf::RepeatedPtrField<Session>& sessions,
      const google::protobuf::RepeatedPtrField<UserPresence>& presence_updates,
      Changes* changes);

  // Forgets all sessions: the connection that reports them is gone.
  void ClearSessions(Changes* changes);

  // Whether somebody else is on the thread. The signed-in user in a second
  // window counts as somebody else.
  bool HasActiveSession(const std::string& object_id);

  // Who is writing a message under `key`, and since when.
  void GetMessagingUsers(const std::string& key,
                         std::map<std::string, int64_t>* users);

  bool IsUserOnline(const std::string& user_id);
  void GetPresenceSummary(const std::string& user_id, PresenceSummary* summary);

  // Adds the users who are on a thread or folder.
  void GetActiveUsers(const std::string& object_id,
                      std::set<std::string>* users);

 private:
  using Key = std::pair<std::string, std::string>;

  void SetObjectSession(const std::string& object_id,
                        const std::shared_ptr<const Session>& session);
  void RemoveStaleSessions(Changes* changes);

  const std::string user_id_;
  Mutex mutex_;
  std::map<std::string, std::shared_ptr<const UserPresence>> user_presence_;
  // By user and session.
  std::map<Key, std::shared_ptr<const Session>> sessions_;
  // By thread or folder, and user: one session of the user on it.
  std::map<Key, std::shared_ptr<const Session>> object_sessions_;
  int64_t next_cleanup_usec_ = 0;  // on the steady clock
};

// The folders that a session shows; the same and its thread.
std::set<std::string> SessionFolderIds(const Session& session);
std::set<std::string> SessionObjectIds(const Session& session);

// Reads a session's list of what its user is writing to, such as
// "t1-1500,t2": a number after "-", else 0.
void ParseMessaging(const std::string& text,
                    std::map<std::string, int64_t>* entries);

}  // namespace syncer

#endif  // SYNCER_CORE_PRESENCE_H_
