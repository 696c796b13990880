/*
 * Fills a Payload with made-up records that fit together, one main record for each number. The
 * kind of a record follows from its number alone, and so do the ids that tie threads, documents,
 * places, users, contacts and folders of one block of 20 to each other, so no list of earlier
 * records is kept. Adding whole blocks, and the signed-in user whom the contacts name as their
 * root, makes these ties resolve. The random generator behind the texts is the one state, so the
 * same calls in the same order give the same records.
 */
#ifndef BENCH_WORLD_H_
#define BENCH_WORLD_H_

#include <random>
#include <string>

#include "bench/ids.h"
#include "syncer.pb.h"

namespace syncer {

// Makes records such as a large office has: of 20 records 4 are threads with
// documents, 4 the documents, 2 chats, 5 places in folders, 2 people with their
// contacts and 1 a folder.
class World {
 public:
  // Whose workspace it is, and the company.
  static constexpr char kUser[] = "uuuAE000000";
  static constexpr char kCompany[] = "cccAc000000";

  void Add(int number, Payload* payload) {
    const int kind = number % 20;
    if (kind < 6) {
      AddThread(number, payload);
    } else if (kind < 10) {
      // Kinds 6 to 9 are the documents of kinds 0 to 3, and AddThread points back by adding the
      // same 6: document 47 belongs to thread 41.
      Document* document = AddRecord(number, 'B', payload->add_documents());
      document->set_thread_id(Id('A', number - 6));
      document->set_root_id(document->thread_id());
    } else if (kind < 15) {
      FolderObject* place =
          AddRecord(number, 'Q', payload->add_folder_objects());
      // The folder is the last record of the block: number 52 is of kind 12, so its folder is 52 -
      // 12 + 19 = 59 and its object is thread 42.
      place->set_folder_id(Id('O', number - kind + 19));
      place->set_root_id(place->folder_id());
      place->set_object_id(Id('A', number - 10));
      place->set_position(Text(1));
    } else if (kind < 17) {
      User* user = AddRecord(number, 'E', payload->add_users());
      user->set_name(Text(2));
    } else if (kind < 19) {
      Contact* contact = AddRecord(number, 'J', payload->add_contacts());
      // Two back from kinds 17 and 18 are the users, kinds 15 and 16.
      contact->set_user_id(Id('E', number - 2));
      contact->set_root_id(kUser);
      contact->set_affinity(0.5);
    } else {
      Folder* folder = AddRecord(number, 'O', payload->add_folders());
      folder->set_title(Text(2));
    }
  }

  void AddSignedInUser(Payload* payload) {
    User* user = AddRecord(0, 'E', payload->add_users());
    // Replaces the id that AddRecord made from number 0.
    user->set_id(kUser);
    user->mutable_company_data()->set_id(kCompany);
  }

 private:
  template <typename Record>
  Record* AddRecord(int number, char type, Record* record) {
    record->set_id(Id(type, number));
    record->set_sequence(1);
    record->set_part_checksum(1);
    record->set_modality(1);
    return record;
  }

  void AddThread(int number, Payload* payload) {
    Thread* thread = AddRecord(number, 'A', payload->add_threads());
    thread->set_title(Text(4));
    // The first user of the block writes its threads: thread 43 has author 43 - 3 + 15 = 55.
    thread->set_author_id(Id('E', number - number % 20 + 15));
    thread->set_member_id(Id('F', number));
    thread->set_affinity(0.5);
    thread->set_seen_message_sequence(number);
    thread->mutable_notification_settings()->set_show_in_inbox(true);
    thread->mutable_link_settings()->set_company_id(kCompany);
    thread->add_workgroup_entities()->set_company_id(kCompany);
    thread->mutable_authoring_company_stub()->set_company_id(kCompany);
    thread->mutable_authoring_company_stub()->set_name(Text(2));
    // The number keeps the positions apart, while the times below are equal for all threads.
    thread->set_inbox_position(1'700'000'000'000'000 + number);
    thread->set_created_usec(1'700'000'000'000'000);
    thread->set_updated_usec(1'700'000'000'000'000);
    thread->set_secret_path(Text(2));
    auto* inbox = thread->mutable_inbox_record();
    inbox->set_effective_title(thread->title());
    inbox->set_max_inbox_visible_message_sequence(number);
    Message* snippet = AddRecord(number, 'D', inbox->mutable_snippet_message());
    snippet->set_thread_id(thread->id());
    snippet->set_author_id(thread->author_id());
    snippet->set_created_usec(thread->created_usec());
    snippet->set_text(Text(12));
    // Kinds 4 and 5 are chats and end here, without a document or search data.
    if (number % 20 >= 4) {
      thread->set_thread_class(proto::threads::ThreadEnum::GROUP_CHAT);
      return;
    }
    thread->set_document_id(Id('B', number + 6));
    auto* data = thread->mutable_search_data();
    for (int i = 0; i < 4; ++i) data->add_phrases()->set_phrase(Text(2));
    data->add_top_document_editors()->set_user_id(thread->author_id());
  }

  // Out of 3,375 words.
  std::string Text(int words) {
    static constexpr const char* kSyllables[] = {"ba", "ce", "di", "fo", "gu",
                                                 "ha", "je", "ki", "lo", "mu",
                                                 "na", "pe", "ri", "so", "tu"};
    std::string text;
    while (words-- > 0) {
      for (int i = 0; i < 3; ++i) text += kSyllables[random_() % 15];
      if (words > 0) text += ' ';
    }
    return text;
  }

  // The fixed seed makes runs comparable.
  std::mt19937 random_{1};
};

}  // namespace syncer

#endif  // BENCH_WORLD_H_
