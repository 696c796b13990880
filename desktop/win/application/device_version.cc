/*
 * Init builds one template message from what the host knows of the device. Each request for a
 * description copies the template and adds the two values that can change while the process runs,
 * the language and the offset from UTC, both read afresh from the environment. The text form is
 * that same message in Base64.
 */
#include "wexa/device_version.h"

#include <cstdlib>
#include <ctime>

#include "api.pb.h"
#include "syncer/core/base/bytes.h"
#include "syncer/core/base/clock.h"
#include "syncer/core/base/log.h"
#include "syncer/core/base/mutex.h"

namespace {

// The language of messages, from a locale such as "pt_BR.UTF-8".
std::string GetLanguage() {
  // The first variable with a value decides, even when it names C: LC_ALL=C.UTF-8 with LANG=de_DE
  // gives "en", not "de".
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const char* value = std::getenv(name);
    if (value == nullptr || *value == '\0') continue;
    const std::string locale = value;
    const std::string language = locale.substr(0, locale.find_first_of("_.@"));
    if (language != "C" && language != "POSIX") return language;
    break;
  }
  return "en";
}

}  // namespace

std::atomic<DeviceVersion*> DeviceVersion::sInstance = nullptr;

void DeviceVersion::Init(const std::string& version, int32_t build,
                         const std::string& system_version,
                         const std::string& make_and_model) {
  CHECK(!DeviceVersion::sInstance);
  auto* device_template = new proto::api::DeviceVersion;
  device_template->set_device_type(proto::http::Device::WINDOWS);
  device_template->set_version(version);
  device_template->set_build_autoincrement(build);
  device_template->set_system_version(system_version);
  // An unknown model leaves the field unset instead of present but empty.
  if (!make_and_model.empty()) {
    device_template->set_device_hardware(make_and_model);
  }
  sInstance = new DeviceVersion(device_template);
}

DeviceVersion* DeviceVersion::Instance() { return sInstance; }

void DeviceVersion::GetDeviceVersion(
    proto::api::DeviceVersion* device_version) const {
  CHECK(device_version);
  *device_version = *device_template_;
  // These follow the copy, which replaces the caller's whole message.
  device_version->set_utc_offset(GetUtcOffset());
  device_version->set_locale(GetLanguage());
}

std::string DeviceVersion::GetDeviceVersion() const {
  proto::api::DeviceVersion device_version;
  GetDeviceVersion(&device_version);
  return syncer::ToBase64(syncer::ToBytes(device_version));
}

int32_t GetUtcOffset() {
  // The C library locks what tzset changes, but the thread sanitizer can't
  // know.
  static syncer::Mutex mutex;
  syncer::Lock lock(&mutex);
  // localtime_r need not look at TZ by itself, so a changed zone could go unnoticed.
  tzset();
  // From microseconds to seconds.
  const std::time_t now = syncer::timestamp() / 1000000;
  std::tm local;
  localtime_r(&now, &local);
  // Seconds east of UTC become minutes: -12600 gives -210.
  return local.tm_gmtoff / 60;
}
