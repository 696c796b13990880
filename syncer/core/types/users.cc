// Users and what belongs to one alone: contacts, signals, requests, imports.

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/wire_format_lite.h>

#include <optional>

#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/id.h"
#include "syncer/core/lists/index.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/storage/keys.h"
#include "syncer/core/storage/storage.h"
#include "syncer/core/types/known_type.h"

namespace syncer::types {
namespace {

// Tells the editor only when the count differs: going from 3 to 3 sets no flag, even if other
// signals are unseen now. User passes a time with an empty payload, Signal passes one signal with
// -1 in place of a time. `changes` must not be null here; start-up, which has none, calls the
// method of LocalIndexes directly.
void UpdateUnseenSignals(const Payload& payload, int64_t seen_usec,
                         LocalIndexes* local_indexes, Changes* changes) {
  const uint32_t count = local_indexes->SignalsNumUnseen();
  local_indexes->UpdateUnseenSignals(payload, seen_usec);
  if (local_indexes->SignalsNumUnseen() != count) {
    changes->set_unread_count_changed();
  }
}

// User.read_signals_usec of a stored user. It is asked for with every signal
// that arrives, and a user's record is large: the field is picked from its
// bytes.
std::optional<int64_t> ReadSignalsUsec(const Storage& storage,
                                       const std::string& user_id) {
  using google::protobuf::internal::WireFormatLite;
  // A tag is the field's number and wire type together, so only a varint under this number
  // matches; other fields are skipped.
  constexpr uint32_t kTag =
      WireFormatLite::MakeTag(syncer::User::kReadSignalsUsecFieldNumber,
                              WireFormatLite::WIRETYPE_VARINT);
  std::string bytes;
  // Null stands for an id that isn't a user's and for a user that can't be read. A stored user
  // without the field gives 0 instead.
  if (ID::Type(user_id) != proto::id::USER ||
      !storage.db()->Get(ObjectKey(user_id), &bytes).ok()) {
    return std::nullopt;
  }
  google::protobuf::io::CodedInputStream input(
      reinterpret_cast<const uint8_t*>(bytes.data()),
      static_cast<int>(bytes.size()));
  uint64_t usec = 0;
  // ReadTag gives 0 at the end of the bytes, which ends the loop. The scan doesn't stop at the
  // first match, so the last occurrence counts, as in protobuf's own parsing.
  while (const uint32_t tag = input.ReadTag()) {
    if (tag == kTag ? !input.ReadVarint64(&usec)
                    : !WireFormatLite::SkipField(&input, tag)) {
      break;  // damaged
    }
  }
  return usec;
}

class User : public KnownType<syncer::User, proto::id::USER> {
 public:
  void AddToLocalIndexes(const AnyRecord& record, Storage* storage,
                         LocalIndexes* local_indexes,
                         Changes* changes) const override {
    const syncer::User& user = Cast(record);
    local_indexes->autocomplete()->UpdateUser(user);
    if (user.id() == local_indexes->user_id()) {
      // The company may be another one.
      local_indexes->UpdateContactSiteAndSharing(storage, changes);
      local_indexes->UpdateCompanyDomains(storage, changes);
      // The seen time follows the record in both directions, while the read time below only moves
      // forward: with 50 held for both, a record's 40 is passed on as the seen time but ignored as
      // the read time.
      if (user.seen_signals_usec() != local_indexes->seen_signals_usec()) {
        UpdateUnseenSignals({}, user.seen_signals_usec(), local_indexes,
                            changes);
      }
    }
    // A later time counts, whoever's record tells it.
    if (user.read_signals_usec() > local_indexes->read_signals_usec()) {
      local_indexes->MarkSignalsRead(user.read_signals_usec(), changes);
    }
  }
};

class Signal : public KnownType<syncer::Signal, proto::id::SIGNAL> {
 public:
  void AddToLocalIndexes(const AnyRecord& record, Storage* storage,
                         LocalIndexes* local_indexes,
                         Changes* changes) const override {
    const syncer::Signal& signal = Cast(record);
    Payload payload;
    *payload.add_signals() = signal;
    UpdateUnseenSignals(payload, /*seen_usec=*/-1, local_indexes, changes);
    // Whether a signal is unread depends on the signed-in user's read time; while that user can't
    // be read from storage, the unread signals stay as they are.
    const auto read_usec = ReadSignalsUsec(*storage, local_indexes->user_id());
    if (read_usec) {
      local_indexes->UpdateUnreadSignal(signal, *read_usec, changes);
    }
  }

