/*
 * Plays the encoder and the receivers to a PictureControl, on a clock moved by hand, and checks
 * when a picture may follow a key picture. A step moves the clock, lets the control read the
 * reports and then asks it to decide; OnCoded follows when a picture is taken as coded. Which
 * stream a receiver wants is changed through its manager, which the control knows through the
 * ReceiverFeedbackSet.
 */
#include "modules/video_coding/codecs/picture_control.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <optional>

#include "system_wrappers/tick_time.h"
#include "tests/modules/video_coding/codecs/receivers.h"

namespace OrvanRTC {
namespace {

// While a large key picture leaves, those after it wait, and it stays the last one. Whoever changes
// to this stream meanwhile has missed its beginning.
TEST(PictureControl, WhoComesToAStreamGetsAKeyPictureSoonAfterAnother) {
  // Static, so that the lambda below can use it without a capture. The clock runs on from the
  // first round of the loop into the second.
  static SettableClock clock(100000);
  TickTime::SetSource([] { return clock.NowMs(); });
  BcManager::SetDualStreamMode(true);
  for (const bool is_confirmed : {true, false}) {
    SCOPED_TRACE(is_confirmed);
    const Receiver first(&clock), second(&clock);
    second.manager->SetLowStreamRequest(1);
    ReceiverFeedbackSet receivers;
    receivers.AddStream(1, first.manager);
    receivers.AddStream(2, second.manager);
    PictureControl control(&receivers, {"", 16, false, false, false});
    control.Start(640 * 360, 400);
    PictureControl::CodedPicture last;
    const auto code = [&] {
      clock.AdvanceMs(66);
      const bool asked = control.ReadReports(640 * 360, 15, clock.NowMs()).key_frame;
      const auto decision = control.Decide(last, asked, 400, clock.NowMs());
      // A picture left out does not change last, so its number rises only with coded ones.
      if (!decision) return false;
      last = {last.number + 1, decision->key_frame};
      receivers.ReportEncoded(static_cast<uint32_t>(last.number), 30);
      control.OnCoded(last, clock.NowMs());
      return true;
    };
    const auto report = [&](const Receiver& receiver) {
      receiver.Report(static_cast<uint32_t>(last.number), "1");
    };
    for (int i = 0; i < 30; ++i) {  // he is no newcomer any more
      code();
      report(first);
      report(second);
    }
    control.BeginAnew(true);
    ASSERT_TRUE(code() && last.key_frame);
    const int32_t key = last.number;
    // The first receiver confirms the key picture at once, or only after four more steps, 264 ms
    // later. The second never reports it.
    if (is_confirmed) report(first);
    second.manager->SetLowStreamRequest(0);
    // Ends with the first picture coded after the key picture, or after 660 ms without one, which
    // fails the check of the number.
    for (int i = 0; i < 10 && last.number == key; ++i) {
      code();
      if (!is_confirmed && i == 3) report(first);
    }
    EXPECT_EQ(last.number, key + 1);
    EXPECT_TRUE(last.key_frame);
  }
  BcManager::SetDualStreamMode(false);
  TickTime::SetSource(nullptr);
}

// That of a page leaves for many seconds, in which those in small windows would see nothing.
TEST(PictureControl, NobodyWaitsForALargeKeyPictureThatNobodyTakesAnyMore) {
  static SettableClock clock(100000);
  TickTime::SetSource([] { return clock.NowMs(); });
  BcManager::SetDualStreamMode(true);
  const Receiver receiver(&clock);
  ReceiverFeedbackSet receivers(true);
  receivers.AddStream(1, receiver.manager);
  PictureControl control(&receivers, {"", 16, false, false, false});
  control.Start(1280 * 720, 400);
  control.ReadReports(1280 * 720, 15, clock.NowMs());
  ASSERT_TRUE(control.Decide({}, false, 400, clock.NowMs()));
  control.OnCoded({1, true}, clock.NowMs());
  control.OnSending({1, true}, 200000, clock.NowMs());
  // Asks without ever coding: picture 1 stays the last one, and the three calls fall 1300, 2600
  // and 3900 ms after it.
  const auto is_sent = [&] {
    clock.AdvanceMs(1300);
    control.ReadReports(1280 * 720, 15, clock.NowMs());
    return control.Decide({1, true}, false, 400, clock.NowMs()).has_value();
  };
  EXPECT_FALSE(is_sent());
  receiver.manager->SetLowStreamRequest(1);
  // The answer right after the change is left open; only the next one must be yes.
  is_sent();
  EXPECT_TRUE(is_sent());
  BcManager::SetDualStreamMode(false);
  TickTime::SetSource(nullptr);
}

}  // namespace
}  // namespace OrvanRTC
