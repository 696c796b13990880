#include "platform/gzip.h"

#include <gtest/gtest.h>

namespace platform {
namespace {

TEST(Gzip, UnpackingHearsAStop) {
  const std::string text(200000, 'a');
  std::stop_source stop;
  EXPECT_TRUE(Gunzip(Gzip(text), text.size(), stop.get_token()) == text);
  stop.request_stop();
  EXPECT_FALSE(Gunzip(Gzip(text), text.size(), stop.get_token()));
}

}  // namespace
}  // namespace platform
