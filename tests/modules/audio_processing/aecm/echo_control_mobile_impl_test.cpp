/*
 * Tests the mobile echo control as a component: when it may be enabled, which arguments it
 * refuses, how it takes and returns an echo path, and what it writes while debug recording is on.
 * The tests steer it through the shared context_, setting the stream delay and the recording flag
 * by hand before Render and Capture.
 */
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "../echo_component_test.h"

namespace OrvanRTC {
namespace {

using EchoControlMobileImplTest =
    EchoComponentTest<EchoControlMobileComponent, CreateEchoControlMobile>;

TEST_F(EchoControlMobileImplTest, RefusesWhatDoesNotFit) {
  EXPECT_EQ(Capture(), 0);  // disabled
  std::unique_ptr<EchoCancellationComponent> desktop = CreateEchoCancellation(&context_);
  context_.echo_cancellation = desktop.get();
  context_.echo_control_mobile = echo_.get();
  ASSERT_EQ(desktop->Enable(true), 0);
  EXPECT_EQ(echo_->Enable(true), kApmBadParameterError);
  EXPECT_FALSE(echo_->is_enabled());
  // The two components exclude each other in both directions, so the desktop one has to be off
  // before the mobile one can be enabled.
  desktop->Enable(false);
  ASSERT_EQ(echo_->Enable(true), 0);
  EXPECT_EQ(desktop->Enable(true), kApmBadParameterError);
  desktop->Destroy();

  EXPECT_EQ(echo_->set_routing_mode(5), kApmBadParameterError);
  EXPECT_EQ(echo_->set_routing_mode(-1), kApmBadParameterError);
  EXPECT_EQ(Capture(), kApmStreamParameterNotSetError);
  context_.was_stream_delay_set = true;
  EXPECT_EQ(Capture(), 0);
  context_.stream_delay_ms = 600;
  EXPECT_EQ(Capture(), kApmBadStreamParameterWarning);
}

TEST_F(EchoControlMobileImplTest, TakesAnEchoPathThatWasLearntBefore) {
  // Sizes are passed in bytes: 65 values of 2 bytes make the 130 that is accepted, while 128 and
  // 129 are refused.
  std::array<int16_t, 65> path, learnt = {};
  for (int i = 0; i < 65; ++i) path[i] = static_cast<int16_t>(1000 + i);
  EXPECT_EQ(echo_->SetEchoPath(nullptr, 130), kApmNullPointerError);
  EXPECT_EQ(echo_->SetEchoPath(path.data(), 128), kApmBadParameterError);
  EXPECT_EQ(echo_->GetEchoPath(learnt.data(), 130), kApmNotEnabledError);
  EXPECT_EQ(echo_->SetEchoPath(path.data(), 130), 0);  // kept for later
  ASSERT_EQ(echo_->Enable(true), 0);
  EXPECT_EQ(echo_->GetEchoPath(learnt.data(), 129), kApmBadParameterError);
  EXPECT_EQ(echo_->GetEchoPath(nullptr, 130), kApmNullPointerError);
  EXPECT_EQ(echo_->GetEchoPath(learnt.data(), 130), 0);
  EXPECT_EQ(learnt, path);
}

TEST_F(EchoControlMobileImplTest, DumpsOneRecordForEachBlock) {
  const std::filesystem::path home = std::filesystem::current_path();
  // The process id keeps test processes that run at the same time out of each other's folder.
  const std::filesystem::path folder =
      std::filesystem::temp_directory_path() / ("mobile_echo_dump_" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  std::filesystem::current_path(folder);
  // A record is four 16-bit values, hence 8 bytes. The file is opened anew on each call, so the
  // lambda sees what is there at that moment.
  const auto records = [] {
    std::vector<std::array<int16_t, 4>> all(std::filesystem::file_size("para_part0.bin") / 8);
    std::ifstream("para_part0.bin", std::ios::binary)
        .read(reinterpret_cast<char*>(all.data()), static_cast<std::streamsize>(all.size() * 8));
    return all;
  };
  using Records = std::vector<std::array<int16_t, 4>>;

  context_.was_stream_delay_set = true;
  context_.stream_delay_ms = 30;
  ASSERT_EQ(echo_->Enable(true), 0);
  context_.debug_recording = true;
  Render();
  Render();
  Capture();
  context_.debug_recording = false;
  Render();
  EXPECT_EQ(records(), (Records{{1, 1, 1, 1}, {2, 2, 2, 2}, {1, 4, 40, 1}}));

  context_.debug_recording = true;
  Render();
  context_.debug_recording = false;
  Render();
  // A new recording replaces the old file, yet the numbers go on at 3: the Render without
  // recording was not counted.
  EXPECT_EQ(records(), (Records{{3, 3, 3, 3}}));
  // The folder is left before it is removed, and later tests find the directory they started in.
  std::filesystem::current_path(home);
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace OrvanRTC
