// What users wait for in the local database: a first synchronisation, a
// keystroke, a large paste.
//
// The floor of a write is what the machine takes for the same bytes without the
// engine: parsed, and the same batches written straight to LevelDB.

#include <benchmark/benchmark.h>

#include <chrono>

#include "bench/ids.h"
#include "bench/written_batches.h"
#include "syncer/core/base/bytes.h"
#include "testing/local_data.h"

namespace syncer {
namespace {

double Seconds(const std::function<void()>& work) {
  // The steady clock never goes back, so a change of the system time cannot distort the result.
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start)
      .count();
}

template <typename T>
T* Fill(T* record, char type, int number, const std::string& root_id,
        int sequence) {
  record->set_id(Id(type, number));
  record->set_root_id(root_id);
  record->set_sequence(sequence);
  // One more than the number, so that record 0 does not get a checksum of 0.
  record->set_part_checksum(number + 1);
  return record;
}

// A workspace of 100,000 records: documents with their sections, chats with
// their messages, people, folders.
Payload MakeWorkspace(int sequence) {
  Payload payload;
  const std::string text(120, 'x');
  // Each round adds a thread, a document, a member, 30 sections and 14 messages, which makes 47
  // records and 94,000 in all. The second loop adds three records in each of 2,000 rounds, the
  // remaining 6,000.
  for (int i = 0; i < 2000; ++i) {
    const std::string thread_id = Id('A', i);
    Thread* thread = Fill(payload.add_threads(), 'A', i, thread_id, sequence);
    thread->set_title("Quarterly report " + std::to_string(i));
    // Depends on the sequence, so a second copy differs from the first in its content too.
    thread->set_inbox_position(i + sequence);
    thread->set_document_id(Id('B', i));
    thread->set_member_id(Id('F', i));
    Document* document =
        Fill(payload.add_documents(), 'B', i, thread_id, sequence);
    document->set_thread_id(thread_id);
    ThreadMember* member =
        Fill(payload.add_thread_members(), 'F', i, thread_id, sequence);
    member->set_thread_id(thread_id);
    member->set_user_id(LocalData::kUserId);
    // The numbers run on from one document to the next: document 2 has sections 60 to 89. The last
    // one is 59,999, so no id repeats and each fits into the six digits of Id.
    for (int n = i * 30; n < (i + 1) * 30; ++n) {
      Section* section =
          Fill(payload.add_sections(), 'C', n, thread_id, sequence);
      section->set_thread_id(thread_id);
      section->set_document_id(document->id());
      section->set_position_path(std::to_string(n));
      section->set_alt_rtml(text);
    }
    for (int n = i * 14; n < (i + 1) * 14; ++n) {
      Message* message =
          Fill(payload.add_messages(), 'D', n, thread_id, sequence);
      message->set_thread_id(thread_id);
      message->set_created_usec(n);
      message->set_text(text);
    }
  }
  for (int i = 0; i < 2000; ++i) {
    User* user = Fill(payload.add_users(), 'E', i, Id('E', i), sequence);
    user->set_name("Ada Lovelace " + std::to_string(i));
    Contact* contact =
        Fill(payload.add_contacts(), 'J', i, LocalData::kUserId, sequence);
    contact->set_user_id(user->id());
    // Ten objects share a folder, which is also their root: object 25 belongs to folder 2.
    FolderObject* object =
        Fill(payload.add_folder_objects(), 'Q', i, Id('O', i / 10), sequence);
    object->set_folder_id(Id('O', i / 10));
    object->set_object_id(Id('A', i));
    object->set_position(std::to_string(i));
  }
  return payload;
}

void Apply(const std::string& bytes, LocalData* data) {
  // Callers time this function as a whole, so parsing counts, as it does in the floor.
  Payload payload;
  payload.ParseFromString(bytes);
  Changes changes(Changes::SERVER);
  CHECK(data->storage->ApplyPayload(payload, &changes, Source::PARTIAL));
}

// Into an empty store, or into one that holds older copies of it all.
void ApplyWorkspace(benchmark::State& state) {
  const int last_sequence = static_cast<int>(state.range(0));
  for (auto _ : state) {
    std::vector<std::vector<leveldb::WriteBatch>> batches;
    {
      // An untimed run in a store of its own first records what the engine writes, for the floor
      // to write later. The recorder is declared before the data that uses it and so outlives it.
      BatchRecorder recorder;
      LocalData data(&recorder);
      for (int sequence = 1; sequence <= last_sequence; ++sequence) {
        // Drops what was recorded before this copy, so that the entry for a sequence holds only
        // the batches of that copy.
        recorder.Take();
        Apply(ToBytes(MakeWorkspace(sequence)), &data);
        batches.push_back(recorder.Take());
      }
    }
    double seconds = 0;
    double floor_seconds = 0;
    LocalData data;
    LocalData floor;
    for (int sequence = 1; sequence <= last_sequence; ++sequence) {
      const std::string bytes = ToBytes(MakeWorkspace(sequence));
      // Assigned, not added: only the last copy counts. With two copies the first one just fills
      // both stores, so that the engine and the floor each meet older data.
      seconds = Seconds([&] { Apply(bytes, &data); });
      floor_seconds = Seconds([&] {
        Payload payload;
        payload.ParseFromString(bytes);
        // Copy 1 has its batches at index 0. They go straight to the database, past the engine.
        for (auto& batch : batches[sequence - 1]) {
          CHECK(floor.db->Write(&batch).ok());
        }
      });
    }
    state.SetIterationTime(seconds);
    state.counters["floor_s"] = floor_seconds;
    state.counters["times_floor"] = seconds / floor_seconds;
  }
}
BENCHMARK(ApplyWorkspace)
    ->ArgName("copies")
    ->DenseRange(1, 2)
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

// A thread with a document of so many paragraphs.
class OpenDocument {
 public:
  explicit OpenDocument(int section_count) : section_count_(section_count) {
    Payload payload;
    Fill(payload.add_threads(), 'A', 0, thread_id_, 1);
    for (int i = 0; i < section_count; ++i) {
      Section* section = Fill(payload.add_sections(), 'C', i, thread_id_, 1);
      section->set_thread_id(thread_id_);
      section->set_document_id(document_id_);
      section->set_position("p" + std::to_string(i));
      section->set_position_path(section->position());
      section->set_merged_state(MergedState::NETWORK);
    }
    Changes changes(Changes::SERVER);
    CHECK(data_.storage->ApplyPayload(payload, &changes, Source::PARTIAL));
  }

