#ifndef TESTING_TEST_DATABASE_H_
#define TESTING_TEST_DATABASE_H_

#include <map>
#include <memory>
#include <string>

#include "api.pb.h"
#include "syncer.pb.h"
#include "syncer/core/base/log.h"
#include "syncer/core/changes.h"
#include "syncer/core/database/database.h"
#include "syncer/core/db.h"
#include "testing/record.h"
#include "testing/store_files.h"
#include "testing/temporary_folder.h"

namespace syncer {

// The database of a signed-in user in a temporary folder.
//
//   TestDatabase database;
//   database.Apply("payloads { min_updated_usec: 5 }", Source::PARTIAL);
//   EXPECT_FALSE(database->Empty());
class TestDatabase {
 public:
  static constexpr char kUserId[] = "uuuAE000001";
  static constexpr char kServer[] = "https://api.wexa.example/";

  TestDatabase() { Open(); }

  // As the next start of the process finds it.
  void Open() {
    Close();
    database_ = std::make_unique<Database>();
    CHECK(database_->Open(kUserId, folder_.path(), kServer, false, true, true,
                          nullptr, nullptr));
  }

  void Close() { database_.reset(); }

  // Makes a bad block of the one that has the key, or would have it.
  void DamageBlockOf(const std::string& key) {
    database_->storage()->db()->leveldb()->CompactRange(nullptr, nullptr);
    const std::string table = StoreFiles(path(), ".ldb").back();
    FlipBit(table, TableFile(table).BlockOf(key) + 20);
  }

  // The folder of the store's files.
  std::string path() const { return folder_.path() + "/" + kUserId + ".2.0"; }

  Database* operator->() const { return database_.get(); }
  Database* get() const { return database_.get(); }

  // A proto::api::SyncerResponse in text form.
  bool Apply(const std::string& response, Source_Type source) {
    Changes changes(Changes::SERVER);
    return database_->ApplySyncerResponse(
        Record<proto::api::SyncerResponse>(response), &changes, source);
  }

  // Writes a record in text form, as an edit made here does.
  template <typename T>
  void Write(const std::string& record) {
    Changes changes(Changes::EDITOR);
    T message = Record<T>(record);
    CHECK(database_->storage()->Write(&message, &changes));
  }

  // The texts that go to the server, by their ids. It does not answer.
  std::map<std::string, std::string> Send() {
    proto::api::SavePayloadsRequest request;
    Changes changes(Changes::EDITOR);
    if (!database_->FillSavePayloadsRequest(&request, &changes)) return {};
    database_->UnclaimDirtyObjects();
    const Payload& sent = request.payloads();
    std::map<std::string, std::string> texts;
    for (const Thread& thread : sent.threads()) {
      texts[thread.id()] = thread.title();
    }
    for (const Section& section : sent.sections()) {
      texts[section.id()] = section.alt_rtml();
    }
    for (const auto& entry : sent.document_cell_sections()) {
      for (const Section& cell : entry.cell_sections()) {
        texts[cell.id()] = cell.alt_rtml();
      }
    }
    return texts;
  }

  // All that is stored under keys that begin so.
  std::map<std::string, std::string> Read(const std::string& prefix) const {
    std::map<std::string, std::string> values;
    for (db::Scan scan(database_->storage()->db(), prefix); scan.Valid();
         scan.Next()) {
      values[scan.key().ToString()] = scan.value().ToString();
    }
    return values;
  }

 private:
  TemporaryFolder folder_;
  std::unique_ptr<Database> database_;
};

}  // namespace syncer

#endif  // TESTING_TEST_DATABASE_H_
