// What a search finds of each record that is no thread: its name, and for
// members of the company their e-mail addresses.

#include "autocomplete.pb.h"
#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/autocomplete/word_index.h"

namespace syncer {

using autocomplete::kNone;
using autocomplete::Object;

// Fills the entry for an id and returns its number. Name and visibility decide whether SetName
// runs; when neither changed, as when only the affinity is new, the words stay, including those
// that AddWords put there from e-mail addresses. An empty name hides the entry just as deletion
// does.
uint32_t Autocomplete::UpdateEntry(uint32_t type, const std::string& id,
                                   const std::string& name, bool deleted,
                                   double affinity) {
  const uint32_t entry = index_->GetEntry(id);
  Object& object = index_->objects()[entry];
  const bool hidden = deleted || name.empty();
  // Type 0 stands for an entry that no record has filled yet, so its name is set even if it equals
  // the one held.
  const bool is_changed = object.type == 0 || object.hidden != hidden ||
                          index_->details(entry).name != name;
  object.type = type;
  object.hidden = hidden;
  object.affinity = affinity;
  if (is_changed) {
    index_->SetName(entry, name);
  } else if (deleted) {
    index_->RemoveWords(entry);
  }
  return entry;
}

// Keeps the type, name and affinity. As the flag differs afterwards, a later UpdateEntry that
// shows the entry again also sets its name's words again.
void Autocomplete::HideEntry(const std::string& id) {
  const uint32_t entry = index_->FindEntry(id);
  if (entry == kNone) return;
  index_->RemoveWords(entry);
  index_->objects()[entry].hidden = true;
}

// UpdateUser and AddContact call this with mutex_ already held, so the mutex has to let the same
// thread lock it again. Robots get no entry.
void Autocomplete::AddUser(const User& user, uint32_t type, double affinity) {
  if (user.robot()) return;
  Lock lock(&mutex_);
  const uint32_t entry =
      UpdateEntry(type, user.id(), user.name(),
                  user.deleted() || user.disabled(), affinity);
  Object& object = index_->objects()[entry];
  // The flag is set at the first record that is not deleted, even for a disabled user, and nothing
  // here clears it. Memberships of someone who is deleted later therefore stay hidden.
  if (!user.deleted() && !object.is_user) {
    // From now on the person is no longer found as a member of the company.
    object.is_user = true;
    const auto members = company_members_.find(user.id());
    if (members != company_members_.end()) {
      for (const auto& [id, email] : members->second) HideEntry(id);
    }
  }
  // Needed after each update, since a changed name sets the words anew and the addresses must join
  // them again.
  AddEmailAddresses(entry);
}

void Autocomplete::AddEmailAddresses(uint32_t user) {
  if (!finds_company_members_ || index_->objects()[user].hidden) return;
  const auto members = company_members_.find(*index_->details(user).id);
  if (members == company_members_.end()) return;
  for (const auto& [id, email] : members->second) {
    index_->AddWords(user, email);
  }
}

// A known entry keeps its type and affinity. That is how an affinity stored by
// AddContactWithoutUser survives until the user's own record comes.
void Autocomplete::UpdateUser(const User& user) {
  Lock lock(&mutex_);
  const uint32_t entry = index_->FindEntry(user.id());
  if (entry == kNone) {
    AddUser(user, proto::autocomplete::PERSON, 0);
  } else {
    const Object& object = index_->objects()[entry];
    AddUser(user, object.type, object.affinity);
  }
}

// SetContact runs first, as an argument, so the contact is recorded even when AddUser turns the
// user away as a robot.
void Autocomplete::AddContact(const User& user, const Contact& contact) {
  Lock lock(&mutex_);
  AddUser(user, proto::autocomplete::PERSON, SetContact(user.id(), contact));
}

void Autocomplete::AddContactWithoutUser(const Contact& contact) {
  Lock lock(&mutex_);
  const double affinity = SetContact(contact.user_id(), contact);
  const uint32_t entry = index_->FindEntry(contact.user_id());
  if (entry == kNone) {
    // Keeps the affinity until the user arrives.
    UpdateEntry(proto::autocomplete::PERSON, contact.user_id(), "", true,
                affinity);
  } else {
    index_->objects()[entry].affinity = affinity;
  }
}

// Records or removes the contact and returns the affinity that now counts for the user: that of
// the highest contact id. With "contact2" at 1 and "contact3" at 2 it returns 2, after "contact3"
// is deleted 1, and with no contact left 0.
double Autocomplete::SetContact(const std::string& user_id,
                                const Contact& contact) {
  std::map<std::string, double>& affinities = contacts_[user_id];
  if (contact.deleted()) {
    affinities.erase(contact.id());
    // The thread may meanwhile name another contact; then that link must stay.
    const auto held = contact_ids_by_thread_.find(contact.thread_id());
    if (held != contact_ids_by_thread_.end() && held->second == contact.id()) {
      contact_ids_by_thread_.erase(held);
    }
  } else {
    affinities[contact.id()] = contact.affinity();
    SetId(&contact_ids_by_thread_, contact.thread_id(), contact.id());
  }
  return affinities.empty() ? 0 : affinities.rbegin()->second;
}

void Autocomplete::AddCompanyMember(const CompanyMember& member) {
  Lock lock(&mutex_);
  const bool removed = member.deleted() || member.level() < 0;
  std::map<std::string, std::string>& emails =
      company_members_[member.user_id()];
  if (removed) {
    emails.erase(member.id());
  } else {
    emails[member.id()] = member.email_address();
  }
  // The address is recorded above in either case, but the index holds members only when they are
  // to be found.
  if (!finds_company_members_) return;

  // A member who is also a user gets a hidden entry of their own, and the address leads to the
  // user's entry instead.
  const uint32_t user = index_->FindEntry(member.user_id());
  const bool is_user = user != kNone && index_->objects()[user].is_user;
  const uint32_t entry =
      UpdateEntry(proto::autocomplete::COMPANY_MEMBER, member.id(),
                  member.name(), removed || is_user, 0);
  // The name's words anew: the address may be another one than before.
  const uint32_t found = is_user ? user : entry;
  index_->SetName(found, index_->details(found).name);
  // Setting the name dropped the addresses of the user's other memberships too, so all that remain
  // are added, not just this one.
  if (is_user) {
    AddEmailAddresses(user);
  } else if (!removed) {
    index_->AddWords(entry, member.email_address());
  }
}

// An invitation that has been provisioned counts as removed, just as a deleted one or one with a
// level below 0.
void Autocomplete::AddInvitedCompanyMember(const InvitedCompanyMember& member) {
  if (!member.is_lightweight_user()) return;
  Lock lock(&mutex_);
  const bool removed =
      member.deleted() || member.level() < 0 || member.has_been_provisioned();
  const proto::teams::ProvisioningData& data = member.provisioning_data();
  const uint32_t entry =
      UpdateEntry(proto::autocomplete::INVITED_COMPANY_MEMBER, member.id(),
                  data.name(), removed, 0);
  if (removed) return;
  // The name's words anew, as for a member.
  index_->SetName(entry, data.name());
  for (const std::string& email : data.emails()) {
    index_->AddWords(entry, email);
  }
}

void Autocomplete::AddAddressBookContacts(
    const std::vector<const proto::users::AddressBookContact*>& contacts) {
  Lock lock(&mutex_);
  for (const proto::users::AddressBookContact* contact : contacts) {
    UpdateEntry(proto::autocomplete::ADDRESS_BOOK_CONTACT, contact->id(),
                contact->name(), false, contact->affinity());
  }
}

void Autocomplete::AddFolder(const Folder& folder) {
  using proto::folders::FolderEnum;
  const bool is_personal = folder.folder_class() == FolderEnum::PERSONAL;
  if (!is_personal && folder.folder_class() != FolderEnum::STANDARD &&
      folder.folder_class() != FolderEnum::TRASH) {
    return;
  }
  Lock lock(&mutex_);
  SetId(&folder_slug_ids_, folder.url_slug(), folder.id());
  SetId(&secret_path_ids_, folder.link_settings().secret_path(), folder.id());
  const bool deleted = folder.deleted() || folder.inaccessible();
  // Without a substitute name UpdateEntry would hide the folder, as it does for each empty name.
  const bool is_unnamed = is_personal && folder.title().empty();
  UpdateEntry(proto::autocomplete::FOLDER, folder.id(),
              is_unnamed ? "Private" : folder.title(), deleted, 0);

  // A record without a path leaves the folder under the root it has. Otherwise the root is the
  // path's first part: "f1,f2,f3" gives "f1", and a path without a comma is its own root. The
  // pointer is kept in folder_roots_, so folder_ids_by_root_ must not move its sets.
  std::set<std::string>* root = folder_roots_[folder.id()];
  if (folder.has_full_path()) {
    const std::string& path = folder.full_path();
    root = &folder_ids_by_root_[path.substr(0, path.find(','))];
  }
  SetFolderRoot(folder.id(), deleted ? nullptr : root);
}

// Keeps a folder in at most one root's set. Null takes it out without a new place. `held` refers
// to the slot in the map, so the last line stores the new root.
void Autocomplete::SetFolderRoot(const std::string& id,
                                 std::set<std::string>* root) {
  std::set<std::string>*& held = folder_roots_[id];
  if (held == root) return;
  if (held != nullptr) held->erase(id);
  if (root != nullptr) root->insert(id);
  held = root;
}

void Autocomplete::AddWorkgroup(const Workgroup& workgroup) {
  Lock lock(&mutex_);
  const uint32_t entry = UpdateEntry(
      proto::autocomplete::WORKGROUP, workgroup.id(), workgroup.name(),
      workgroup.deleted() || workgroup.disabled(), 0);
  // Filter::Admits reads this: under WORKGROUP_FILTER, only workgroups with the flag pass.
  index_->objects()[entry].is_foreign_workgroup =
      !workgroup.has_member_level() || workgroup.member_level() < 0;
}

void Autocomplete::AddElementConfig(const ElementConfig& config) {
  Lock lock(&mutex_);
  UpdateEntry(proto::autocomplete::ELEMENT, config.id(), config.name(),
              config.deleted() || config.disabled(), 0);
}

}  // namespace syncer