  // One edited paragraph, merged and ready to be sent.
  void Type(bool with_position_paths) {
    DocumentData edits;
    Section* section = edits.add_sections();
    // Steps through the sections by 7: with 100 of them, keystroke 1 edits section 7, keystroke 14
    // section 98 and keystroke 15 section 5. As 7 shares no factor with 100 or 10,000, each
    // section has its turn before one comes again. A count divisible by 7 would leave most
    // sections out.
    section->set_id(Id('C', ++keystrokes_ * 7 % section_count_));
    section->set_sequence(1);
    section->mutable_content()->mutable_text();
    // The text is the number of the keystroke, so an edit never repeats what the section held
    // before.
    section->set_alt_rtml(std::to_string(keystrokes_));
    Update(edits, with_position_paths);
  }

  // So many new paragraphs, every tenth of them with those after it in it, and
  // the server's answer.
  void Paste(int count) {
    DocumentData edits;
    std::string parent_id;
    for (int i = 0; i < count; ++i) {
      Section* section = edits.add_sections();
      section->set_id("temp:C" + std::to_string(1'000'000 + i));
      section->set_position("q" + std::to_string(i));
      section->set_alt_rtml("pasted");
      // Sections 0, 10, 20 and so on are parents, and the nine after each name it. A parent comes
      // before its children because they need its id.
      if (i % 10 == 0) {
        parent_id = section->id();
      } else {
        section->mutable_parents()->add_ids(parent_id);
      }
    }
    Update(edits, /*with_position_paths=*/false);

    Changes changes(Changes::SERVER);
    Payload sent;
    std::string client_id;
    int64_t sequence = 0;
    CHECK(data_.storage->ClaimDirtyObjects(&sent, &client_id, &sequence,
                                           &changes));
    Payload answer = sent;
    // Takes for granted that the claimed payload holds at least `count` sections, which are the
    // ones just pasted.
    for (int i = 0; i < count; ++i) {
      Section* section = answer.mutable_sections(i);
      // The temporary id must be saved before Fill overwrites it with the server's. Numbers from
      // 500,000 on do not meet those of the document's first sections, which end below 10,000.
      section->set_temp_id(section->id());
      Fill(section, 'C', 500'000 + i, thread_id_, 2);
    }
    CHECK(data_.storage->SavePayloads(sent, answer, &changes));
  }

 private:
  void Update(const DocumentData& edits, bool with_position_paths) {
    proto::rollouts::RolloutState rollout_state;
    rollout_state.set_syncer_position_path_update(with_position_paths);
    Changes changes(Changes::EDITOR);
    // The ids of the document's sections are passed as a function, so the index is read only when
    // the storage asks for them. The function uses this object's members.
    CHECK(data_.storage->UpdateFromEditor(
        thread_id_, document_id_, edits, &changes,
        [this] {
          std::vector<std::string> ids;
          data_.index->Read("Section/" + document_id_, &ids);
          return ids;
        },
        rollout_state));
  }

  const std::string thread_id_ = Id('A', 0);
  const std::string document_id_ = Id('B', 0);
  const int section_count_;
  int keystrokes_ = 0;
  LocalData data_;
};

// A keystroke must not take longer in a large document than in a small one.
void Keystroke(benchmark::State& state) {
  const bool with_position_paths = state.range(0) != 0;
  OpenDocument small(100);
  OpenDocument large(10'000);
  double small_seconds = 0;
  double large_seconds = 0;
  for (auto _ : state) {
    // Both documents take a keystroke in each round, so a slower phase of the machine affects them
    // alike. Only the large one's time is reported.
    small_seconds += Seconds([&] { small.Type(with_position_paths); });
    const double seconds = Seconds([&] { large.Type(with_position_paths); });
    large_seconds += seconds;
    state.SetIterationTime(seconds);
  }
  // Both sums cover the same number of keystrokes, so this is the ratio of the averages. It stays
  // near 1 if the size of the document does not matter.
  state.counters["times_small"] = large_seconds / small_seconds;
}
BENCHMARK(Keystroke)
    ->ArgName("position_paths")
    ->DenseRange(0, 1)
    ->Iterations(5000)
    ->UseManualTime()
    ->Unit(benchmark::kMicrosecond);

// Nor may a paragraph take longer in a large paste.
void Paste(benchmark::State& state) {
  for (auto _ : state) {
    // Paste uses the same temporary and final ids on each call, so each round needs fresh
    // documents.
    OpenDocument small(100);
    OpenDocument large(100);
    const double small_seconds = Seconds([&] { small.Paste(500); });
    const double seconds = Seconds([&] { large.Paste(5000); });
    state.SetIterationTime(seconds);
    // The large paste has ten times as many paragraphs, so a tenth of its time is compared. If the
    // small one takes 20 ms, 200 ms for the large one give 1, while quadratic cost would take
    // 2,000 ms and give 10.
    state.counters["times_small"] = seconds / 10 / small_seconds;
  }
}
BENCHMARK(Paste)->Iterations(3)->UseManualTime()->Unit(benchmark::kMillisecond);

// A spreadsheet of so many rows and one column, which were made on a client.
Payload MakeSpreadsheet(int row_count) {
  const std::string thread_id = Id('A', 0);
  Payload payload;
  auto* cells = payload.add_document_cell_sections();
  cells->set_thread_id(thread_id);
  // Section 0 is the column and sections 1 to row_count are the rows, so there is one section more
  // than there are cells.
  for (int i = 0; i <= row_count; ++i) {
    Section* section = Fill(payload.add_sections(), 'C', i, thread_id, 1);
    section->set_thread_id(thread_id);
    section->set_temp_id("temp:C" + std::to_string(1'000'000 + i));
    if (i == 0) continue;  // the column
    // A cell's id joins those of its row and its column: row 3 gives "s:wxyAC000003;wxyAC000000".
    cells->add_cell_sections()->set_id("s:" + section->id() + ";" + Id('C', 0));
  }
  return payload;
}

// Nor a row in a large spreadsheet.
void Spreadsheet(benchmark::State& state) {
  for (auto _ : state) {
    LocalData small;
    LocalData large;
    // Making the payloads stays outside the timed calls, which cover parsing and applying.
    const std::string small_bytes = ToBytes(MakeSpreadsheet(500));
    const std::string bytes = ToBytes(MakeSpreadsheet(5000));
    const double small_seconds = Seconds([&] { Apply(small_bytes, &small); });
    const double seconds = Seconds([&] { Apply(bytes, &large); });
    state.SetIterationTime(seconds);
    // 5,000 rows against 500, so a tenth is compared, as in Paste.
    state.counters["times_small"] = seconds / 10 / small_seconds;
  }
}
BENCHMARK(Spreadsheet)
    ->Iterations(3)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace syncer
