#ifndef SYNCER_CORE_NETWORK_DELEGATE_H_
#define SYNCER_CORE_NETWORK_DELEGATE_H_

#include <map>
#include <string>

namespace syncer {

// How the local data, which has no network, gets things sent and fetched.
// Application implements it. Any thread may call, also with the storage lock
// held, so an implementation takes only locks of its own and returns at once.
class NetworkDelegate {
 public:
  // Unsaved edits are to be sent within that many seconds.
  virtual void ScheduleSavePayloads(double seconds) = 0;

  // Parcels wait to be downloaded.
  virtual void WakeParcelsLoop() = 0;

  // Downloaded parcels wait to be processed.
  virtual void WakePendingParcelsLoop() = 0;

  virtual void RecordMetric(
      const std::string& name,
      const std::map<std::string, std::string>& arguments) = 0;
  virtual void RecordMetric(const std::string& name) = 0;

 protected:
  ~NetworkDelegate() = default;
};

}  // namespace syncer

#endif  // SYNCER_CORE_NETWORK_DELEGATE_H_
