/*
 * Checks that edits on several threads do not overwrite each other, and that one edit hands out a
 * single copy of a record under its old and its new id.
 */
#include "syncer/core/storage/edit.h"

#include <thread>

#include "syncer/core/storage/storage_fixture.h"

namespace syncer {
namespace {

class EditTest : public StorageTest {};

TEST_F(EditTest, ConcurrentEditsOfOneRecordAllStay) {
  EXPECT_TRUE(Write(Record<Thread>("id: 'tttAA000001' sequence: 1")));
  constexpr int kThreads = 4;
  constexpr int kEdits = 25;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([this] {
      for (int n = 0; n < kEdits; ++n) {
        Changes changes(Changes::EDITOR);
        Edit edit(storage(), &changes);
        // The lock is held from this read to the end of the edit. Otherwise two threads could both
        // read 5 and both write 6, and the sum below would fall short of 4 * 25 = 100.
        Thread* thread = edit.Read<Thread>("tttAA000001");
        thread->set_unread_count(thread->unread_count() + 1);
        edit.Changed(thread, {Thread::kUnreadCountFieldNumber});
        EXPECT_TRUE(edit.Commit());
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  const auto thread = storage()->Read<Thread>("tttAA000001");
  EXPECT_EQ(thread->unread_count(), kThreads * kEdits);
  // Marking the same field a hundred times leaves a single entry.
  EXPECT_EQ(thread->dirty_size(), 1);
}

TEST_F(EditTest, AnEditKeepsOneCopyOfEachRecord) {
  EXPECT_TRUE(Write(Record<Thread>("id: 'temp:A1' dirty: 1")));
  EXPECT_TRUE(Answer(Claim(),
                     "threads { id: 'tttAA000001' root_id: 'tttAA000001' "
                     "sequence: 1 temp_id: 'temp:A1' }"));
  Edit edit(storage(), &changes_);
  Thread* thread = edit.Read<Thread>("temp:A1");
  // The first read followed temp:A1 to the record that replaced it and filed the copy under
  // tttAA000001, so this read finds the same pointer.
  EXPECT_EQ(edit.Read<Thread>("tttAA000001"), thread);
  EXPECT_EQ(edit.Read<User>("tttAA000001"), nullptr);
  EXPECT_EQ(edit.Read<Thread>("tttAA000002"), nullptr);
  thread->set_title("a");
  edit.Changed(thread, {Thread::kTitleFieldNumber});
  edit.Create<Message>("temp:D1")->set_text("b");
  EXPECT_TRUE(edit.Commit());
  const Payload sent = Claim();
  EXPECT_EQ(sent.threads(0).title() + sent.messages(0).text(), "ab");
}

}  // namespace
}  // namespace syncer
