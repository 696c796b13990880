// The address book of the local indexes. Nothing of it is stored: it is made
// anew whenever one of its sources changes.

#include <algorithm>
#include <utility>

#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/base/score.h"
#include "syncer/core/changes.h"
#include "syncer/core/lists/local_indexes.h"
#include "syncer/core/storage/storage.h"

namespace syncer {
namespace {

using proto::users::AddressBookContact;

using Strings = google::protobuf::RepeatedPtrField<std::string>;

// Appends to the end and keeps what is there in its order, so the first email or number of
// `target`, from which a contact gets its id, stays first. The search is linear over the target.
void AddMissing(const Strings& strings, Strings* target) {
  for (const std::string& text : strings) {
    if (std::find(target->begin(), target->end(), text) == target->end()) {
      *target->Add() = text;
    }
  }
}

// "@" and each domain of the user's company. An address is the company's when
// one of them stands anywhere in it, not only at its end.
std::set<std::string> CompanySuffixes(const Storage& storage,
                                      const std::string& user_id) {
  // The result is empty when the user isn't stored, has no company, or the company isn't stored.
  // IsColleague then answers true for everybody, so "site" lists the same ids as "affinity".
  const auto user = storage.Read<User>(user_id);
  if (!user || !user->has_company_id()) return {};
  const auto company = storage.Read<Company>(user->company_id());
  if (!company) return {};
  std::set<std::string> suffixes;
  if (company->has_domain()) suffixes.insert("@" + company->domain());
  for (const std::string& domain : company->additional_domains()) {
    suffixes.insert("@" + domain);
  }
  return suffixes;
}

// Without suffixes everybody counts as a colleague.
bool IsColleague(const AddressBookContact& contact,
                 const std::set<std::string>& suffixes) {
  if (suffixes.empty()) return true;
  // Once there are suffixes, a contact that has only phone numbers is no colleague.
  for (const std::string& email : contact.emails()) {
    for (const std::string& suffix : suffixes) {
      if (email.find(suffix) != std::string::npos) return true;
    }
  }
  return false;
}

}  // namespace

void LocalIndexes::SetDeviceContacts(std::vector<AddressBookContact> contacts,
                                     Storage* storage, Changes* changes) {
  Lock lock(&mutex_);
  device_contacts_ = std::move(contacts);
  UpdateAddressBookContacts(storage, changes);
}

void LocalIndexes::SetServiceImports(std::vector<ServiceImport> imports,
                                     Storage* storage, Changes* changes) {
  Lock lock(&mutex_);
  service_imports_ = std::move(imports);
  UpdateAddressBookContacts(storage, changes);
}

// Suffixes are held only after the address book was first built. Before that there is nothing to
// correct, and the first build reads the domains itself.
void LocalIndexes::UpdateCompanyDomains(Storage* storage, Changes* changes) {
  Lock lock(&mutex_);
  if (company_suffixes_ &&
      *company_suffixes_ != CompanySuffixes(*storage, user_id_)) {
    UpdateAddressBookContacts(storage, changes);
  }
}

// Looks a person up by any of their emails or phone numbers, not only by the id. The caller gets a
// copy, which later rebuilds don't touch, and on false `contact` is left as it was.
bool LocalIndexes::GetAddressBookContact(const std::string& key,
                                         AddressBookContact* contact) {
  Lock lock(&mutex_);
  const auto entry = address_book_by_key_.find(key);
  if (entry == address_book_by_key_.end()) return false;
  *contact = *entry->second;
  return true;
}

// Rebuilds everything from service_imports_ and device_contacts_; the caller holds mutex_. The
// contacts are first merged into people, then sorted, then given ids, and only then published to
// the indexes and to autocomplete.
void LocalIndexes::UpdateAddressBookContacts(Storage* storage,
                                             Changes* changes) {
  // Gathered from all imports before a contact is added, because an address named by one import
  // also keeps out the contacts of the others and of the device.
  std::set<std::string> existing_contact_emails;
  for (const ServiceImport& import : service_imports_) {
    existing_contact_emails.insert(import.existing_contact_emails().begin(),
                                   import.existing_contact_emails().end());
  }
  address_book_.clear();
  // The old map keeps the former contacts alive until the end, where their ids are compared with
  // the new ones.
  const auto former = std::exchange(address_book_by_key_, {});
  // Imports go before the device's contacts. Whoever comes first founds the entry, and its
  // affinity and its first email stay when later contacts are merged into it.
  for (const ServiceImport& import : service_imports_) {
    for (const AddressBookContact& contact : import.contacts()) {
      AddAddressBookContact(contact, existing_contact_emails);
    }
  }
  for (const AddressBookContact& contact : device_contacts_) {
    AddAddressBookContact(contact, existing_contact_emails);
  }
  std::stable_sort(
      address_book_.begin(), address_book_.end(),
      [](const AddressBookEntry& contact, const AddressBookEntry& other) {
        const int order = CompareScores(contact->affinity(), other->affinity());
        return order != 0 ? order < 0 : contact->name() < other->name();
      });

  // Kept beyond this call, so that UpdateCompanyDomains can tell whether the domains have changed
  // since.
  const std::set<std::string>& suffixes =
      company_suffixes_.emplace(CompanySuffixes(*storage, user_id_));
  auto all = std::make_shared<std::vector<std::string>>();
  auto site = std::make_shared<std::vector<std::string>>();
  for (const AddressBookEntry& contact : address_book_) {
    contact->set_id(contact->emails().empty() ? contact->phone_numbers(0)
                                              : contact->emails(0));
    all->push_back(contact->id());
    if (IsColleague(*contact, suffixes)) site->push_back(contact->id());
  }
  for (const auto& [name, ids] : {std::pair("AddressBookContact/affinity", all),
                                  std::pair("AddressBookContact/site", site)}) {
    indexes_[name] = ids;
    if (changes) changes->MarkIndexChanged(name);
  }

  // Starts with all former ids and loses those that exist again, so only people who have vanished
  // are removed from autocomplete. A person stands in the map once for each key; the last key in
  // order is the one kept here.
  std::map<std::string, std::string> gone;  // by their ids
  for (const auto& [key, contact] : former) gone[contact->id()] = key;
  std::vector<const AddressBookContact*> contacts;
  for (const auto& [key, contact] : address_book_by_key_) {
    gone.erase(contact->id());
    contacts.push_back(contact.get());
  }
  autocomplete_->RemoveObjects(gone);
  autocomplete_->AddAddressBookContacts(contacts);
}

// Merges a contact into a person who shares an email or a number with it, or else adds a new
// person. Nothing is changed before the search is over, so the early return for an existing
// contact leaves no traces.
void LocalIndexes::AddAddressBookContact(
    const AddressBookContact& contact,
    const std::set<std::string>& existing_contact_emails) {
  AddressBookEntry person;
  for (const std::string& email : contact.emails()) {
    // One such email is enough to drop the whole contact, with its other addresses and numbers.
    if (existing_contact_emails.contains(email)) return;
    const auto entry = address_book_by_key_.find(email);
    if (entry != address_book_by_key_.end()) person = entry->second;
  }
  for (const std::string& number : contact.phone_numbers()) {
    // Numbers count only when no email has led to a person.
    if (person) break;
    const auto entry = address_book_by_key_.find(number);
    if (entry != address_book_by_key_.end()) person = entry->second;
  }

  if (person) {
    AddMissing(contact.emails(), person->mutable_emails());
    AddMissing(contact.phone_numbers(), person->mutable_phone_numbers());
    // The longer name wins: "Ann Lee" replaces "Ann", but not the other way round.
    if (person->name().size() < contact.name().size()) {
      person->set_name(contact.name());
    }
  } else {
    // A contact without a name can still add addresses to a known person above, but can't become a
    // person itself. Without an email or number there would be nothing to make its id and keys of.
    if (contact.name().empty() ||
        (contact.emails().empty() && contact.phone_numbers().empty())) {
      return;
    }
    person = std::make_shared<AddressBookContact>(contact);
    address_book_.push_back(person);
  }
  // All keys are entered again, not only the new contact's, so the merged emails and numbers also
  // lead to this person when the next contacts are added.
  for (const std::string& email : person->emails()) {
    address_book_by_key_[email] = person;
  }
  for (const std::string& number : person->phone_numbers()) {
    address_book_by_key_[number] = person;
  }
}

}  // namespace syncer
