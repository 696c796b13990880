#ifndef SYNCER_CORE_STORAGE_STORAGE_FIXTURE_H_
#define SYNCER_CORE_STORAGE_STORAGE_FIXTURE_H_

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "syncer/core/base/clock.h"
#include "testing/faulty_env.h"
#include "testing/local_data.h"
#include "testing/log_lines.h"
#include "testing/record.h"

namespace syncer {

// What the tests of storage do to it, step by step as a user and the server do.
class StorageTest : public testing::Test {
 protected:
  using Texts = std::vector<std::string>;

  Storage* storage() { return data_.storage.get(); }

  template <typename... Records>
  bool Write(Records... records) {
    return storage()->Write({&records...}, &changes_);
  }

  // Edits sections of the thread tttAA000001 and its document.
  bool UpdateFromEditor(const std::string& data) {
    return storage()->UpdateFromEditor(
        thread_id_, document_id_, Record<DocumentData>(data), &changes_,
        [this] {
          ++section_ids_calls_;
          return data_.Ids("Section/" + document_id_);
        },
        rollout_state_);
  }

  // What is sent, or an empty payload.
  Payload Claim() {
    Payload payload;
    std::string client_id;
    int64_t sequence = 0;
    storage()->ClaimDirtyObjects(&payload, &client_id, &sequence, &changes_);
    return payload;
  }

  bool Answer(const Payload& sent, const std::string& answer) {
    return storage()->SavePayloads(sent, Record<Payload>(answer), &changes_);
  }

  bool Apply(const std::string& payload) {
    return storage()->ApplyPayload(Record<Payload>(payload), &changes_,
                                   Source::PARTIAL);
  }

  // What the editor is told of since the last call.
  ChangesData Told() {
    ChangesData told;
    std::exchange(changes_, Changes(changes_.origin())).Serialize(&told);
    return told;
  }

  // Starts anew, with none of the records, cells and edits in memory.
  void ReopenUnread() {
    // Fills the part of the table that is read, and cached, when it is opened.
    data_.db->Put("checksum/~", std::string(5000, 'x'));
    data_.Reopen();
  }

  // The stored record as text; empty when there is none.
  template <typename T>
  std::string Stored(const std::string& id) {
    const auto record = storage()->Read<T>(id, /*follow=*/false);
    return record ? record->ShortDebugString() : "";
  }

  // The keys of records, edits, cells, checksums and parcels.
  Texts Keys() {
    Texts keys = data_.Keys();
    std::erase_if(keys, [](const std::string& key) {
      return key.starts_with("index/") || key.starts_with("preference/");
    });
    return keys;
  }

  SettableClock clock_{1'700'000'000'000'000};
  FaultyEnv env_;
  LocalData data_{&env_};
  LogLines log_;
  Changes changes_{Changes::EDITOR};
  std::string thread_id_ = "tttAA000001";
  std::string document_id_ = "dddAB000001";
  proto::rollouts::RolloutState rollout_state_;
  int section_ids_calls_ = 0;
};

}  // namespace syncer

#endif  // SYNCER_CORE_STORAGE_STORAGE_FIXTURE_H_
