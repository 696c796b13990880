/*
 * Loads records, cells and lists through the database and checks both what is found and what is
 * told about it. The first test moves a settable clock and counts the metrics that reach a
 * delegate, since reports of loads are spaced out in time. The second fills one store and looks
 * things up by id, with the log captured to tell a malformed id from an absent record.
 */
#include <gtest/gtest.h>

#include "syncer/core/base/clock.h"
#include "testing/local_data.h"
#include "testing/log_lines.h"
#include "testing/test_database.h"

namespace syncer {
namespace {

TEST(Reads, ReportNowAndThenHowARecordCame) {
  TestDatabase database;
  ASSERT_TRUE(database.Apply(
      "payloads { threads { id: 'tttAA000001' sequence: 1 part_checksum: 5 }"
      "  folders { id: 'fffAO000001' sequence: 1 part_checksum: 5 } }",
      Source::LOAD_OBJECT));
  SettableClock clock(0);
  TestDelegate delegate;
  // Gives the running total of reports, not those of this load: an unchanged number means that the
  // load was not reported.
  const auto load = [&] {
    EXPECT_TRUE(database->LoadObject<Thread>("tttAA000001"));
    return delegate.metrics.size();
  };
  // A load without a delegate does not use up the turn, as the next one, at the same time, is
  // reported.
  EXPECT_EQ(load(), 0u);  // nobody is there to be told
  database->SetNetworkDelegate(&delegate);
  EXPECT_EQ(load(), 1u);
  clock.Advance(0.999);
  EXPECT_EQ(load(), 1u);
  // 0.999 and 599.001 make 600 since the first report, and the next is due.
  clock.Advance(599.001);
  EXPECT_EQ(load(), 2u);
  EXPECT_EQ(delegate.metrics.back(),
            std::make_pair(std::string("load_object_db"),
                           TestDelegate::Arguments{{"source", "LOAD_OBJECT"},
                                                   {"id_type", "THREAD"}}));
  // Each type has its own turn, taken also by a record of unknown origin.
  EXPECT_FALSE(database->LoadObject<Folder>("fffAO000002"));
  EXPECT_TRUE(database->LoadObject<Folder>("fffAO000001"));
  EXPECT_EQ(delegate.metrics.size(), 2u);
  // The delegate is declared after the database and so is destroyed before it; the database must
  // not keep the pointer.
  database->SetNetworkDelegate(nullptr);
}

TEST(Reads, FindCellsAndListsWhereverTheyAre) {
  TestDatabase database;
  const std::string section =
      "thread_id: 'tttAA000001' sequence: 1 part_checksum: 5 ";
  ASSERT_TRUE(database.Apply(
      "payloads { sections { id: 'rrrAC000001' " + section +
          "}"
          "  sections { id: 'cccAC000001' document_id: 'dddAB000001' " +
          section +
          "} document_cell_sections { thread_id: 'tttAA000001' cell_sections {"
          "  id: 's:rrrAC000001;cccAC000001' alt_rtml: 'cell' " +
          section +
          "  parents { ids: 'rrrAC000001' ids: 'cccAC000001' } } }"
          "  fragment_collections { id: 'Thread/all' fragments { id: 'a' }"
          "    fragments { id: 'b' } } }",
      Source::PARTIAL));
  const LogLines log;
  Section cell;
  EXPECT_TRUE(database->LoadCellSection("s:rrrAC000001;cccAC000001", &cell));
  EXPECT_EQ(cell.alt_rtml(), "cell");
  // A wrong column or a wrong row is a plain miss. Neither logs, for the one warning expected
  // below names the id without the form of a cell's.
  EXPECT_FALSE(database->LoadCellSection("s:rrrAC000001;cccAC000002", &cell));
  EXPECT_FALSE(database->LoadCellSection("s:rrrAC000002;cccAC000001", &cell));
  EXPECT_FALSE(database->LoadCellSection("rrrAC000001", &cell));
  EXPECT_EQ(log.warnings(),
            std::vector<std::string>{"Invalid cell section id: rrrAC000001"});

  EXPECT_TRUE(database->HasObject("rrrAC000001", true));
  EXPECT_FALSE(database->HasObject("rrrAC000002", true));
  EXPECT_FALSE(database->HasObject("dddAB000001", true));
  EXPECT_EQ(log.errors(), std::vector<std::string>{"Type is not included."});

  const std::vector<std::string> ids = {"x", "y"};
  database->local_indexes()->SetIndex(
      "Contact/recent", nullptr,
      std::make_shared<const std::vector<std::string>>(ids));
  std::vector<std::string> held, stored;
  database->ReadIndex("Contact/recent", &held);
  // Lists the column alone: the row was sent without a document_id.
  database->ReadIndex("Section/dddAB000001", &stored);
  EXPECT_EQ(held, ids);
  EXPECT_EQ(stored, std::vector<std::string>{"cccAC000001"});
  std::vector<std::pair<std::string, std::string>> entries;
  database->ReadIndexEntries("Section/dddAB000001", &entries);
  ASSERT_EQ(entries.size(), 1u);
  EXPECT_EQ(database->CountFragments("Thread/all"), 2u);
}

}  // namespace
}  // namespace syncer
