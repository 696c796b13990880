// What every request tells the server about this client.

#ifndef WEXA_DEVICE_VERSION_H_
#define WEXA_DEVICE_VERSION_H_

#include <atomic>
#include <cstdint>
#include <string>

namespace proto::api {
class DeviceVersion;
}

class DeviceVersion {
 public:
  // Called once, before the first request goes out. An empty `make_and_model`
  // means that the host does not know it.
  static void Init(const std::string& version, int32_t build,
                   const std::string& system_version,
                   const std::string& make_and_model);

  // Null before Init. The object stays for the life of the process, and any
  // thread may use it.
  static DeviceVersion* Instance();

  // Replaces all of `device_version`. Language and time zone are those of this
  // moment.
  void GetDeviceVersion(proto::api::DeviceVersion* device_version) const;

  // The same message in its binary form, as Base64.
  std::string GetDeviceVersion() const;

 private:
  explicit DeviceVersion(const proto::api::DeviceVersion* device_template)
      : device_template_(device_template) {}

  static std::atomic<DeviceVersion*> sInstance;

  const proto::api::DeviceVersion* const device_template_;
};

// Minutes that local time is ahead of UTC, daylight saving time included.
int32_t GetUtcOffset();

#endif  // WEXA_DEVICE_VERSION_H_
