// Threads: found by their titles; documents also through the people who wrote
// them and their search phrases.
//
// A thread is shown for as long as it has a source: its own stored record, or a
// fragment in a collection that the server sent. Of several versions the newest
// counts, whichever source brought it.

#include <string>
#include <vector>

#include "autocomplete.pb.h"
#include "id.pb.h"
#include "syncer.pb.h"
#include "syncer/core/autocomplete/autocomplete.h"
#include "syncer/core/autocomplete/word_index.h"
#include "syncer/core/base/id.h"

namespace syncer {

using autocomplete::kNone;
using autocomplete::Object;
using autocomplete::ThreadDetails;
using autocomplete::ThreadValue;

namespace {

// 0 for threads that are not searched.
uint32_t TypeOf(proto::threads::ThreadEnum::Class thread_class) {
  switch (thread_class) {
    case proto::threads::ThreadEnum::DOCUMENT:
      return proto::autocomplete::DOCUMENT;
    case proto::threads::ThreadEnum::TWO_PERSON_CHAT:
      return proto::autocomplete::TWO_PERSON_CHAT;
    case proto::threads::ThreadEnum::GROUP_CHAT:
      return proto::autocomplete::GROUP_CHAT;
    case proto::threads::ThreadEnum::CHANNEL:
      return proto::autocomplete::CHANNEL;
    default:
      // AddThread tests for this before it asks the index for a number, so a thread of another
      // class leaves the index alone.
      return 0;
  }
}

bool HasSource(const ThreadDetails& details) {
  return details.is_stored || !details.collections.empty();
}

// The people who changed a document, the signed-in user first.
std::vector<std::string> Editors(const Thread::ThreadSearch& data,
                                 const std::string& user_id) {
  std::vector<std::string> editors;
  // Being first matters: ValuesOf gives the highest score to the front of the list.
  if (data.self_interaction().last_modify_usec() > 0) {
    editors.push_back(user_id);
  }
  for (const auto& editor : data.top_document_editors()) {
    editors.push_back(editor.user_id());
  }
  return editors;
}

std::vector<ThreadValue> ValuesOf(const Thread& thread,
                                  const std::string& user_id) {
  using proto::autocomplete::Match;
  // Chats and channels get an empty list, so they can be found by their titles alone.
  if (thread.thread_class() != proto::threads::ThreadEnum::DOCUMENT) return {};
  const Thread::ThreadSearch& data = thread.search_data();
  const std::vector<std::string> editors = Editors(data, user_id);
  std::vector<ThreadValue> values;
  values.reserve(1 + editors.size() + data.phrases_size());
  values.push_back({Match::AUTHOR, 0, thread.author_id()});
  // A float, so that the division below keeps its fraction. Three editors score 1, 0.67 and 0.33;
  // with no editors the loop does not run and nothing is divided by zero.
  const float count = editors.size();
  for (size_t i = 0; i < editors.size(); ++i) {
    values.push_back({Match::EDITOR, (count - i) / count, editors[i]});
  }
  for (const auto& phrase : data.phrases()) {
    values.push_back({Match::PHRASE,
                      phrase.score(),
                      phrase.phrase(),
                      {phrase.weights().begin(), phrase.weights().end()}});
  }
  return values;
}

}  // namespace

void Autocomplete::AddThread(const Thread& thread) {
  if (TypeOf(thread.thread_class()) == 0) return;
  Lock lock(&mutex_);
  const uint32_t number = index_->GetThread(thread.id());
  ThreadDetails& details = *index_->details(number).thread;
  // Set before IndexThread runs, which decides by HasSource whether the thread is shown. A deleted
  // record that no collection holds goes on to be hidden there.
  details.is_stored = !thread.deleted();
  // What is left of a deleted record must not replace what a fragment shows.
  if (thread.deleted() && HasSource(details)) return;
  IndexThread(number, thread, false);
}

// The common path of stored records and fragments. The caller holds the mutex and has already
// updated is_stored or the collections, since the thread's visibility follows from them.
void Autocomplete::IndexThread(uint32_t number, const Thread& thread,
                               bool from_fragment) {
  ThreadDetails& details = *index_->details(number).thread;
  const bool hidden = !HasSource(details);
  if (hidden) HideThread(number);  // whatever its version
  // An equal version is applied again: after version 100, one of 90 is ignored, but another of 100
  // replaces what is there, whichever source it comes from.
  if (thread.updated_usec() < details.updated_usec) return;
  details.updated_usec = thread.updated_usec();

  SetId(&secret_path_ids_,
        thread.secret_path().empty() ? thread.link_settings().secret_path()
                                     : thread.secret_path(),
        thread.id());
  SetId(&secret_path_ids_, thread.edit_link_settings().secret_path(),
        thread.id());
  SetId(&thread_slug_ids_, thread.url_slug(), thread.id());

  // A thread may have been indexed under a temporary id before it got its final one. The old entry
  // is hidden, or the thread would show up twice.
  if (ID::IsTempId(thread.temp_id()) && thread.temp_id() != thread.id()) {
    const uint32_t replaced = index_->FindThread(thread.temp_id());
    if (replaced != kNone) HideThread(replaced);
  }

  Object& object = index_->objects()[number];
  // Assigned afresh, which also drops the fragment bit when a stored record takes over from a
  // fragment.
  object.type = TypeOf(thread.thread_class());
  if (from_fragment) {
    object.type |= proto::autocomplete::THREAD_FRAGMENT;
    details.secret_path = thread.secret_path();
  }
  object.word_type = object.type;
  object.hidden = hidden;
  // The time adds a small bonus that favours the newer of two threads with equal affinity: a year
  // is about 3.15e13 microseconds, or 0.003 here.
  object.affinity = thread.affinity() + thread.updated_usec() / 1e16;
  // Threads made from fragments have no such data, so the times learned from the stored record are
  // kept.
  if (thread.search_data().has_self_interaction()) {
    const auto& self = thread.search_data().self_interaction();
    object.last_modify_usec = self.last_modify_usec();
    object.last_opened_usec = self.last_opened_usec();
  }
  index_->SetName(number, thread.inbox_record().effective_title());
  // A fragment brings no editors or phrases either; for a document it supplies the author alone.
  if (!hidden) index_->SetValues(number, ValuesOf(thread, user_id_));
}

// Takes the words and values out of the index but keeps the number and the details, so that
// IndexThread can show the thread again under the same number. The caller holds the mutex.
void Autocomplete::HideThread(uint32_t thread) {
  index_->RemoveWords(thread);
  index_->SetValues(thread, {});
  index_->objects()[thread].hidden = true;
}

void Autocomplete::AddDocument(const Document& document) {
  bool has_table = false;
  for (const auto& table : document.table_metadatas().metadatas()) {
    // One table that is not deleted is enough. The loop reads nothing but the argument, so it can
    // run before the lock is taken.
    has_table = has_table || !table.deleted();
  }
  Lock lock(&mutex_);
  if (has_table) {
    threads_with_tables_.insert(document.thread_id());
  } else {
    threads_with_tables_.erase(document.thread_id());
  }
}

void Autocomplete::AddFragment(const proto::fragments::Fragment& fragment,
                               const std::string& collection_id) {
  // The mutex is not taken here, as both handlers take it themselves. Fragments of other types are
  // ignored.
  switch (ID::Type(fragment.id())) {
    case proto::id::THREAD:
      AddThreadFragment(fragment, collection_id);
      break;
    case proto::id::TAVREL_RECORD:
      AddRecordFragment(fragment, collection_id);
      break;
    default:
      break;
  }
}

void Autocomplete::AddThreadFragment(const proto::fragments::Fragment& fragment,
                                     const std::string& collection_id) {
  Lock lock(&mutex_);
  const uint32_t number = index_->GetThread(fragment.id());
  ThreadDetails& details = *index_->details(number).thread;
  if (fragment.deleted()) {
    // Of a thread that others still hold, the notice tells nothing.
    details.collections.erase(collection_id);
    // With collections a and b, a deletion from a leaves the thread visible; one from b then hides
    // it, unless its own record is stored.
    if (!HasSource(details)) HideThread(number);
    return;
  }
  // Must come before IndexThread, which would hide a thread that has no source yet.
  details.collections.insert(collection_id);

  const auto& summary = fragment.thread();
  if (TypeOf(summary.thread_class()) == 0) return;
  // The summary is put into the form of a stored record, so that both sources go through the same
  // version check.
  Thread thread;
  thread.set_id(fragment.id());
  thread.mutable_inbox_record()->set_effective_title(summary.title());
  thread.set_secret_path(summary.secret_path());
  thread.set_updated_usec(fragment.updated_usec());
  thread.set_thread_class(summary.thread_class());
  thread.set_author_id(summary.author_id());
  thread.set_affinity(summary.score());
  thread.mutable_edit_link_settings()->set_secret_path(
      summary.edit_secret_path());
  IndexThread(number, thread, true);
}

void Autocomplete::AddRecordFragment(const proto::fragments::Fragment& fragment,
                                     const std::string& collection_id) {
  Lock lock(&mutex_);
  if (!fragment.deleted()) {
    // The record is found by its own id, which is another one.
    const auto& record = fragment.tavrel_record();
    RecordFragment& held = record_fragments_[fragment.id()];
    held.collections.insert(collection_id);
    // Remembered for the deletion, which looks the record up by the fragment's id and hides it by
    // this one.
    held.record_id = record.id().empty() ? fragment.id() : record.id();
    UpdateEntry(proto::autocomplete::TAVREL_RECORD, held.record_id,
                record.name(), false, 0);
    return;
  }
  const auto held = record_fragments_.find(fragment.id());
  if (held == record_fragments_.end()) return;
  held->second.collections.erase(collection_id);
  if (!held->second.collections.empty()) return;
  // Has to precede the erase, which destroys the record id that is passed here.
  HideEntry(held->second.record_id);
  record_fragments_.erase(held);
}

}  // namespace syncer
