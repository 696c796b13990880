/*
 * Keeps the latest session and presence reports in memory and answers questions about them.
 * UpdateFromPayload fills three maps under one mutex: sessions by user and session, presence by
 * user, and an index from thread or folder to the users on it. Sweeps run only at the end of an
 * update and at most once in five seconds, so the queries check the age of each report again
 * before they count it. Changes receives the reports that arrive, and the sessions that are
 * replaced, swept or cleared.
 */
#include "syncer/core/presence.h"

#include <algorithm>
#include <cstdlib>
#include <ranges>
#include <string_view>

#include "syncer.pb.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/changes.h"

namespace syncer {
namespace {

// Between 20 and 60 seconds of age a session is still stored but no longer counts as active or
// present. At exactly 60 it is not yet stale, at 61 it is.
constexpr int64_t kStaleSeconds = 60;
constexpr int64_t kActiveSeconds = 20;
constexpr int64_t kReachableSeconds = 300;
constexpr int64_t kCleanupIntervalUsec = 5000000;
constexpr size_t kIdSize = 11;

// Whole seconds since a moment given in milliseconds since 1970. Negative for
// one in the future, which counts as fresh.
int64_t Age(int64_t msec) { return timestamp() / 1000000 - msec / 1000; }

// A session that does not say when it was reported is never stale and never
// active.
bool IsSessionStale(const Session& session) {
  return session.has_now() && Age(session.now()) > kStaleSeconds;
}

bool IsSessionFresh(const Session& session) {
  return session.has_now() && Age(session.now()) < kActiveSeconds;
}

bool IsSessionActive(const Session& session) {
  return session.active() && IsSessionFresh(session);
}

// Wider than IsSessionActive: a session with only active2 set counts as being on a thread, but not
// as writing a message.
bool IsSessionPresent(const Session& session) {
  return (session.active() || session.active2()) && IsSessionFresh(session);
}

bool IsUserReachable(const UserPresence& presence) {
  return presence.has_last_reachable() &&
         Age(presence.last_reachable()) < kReachableSeconds;
}

// Which of a user's devices to show: the highest.
int DeviceRank(proto::http::Device::Type device) {
  // Types without a case rank 0, the same as the UNKNOWN that a summary starts with, so they never
  // replace it.
  switch (device) {
    case proto::http::Device::IPHONE:
    case proto::http::Device::ANDROID_PHONE:
      return 1;
    case proto::http::Device::IPAD:
    case proto::http::Device::ANDROID_TABLET:
      return 2;
    case proto::http::Device::WEB:
      return 3;
    case proto::http::Device::MAC:
    case proto::http::Device::WINDOWS:
      return 4;
    default:
      return 0;
  }
}

// The entries of a map whose keys have this first part.
template <typename Map>
auto EntriesOf(const Map& map, const std::string& first) {
  // Adding a zero byte gives the very next string in sort order. The range for "t1" therefore ends
  // before "t10", and takes in every second part.
  return std::ranges::subrange(map.lower_bound({first, ""}),
                               map.lower_bound({first + '\0', ""}));
}

}  // namespace

PresenceSummary::PresenceSummary() : device(proto::http::Device::UNKNOWN) {}

Presence::Presence(const std::string& user_id) : user_id_(user_id) {}
Presence::~Presence() = default;

void Presence::UpdateFromPayload(
    const google::protobuf::RepeatedPtrField<Session>& sessions,
    const google::protobuf::RepeatedPtrField<UserPresence>& presence_updates,
    Changes* changes) {
  Lock lock(&mutex_);
  for (const Session& session : sessions) {
    // Comes before the check for staleness, so a report that is too old to store is still told.
    changes->AddSession(session);
    if (IsSessionStale(session)) continue;
    const auto copy = std::make_shared<const Session>(session);
    const std::set<std::string> object_ids = SessionObjectIds(session);
    // For a new session this creates an empty pointer, which the check below takes as "not seen
    // before". The reference stays valid because nothing is added to or erased from sessions_
    // until it is assigned.
    std::shared_ptr<const Session>& stored =
        sessions_[{session.user_id(), session.session_id()}];
    if (stored) {
      for (const std::string& left : SessionObjectIds(*stored)) {
        if (!object_ids.contains(left)) {
          object_sessions_.erase({left, session.user_id()});
        }
      }
      // The old report is told as well, because it may name a thread or folder that the new one
      // lacks. After a move from one thread to another both are told.
      changes->AddSession(*stored);
    }
    stored = copy;
    if (!IsSessionPresent(session)) continue;
    for (const std::string& id : object_ids) SetObjectSession(id, copy);
  }
  for (const UserPresence& presence : presence_updates) {
    changes->AddUserPresence(presence);
    user_presence_[presence.user_id()] =
        std::make_shared<const UserPresence>(presence);
  }
  // Runs after the new reports are stored, so a session renewed by this payload is judged by its
  // new time.
  RemoveStaleSessions(changes);
}

void Presence::SetObjectSession(const std::string& object_id,
                                const std::shared_ptr<const Session>& session) {
  std::shared_ptr<const Session>& stored =
      object_sessions_[{object_id, session->user_id()}];
  // The order within a payload does not matter: the report with the later time wins, and it will
  // count as present the longest. On equal times the stored one stays.
  if (!stored || session->now() > stored->now()) stored = session;
}

void Presence::RemoveStaleSessions(Changes* changes) {
  // The steady clock keeps the interval right when the system's time is set back. The age of a
  // session is still measured on the system's clock.
  const int64_t now = steady_timestamp();
  if (now < next_cleanup_usec_) return;
  next_cleanup_usec_ = now + kCleanupIntervalUsec;
  std::erase_if(sessions_, [changes](const auto& entry) {
    if (!IsSessionStale(*entry.second)) return false;
    // Must happen before the entry is erased, since the session is read here for the last time.
    changes->AddSession(*entry.second);
    return true;
  });
  // Index entries go as soon as they are not present, after 20 seconds, while sessions_ keeps its
  // own pointer to the session until it is stale.
  std::erase_if(object_sessions_, [](const auto& entry) {
    return !IsSessionPresent(*entry.second);
  });
}

void Presence::ClearSessions(Changes* changes) {
  Lock lock(&mutex_);
  // Told before the maps are emptied. The users' presence stays, so somebody reachable can still
  // be online without a session.
  for (const auto& [key, session] : sessions_) changes->AddSession(*session);
  sessions_.clear();
  object_sessions_.clear();
}

bool Presence::HasActiveSession(const std::string& object_id) {
  Lock lock(&mutex_);
  for (const auto& [key, session] : EntriesOf(object_sessions_, object_id)) {
    if (key.second != user_id_ && IsSessionPresent(*session)) return true;
  }
  // The index holds just one session for each user and object, so the signed-in user's windows
  // have to be counted in sessions_. One of them is taken to be the window that asks, hence more
  // than one is needed.
  int own_sessions = 0;
  for (const auto& [key, session] : EntriesOf(sessions_, user_id_)) {
    if (session->thread_id() == object_id && IsSessionPresent(*session)) {
      ++own_sessions;
    }
  }
  return own_sessions > 1;
}

void Presence::GetMessagingUsers(const std::string& key,
                                 std::map<std::string, int64_t>* users) {
  Lock lock(&mutex_);
  for (const auto& [user_and_session, session] : sessions_) {
    if (!IsSessionActive(*session)) continue;
    std::map<std::string, int64_t> entries;
    ParseMessaging(session->messaging(), &entries);
    // Compares the whole name, so "t1" does not find an entry "t10-5".
    const auto entry = entries.find(key);
    if (entry != entries.end()) {
      (*users)[user_and_session.first] = entry->second;
    }
  }
}

bool Presence::IsUserOnline(const std::string& user_id) {
  if (user_id == user_id_) return true;
  Lock lock(&mutex_);
  for (const auto& [key, session] : EntriesOf(sessions_, user_id)) {
    if (IsSessionActive(*session)) return true;
  }
  // Without an active session, having been reachable in the last 300 seconds is enough.
  const auto presence = user_presence_.find(user_id);
  return presence != user_presence_.end() && IsUserReachable(*presence->second);
}

void Presence::GetPresenceSummary(const std::string& user_id,
                                  PresenceSummary* summary) {
  Lock lock(&mutex_);
  for (const auto& [key, session] : EntriesOf(sessions_, user_id)) {
    // Stricter than IsUserOnline, which does not ask for active2. Nothing in the summary is reset,
    // so a summary that is used twice gathers the document ids of both calls.
    if (!IsSessionActive(*session) || !session->active2()) continue;
    summary->online = true;
    if (DeviceRank(session->device()) > DeviceRank(summary->device)) {
      summary->device = session->device();
    }
    const bool shows_document = session->mode() == Session::THREAD_MODE ||
                                session->mode() == Session::DOCUMENT_MODE;
    if (shows_document && session->has_document_id()) {
      auto& ids = session->editing() ? summary->editing_doc_ids
                                     : summary->active_doc_ids;
      ids.push_back(session->document_id());
    }
  }
  const auto found = user_presence_.find(user_id);
  if (found == user_presence_.end()) return;
  const UserPresence& presence = *found->second;
  if (IsUserReachable(presence)) {
    summary->online = true;
  } else if (!summary->online &&
             (presence.has_last_active() || presence.has_last_reachable())) {
    // The later of the two moments, turned from milliseconds into seconds. It is left alone when
    // the user is online.
    summary->last_online =
        std::max(presence.last_active(), presence.last_reachable()) / 1000;
  }
}

void Presence::GetActiveUsers(const std::string& object_id,
                              std::set<std::string>* users) {
  Lock lock(&mutex_);
  for (const auto& [key, session] : EntriesOf(object_sessions_, object_id)) {
    if (IsSessionPresent(*session)) users->insert(key.second);
  }
}

std::set<std::string> SessionFolderIds(const Session& session) {
  // Ids of equal size, one character between them.
  const std::string& folders = session.folder_union();
  std::set<std::string> ids;
  // Steps 12 characters, an id of 11 and its separator. A cut-off id at the end is dropped: 22
  // characters give one id, 23 give two.
  for (size_t i = 0; i + kIdSize <= folders.size(); i += kIdSize + 1) {
    ids.insert(folders.substr(i, kIdSize));
  }
  return ids;
}

std::set<std::string> SessionObjectIds(const Session& session) {
  std::set<std::string> ids = SessionFolderIds(session);
  if (session.has_thread_id()) ids.insert(session.thread_id());
  return ids;
}

void ParseMessaging(const std::string& text,
                    std::map<std::string, int64_t>* entries) {
  std::string_view rest = text;
  while (true) {
    const size_t comma = rest.find(',');
    // Without a comma this takes all that is left. The copy ends in a zero byte, which strtoll
    // needs and a view does not promise.
    const std::string item(rest.substr(0, comma));
    // The first dash splits the item and strtoll stops at the next character that is no digit, so
    // "a-1-2" gives 1 for "a", and "t1-x" gives 0.
    const size_t dash = item.find('-');
    (*entries)[item.substr(0, dash)] =
        dash == std::string::npos
            ? 0
            : std::strtoll(item.c_str() + dash + 1, nullptr, 10);
    // The check stands at the end, so an empty text or one behind a last comma still adds an entry
    // with an empty name.
    if (comma == std::string_view::npos) return;
    rest.remove_prefix(comma + 1);
  }
}

}  // namespace syncer
