/*
 * Checks the description through the one instance of the process, which a global environment sets
 * up before the first test. The tests steer it by environment variables and a settable clock,
 * which works because language and offset are read anew for each description. The death tests
 * break preconditions or end the process, in a child.
 */
#include "wexa/device_version.h"

#include <gtest/gtest.h>
#include <modp_b64.h>

#include <csignal>

#include "api.pb.h"
#include "syncer/core/base/clock.h"
#include "wexa/crash.h"

namespace {

// The process has one description, which the tests of the server client send
// as well.
class DescribeDevice : public testing::Environment {
  void SetUp() override {
    EXPECT_EQ(DeviceVersion::Instance(), nullptr);
    DeviceVersion::Init("5.6", 78, "Debian 12", "");
  }
};
// Registered during static initialization, thus before main runs the tests. GoogleTest takes
// ownership of the object.
[[maybe_unused]] const auto* const environment =
    testing::AddGlobalTestEnvironment(new DescribeDevice);

TEST(DeviceVersion, ReplacesTheWholeMessage) {
  setenv("LC_ALL", "pt_BR.UTF-8", 1);
  setenv("TZ", "UTC", 1);
  proto::api::DeviceVersion filled, decoded;
  // Neither field is in the template, so both must be gone after the call.
  filled.set_running_in_background(true);
  filled.set_device_hardware("Abacus");
  DeviceVersion::Instance()->GetDeviceVersion(&filled);
  EXPECT_EQ(filled.ShortDebugString(),
            "device_type: WINDOWS version: \"5.6\" system_version: \"Debian "
            "12\" build_autoincrement: 78 locale: \"pt\" utc_offset: 0");

  const std::string text = DeviceVersion::Instance()->GetDeviceVersion();
  ASSERT_TRUE(decoded.ParseFromString(modp::b64_decode(text)));
  EXPECT_EQ(decoded.DebugString(), filled.DebugString());
}

// The row with C.UTF-8 shows that the search ends at the first variable with a value: "fr" and
// "de_DE" behind it don't count.
TEST(DeviceVersion, Locale) {
  const struct {
    const char *all, *messages, *lang;
    std::string language;
  } cases[] = {
      {"", "", "", "en"},         {"", "", "de_DE.UTF-8", "de"},
      {"", "fr", "de_DE", "fr"},  {"C.UTF-8", "fr", "de_DE", "en"},
      {"POSIX", "", "", "en"},    {"", "", "fil_PH", "fil"},
      {"", "", "sr@latin", "sr"},
  };
  for (const auto& c : cases) {
    setenv("LC_ALL", c.all, 1);
    setenv("LC_MESSAGES", c.messages, 1);
    setenv("LANG", c.lang, 1);
    proto::api::DeviceVersion filled;
    DeviceVersion::Instance()->GetDeviceVersion(&filled);
    EXPECT_EQ(filled.locale(), c.language);
  }
}

TEST(DeviceVersion, UtcOffset) {
  // In microseconds. For the zone with NDT, one lies in standard time and the other in daylight
  // time.
  constexpr int64_t kJanuary = 1705320000000000, kJuly = 1721044800000000;
  // POSIX zones count westward, the result eastward: NPT-5:45 is 5 * 60 + 45 = 345, and NST3:30 is
  // -210, or -150 with the hour of daylight time.
  const struct {
    const char* zone;
    int64_t now;
    int offset;
  } cases[] = {
      {"UTC0", kJuly, 0},
      {"NPT-5:45", kJuly, 345},
      {"NST3:30NDT,M3.2.0,M11.1.0", kJanuary, -210},
      {"NST3:30NDT,M3.2.0,M11.1.0", kJuly, -150},
  };
  for (const auto& c : cases) {
    const syncer::SettableClock clock(c.now);
    setenv("TZ", c.zone, 1);
    EXPECT_EQ(GetUtcOffset(), c.offset) << c.zone;
  }
}

TEST(DeviceVersionDeathTest, BrokenPreconditions) {
  // This style starts the test binary again for the child. The environment has called Init there
  // too, so the call below is the second one.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_DEATH(DeviceVersion::Init("", 0, "", ""),
               "CHECK failed: !DeviceVersion::sInstance");
  EXPECT_DEATH(DeviceVersion::Instance()->GetDeviceVersion(nullptr),
               "CHECK failed: device_version");
}

TEST(CrashDeathTest, EndsTheProcess) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // The pattern wants an empty error output: Abort logs nothing, unlike CheckFail.
  EXPECT_EXIT(Crash::Abort(), testing::KilledBySignal(SIGABRT), "^$");
  EXPECT_EXIT(Crash::CheckFail(), testing::KilledBySignal(SIGABRT),
              "CHECK failed: false");
  EXPECT_DEATH(Crash::Segfault(), "");  // a sanitizer reports it in its own way
}

}  // namespace
