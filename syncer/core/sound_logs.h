#ifndef SYNCER_CORE_SOUND_LOGS_H_
#define SYNCER_CORE_SOUND_LOGS_H_

#include <leveldb/env.h>

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <utility>

namespace syncer::db {

// The file system by which LevelDB opens or repairs a store: of a log it gives
// only the whole records whose checksums are right.
//
// The log has what was written last and is never flushed, so a failure of the
// machine tears it. LevelDB by itself would refuse the store then, and its
// repair take the records as they are.
//
// No log is ever written to. One that the disk fails to read counts as neither
// sound nor bad: opening it fails.
class SoundLogs : public leveldb::EnvWrapper {
 public:
  // CLEAN gives a log without what is bad in it. REFUSE fails to open it, and
  // leaves the checksums to LevelDB: that verifies them when it opens a store,
  // but not in a repair. So a sound store is opened as fast as without this.
  enum Mode { REFUSE, CLEAN };

  // `on_gap` is called when records are missing before sound ones, in the same
  // log or an older one. If it fails, so does opening the log.
  SoundLogs(leveldb::Env* env, Mode mode,
            std::function<leveldb::Status()> on_gap)
      : EnvWrapper(env), mode_(mode), on_gap_(std::move(on_gap)) {}

  leveldb::Status NewSequentialFile(const std::string& path,
                                    leveldb::SequentialFile** file) override;

 private:
  // `path` names the file.
  leveldb::Status Clean(const std::string& path, std::string* log);
  // The same for LevelDB's list of its tables, which has the form of a log.
  leveldb::Status CleanList(const std::string& path, std::string* list);

  const Mode mode_;
  const std::function<leveldb::Status()> on_gap_;
  // The number of the change that follows those in the logs read so far.
  std::optional<uint64_t> next_change_;
};

}  // namespace syncer::db

#endif  // SYNCER_CORE_SOUND_LOGS_H_