  void InitializeLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                              const Payload& payload) const override {
    const auto user = storage->Read<syncer::User>(local_indexes->user_id());
    // Both updates below need a time from the stored user, so without one neither is made.
    if (!user) return;
    local_indexes->UpdateUnseenSignals(payload, user->seen_signals_usec());
    local_indexes->UpdateUnreadSignals(payload, user->read_signals_usec());
  }

 protected:
  // A deleted signal still names its entries, with false as their last value: that is how they get
  // deleted from the indexes instead of being left behind. Descending order puts a signal of time
  // 200 before one of time 100.
  std::vector<IndexEntry> Entries(const syncer::Signal& signal) const override {
    const std::string newest_first =
        EncodeOrderedInt64(signal.display_usec(), /*descending=*/true);
    const bool live = !signal.deleted();
    std::vector<IndexEntry> entries = {{"Signal/all", newest_first, live}};
    if (!signal.thread_id().empty()) {
      entries.push_back(
          {"Signal/thread/" + signal.thread_id(), newest_first, live});
    }
    return entries;
  }
};

class Contact : public KnownType<syncer::Contact, proto::id::CONTACT> {
 public:
  // Handles only this one contact, with or without a stored user. What is drawn from all contacts
  // together is left to UpdateLocalIndexes, which is also where the editor is told, so `Changes`
  // goes unused here.
  void AddToLocalIndexes(const AnyRecord& record, Storage* storage,
                         LocalIndexes* local_indexes, Changes*) const override {
    const syncer::Contact& contact = Cast(record);
    const auto user = storage->Read<syncer::User>(contact.user_id());
    if (user) {
      local_indexes->autocomplete()->AddContact(*user, contact);
    } else {
      local_indexes->autocomplete()->AddContactWithoutUser(contact);
    }
    local_indexes->UpdateContact(contact);
  }

  void UpdateLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override {
    local_indexes->UpdateContactRecentAndSiteInvite(changes);
    local_indexes->UpdateContactSiteAndSharing(storage, changes);
  }

  void InitializeLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                              const Payload& payload) const override {
    // All contacts have to be in before UpdateLocalIndexes runs, since it computes from them
    // together. There is no editor to tell yet, hence the null.
    for (const auto& contact : payload.contacts()) {
      local_indexes->UpdateContact(contact);
    }
    UpdateLocalIndexes(storage, local_indexes, nullptr);
  }

 protected:
  std::vector<IndexEntry> Entries(
      const syncer::Contact& contact) const override {
    // A contact that becomes deleted, disabled or a robot loses its entry when that change is
    // written.
    return {{"Contact/affinity", EncodeOrderedDouble(contact.affinity()),
             !contact.deleted() && !contact.disabled() && !contact.robot()}};
  }
};

class UserRequest
    : public KnownType<syncer::UserRequest, proto::id::USER_REQUEST> {
 protected:
  std::vector<IndexEntry> Entries(
      const syncer::UserRequest& request) const override {
    // Oldest first, and only while unanswered: the mere presence of a response takes the request
    // out, whatever it says.
    return {{"UserRequest/all",
             EncodeOrderedInt64(request.created_usec(), /*descending=*/false),
             !request.deleted() && !request.has_user_response()}};
  }
};

class ServiceImport
    : public KnownType<syncer::ServiceImport, proto::id::SERVICE_IMPORT> {
 public:
  void UpdateLocalIndexes(Storage* storage, LocalIndexes* local_indexes,
                          Changes* changes) const override {
    std::vector<syncer::ServiceImport> imports;
    storage->ReadType(type(),
                      [&](const leveldb::Slice&, const AnyRecord& record) {
                        imports.push_back(Cast(record));
                      });
    local_indexes->SetServiceImports(imports, storage, changes);
  }

  // The address book is made last, when the search knows the contacts.
  void InitializeLocalIndexes(Storage*, LocalIndexes*,
                              const Payload&) const override {}
};

}  // namespace

// The classes above sit in an unnamed namespace, so this list is the one way to reach them: a new
// class needs its place here.
Types UserTypes() {
  return {new User, new Signal, new Contact, new UserRequest,
          new ServiceImport};
}

}  // namespace syncer::types
