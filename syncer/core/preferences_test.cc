/*
 * Runs Preferences against a local database and reopens it between writing and reading, so that
 * the values must come from the store and not from memory. One test covers plain values, the other
 * the rollout state with its cache, its flags and what is told to Changes.
 */
#include "syncer/core/preferences.h"

#include <gtest/gtest.h>

#include "testing/local_data.h"

namespace syncer {
namespace {

using proto::rollouts::RolloutState;

TEST(Preferences, KeepsValuesByName) {
  LocalData data;
  EXPECT_EQ(data.preferences->Get("a/b"), "");
  // The explicit length keeps the zero byte, which would otherwise end the string at once.
  EXPECT_TRUE(data.preferences->Set("a/b", std::string("\0x", 2)));
  EXPECT_TRUE(data.preferences->Set("empty", ""));
  data.Reopen();
  EXPECT_EQ(data.preferences->Get("a/b"), std::string("\0x", 2));
  std::map<std::string, std::string> all = {{"a/b", "old"}, {"c", "kept"}};
  data.preferences->GetAll(&all);
  EXPECT_EQ(all,
            (std::map<std::string, std::string>{
                {"a/b", std::string("\0x", 2)}, {"c", "kept"}, {"empty", ""}}));
}

TEST(Preferences, KeepsTheRolloutState) {
  LocalData data;
  // This byte alone is a cut-off varint, so parsing fails and the flags come back cleared, while
  // the stored value stays as it was.
  data.preferences->Set("rollout_state", "\xff");
  RolloutState state;
  state.set_accessibility(true);
  data.preferences->GetRolloutState(&state);
  EXPECT_FALSE(state.accessibility());
  EXPECT_EQ(data.preferences->Get("rollout_state"), "\xff");

  state.set_web_wednesday(true);
  Changes changes(Changes::SERVER);
  data.preferences->SetRolloutState(state, &changes);
  ChangesData told;
  changes.Serialize(&told);
  EXPECT_TRUE(told.data().rollout_state().web_wednesday());

  EXPECT_TRUE(data.preferences->SetRolloutFlag("accessibility"));
  EXPECT_FALSE(data.preferences->SetRolloutFlag("accessibility"));
  EXPECT_FALSE(data.preferences->SetRolloutFlag("no_such_flag"));
  data.Reopen();
  data.preferences->GetRolloutState(&state);
  EXPECT_TRUE(state.accessibility());
  EXPECT_TRUE(state.web_wednesday());
}

}  // namespace
}  // namespace syncer
