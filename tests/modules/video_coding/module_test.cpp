// What each operation of the module answers when a half of it, or a codec, is missing.
#include <gtest/gtest.h>

#include "modules/video_coding/main/video_coding_impl.h"

namespace OrvanRTC {
namespace {

// Runs one table of calls against two modules, one built with two null halves and one from Create
// with no codec registered, and compares each answer with the number the table gives for that
// module. The lambdas write into locals they capture by reference, and the same two modules serve
// all the cases in order, so a case meets whatever state the earlier ones left. Calls whose answer
// is not looked at are then made on both modules. The second test checks the static lookups of
// codecs and picture sizes, which need no module.
TEST(VideoCodingModule, AnswersWithoutHalvesAndWithoutCodecs) {
  VideoCodec codec;
  uint32_t number;
  VCMFrameCount count;
  VideoEncoderStatistics statistics;
  const I420VideoFrame frame;
  using Module = VideoCodingModule;
  const struct {
    const char* name;
    // The common return type lets a comparison sit beside the result codes: TimeUntilNextProcess()
    // > 900 is a bool and becomes 1, so that case needs no exact time.
    std::function<int32_t(Module&)> call;
    // Answers of a module whose halves are both null. Not all of them are errors: AddVideoFrame
    // and StopDebugRecording, for example, give 0, and VideoSuspended gives 1.
    int32_t without_halves;
    // Answers once the halves exist but no codec is registered. Process goes from -1 to 0 here,
    // while SetRates trades -1 for -7, so for these calls the pair tells a missing half from a
    // missing codec.
    int32_t without_codecs;
  } kCases[] = {
      {"ChangeId", [&](Module& m) { return m.ChangeId(3); }, 0, 0},
      {"TimeUntilNextProcess", [&](Module& m) { return m.TimeUntilNextProcess() > 900; }, 1, 1},
      {"Process", [&](Module& m) { return m.Process(); }, -1, 0},
      {"InitializeSender", [&](Module& m) { return m.InitializeSender(); }, -1, 0},
      {"RegisterSendCodec", [&](Module& m) { return m.RegisterSendCodec(nullptr, 1, 0); }, -1, -4},
      {"SendCodecType", [&](Module& m) { return m.SendCodecType(); }, 6, 6},
      {"SendCodec", [&](Module& m) { return m.SendCodec(&codec); }, -1, -1},
      {"SendCodec, null", [&](Module& m) { return m.SendCodec(nullptr); }, -1, -4},
      {"RegisterExternalEncoder",
       [&](Module& m) { return m.RegisterExternalEncoder(nullptr, 100, false); }, -1, -1},
      {"EncoderConfigParameters", [&](Module& m) { return m.EncoderConfigParameters(nullptr, 0); },
       -1, -7},
      {"SetRates", [&](Module& m) { return m.SetRates(1, 1); }, -1, -7},
      {"SetTargetBitrate", [&](Module& m) { return m.SetTargetBitrate(1); }, -1, -7},
      {"SetMaxBitrate", [&](Module& m) { return m.SetMaxBitrate(1); }, -1, -7},
      {"SetSendFecLevel", [&](Module& m) { return m.SetSendFecLevel(1); }, -1, -7},
      {"SetFecMode", [&](Module& m) { return m.SetFecMode(1, 1); }, -1, -7},
      {"Bitrate", [&](Module& m) { return m.Bitrate(&number); }, -1, -7},
      {"FrameRate", [&](Module& m) { return m.FrameRate(&number); }, -1, -7},
      {"SetChannelParameters", [&](Module& m) { return m.SetChannelParameters(1, 1, 1); }, -1, -7},
      {"SetReceiveChannelParameters", [&](Module& m) { return m.SetReceiveChannelParameters(1); },
       -1, 0},
      {"RegisterTransportCallback", [&](Module& m) { return m.RegisterTransportCallback(nullptr); },
       -1, 0},
      {"RegisterSendStatisticsCallback",
       [&](Module& m) { return m.RegisterSendStatisticsCallback(nullptr); }, -1, 0},
      {"RegisterQMCallback", [&](Module& m) { return m.RegisterQMCallback(nullptr); }, -1, 0},
      {"RegisterProtectionCallback",
       [&](Module& m) { return m.RegisterProtectionCallback(nullptr); }, -1, 0},
      {"SetVideoProtection", [&](Module& m) { return m.SetVideoProtection(5, true); }, -1, 0},
      {"AddVideoFrame", [&](Module& m) { return m.AddVideoFrame(frame, nullptr, nullptr); }, 0, 0},
      {"IntraFrameRequest", [&](Module& m) { return m.IntraFrameRequest(0); }, -1, 0},
      {"EnableFrameDropper", [&](Module& m) { return m.EnableFrameDropper(true); }, -1, 0},
      {"SentFrameCount", [&](Module& m) { return m.SentFrameCount(&count); }, -1, 0},
      {"SetSenderNackMode 1", [&](Module& m) { return m.SetSenderNackMode(1); }, -1, 0},
      {"SetSenderNackMode 2", [&](Module& m) { return m.SetSenderNackMode(2); }, -1, -20},
      {"SetSenderReferenceSelection",
       [&](Module& m) { return m.SetSenderReferenceSelection(true); }, -20, -20},
      {"SetSenderFecMode", [&](Module& m) { return m.SetSenderFecMode(true); }, -1, 0},
      {"SetSenderKeyFramePeriod", [&](Module& m) { return m.SetSenderKeyFramePeriod(1); }, -20,
       -20},
      {"StartDebugRecording", [&](Module& m) { return m.StartDebugRecording(nullptr); }, 0, -1},
      {"StopDebugRecording", [&](Module& m) { return m.StopDebugRecording(); }, 0, 0},
      {"VideoSuspended", [&](Module& m) { return m.VideoSuspended(); }, 1, 0},
      {"EncoderStatistics", [&](Module& m) { return m.EncoderStatistics(&statistics); }, -1, -7},
      {"InitializeReceiver", [&](Module& m) { return m.InitializeReceiver(); }, -1, 0},
      {"RegisterReceiveCallback", [&](Module& m) { return m.RegisterReceiveCallback(nullptr); }, -1,
       0},
      {"RegisterReceiveStatisticsCallback",
       [&](Module& m) { return m.RegisterReceiveStatisticsCallback(nullptr); }, -1, 0},
      {"RegisterDecoderTimingCallback",
       [&](Module& m) { return m.RegisterDecoderTimingCallback(nullptr); }, -1, 0},
      {"RegisterFrameTypeCallback", [&](Module& m) { return m.RegisterFrameTypeCallback(nullptr); },
       -1, 0},
      {"RegisterPacketRequestCallback",
       [&](Module& m) { return m.RegisterPacketRequestCallback(nullptr); }, -1, 0},
      {"RegisterRenderBufferSizeCallback",
       [&](Module& m) { return m.RegisterRenderBufferSizeCallback(nullptr); }, -1, 0},
      {"ReceiveCodecType", [&](Module& m) { return m.ReceiveCodecType(); }, 6, 6},
      {"ReceiveCodec", [&](Module& m) { return m.ReceiveCodec(&codec); }, -1, -1},
      {"DecodeDualFrame", [&](Module& m) { return m.DecodeDualFrame(0); }, -1, 0},
      {"ResetDecoder", [&](Module& m) { return m.ResetDecoder(); }, -1, 0},
      {"SetMinimumPlayoutDelay", [&](Module& m) { return m.SetMinimumPlayoutDelay(0); }, -1, 0},
      {"SetRenderDelay", [&](Module& m) { return m.SetRenderDelay(10); }, -1, 0},
      {"ReceivedFrameCount", [&](Module& m) { return m.ReceivedFrameCount(&count); }, 0, 0},
      {"DiscardedPackets", [&](Module& m) { return static_cast<int32_t>(m.DiscardedPackets()); }, 0,
       0},
      {"SetMinReceiverDelay", [&](Module& m) { return m.SetMinReceiverDelay(200); }, -1, 0},
      {"NotifyDecoder", [&](Module& m) { return m.NotifyDecoder(); }, -1, 0},
  };
  // Made from the implementation class, since its constructor takes the two halves and can be
  // given null for both.
  VideoCodingModuleImpl empty(nullptr, nullptr);
  const std::shared_ptr<Module> whole = Module::Create(1);
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    EXPECT_EQ(test.call(empty), test.without_halves);
    EXPECT_EQ(test.call(*whole), test.without_codecs);
  }
  // These three are asked of the module without halves only. Delay answers 0 there rather than an
  // error, while Decode and IncomingPacket answer -1, the latter for an empty payload and a
  // default header.
  EXPECT_EQ(empty.Delay(), 0);
  EXPECT_EQ(empty.Decode(0), -1);
  EXPECT_EQ(empty.IncomingPacket({}, {}), -1);
  // These answer nothing and may only not fail.
  for (Module* module : {static_cast<Module*>(&empty), whole.get()}) {
    module->SetDecodeErrorMode(0);
    module->SetNackSettings(0, 0, 0);
    module->SuspendBelowMinBitrate();
    module->DisableSuspendBelowMinBitrate();
    module->RegisterCodecObserver(nullptr);
    module->RegisterEncodedDataObserver(nullptr);
    module->StartYuvTestInput(nullptr);
    module->StopYuvTestInput();
    // The stream is added under id 1 and removed by the same id two lines down. Clearing comes
    // last, after the test has taken its own stream away.
    module->AddStream(1, nullptr);
    module->SetPendingDecoderSetting(nullptr);
    module->RemoveStream(1);
    module->ClearStreams();
    module->SetEncoderMode(1);
  }
}

// Checks the static lookups, where a failing answer can still leave data behind, so a caller has
// to look at the result and not at the struct.
TEST(VideoCodingModule, ListsCodecsAndSizes) {
  VideoCodec codec;
  // The generic type is not found, which gives -1, yet the struct comes back filled with the H264
  // entry.
  EXPECT_EQ(VideoCodingModule::GetCodecByType(kVideoCodecGeneric, &codec), -1);
  EXPECT_STREQ(codec.payload_name, "H264");
  // A null target gets a code of its own, -4, which sets it apart from the -1 of a type that was
  // not found.
  EXPECT_EQ(VideoCodingModule::GetCodecByType(kVideoCodecVP8, nullptr), -4);
  int32_t width, height;
  EXPECT_EQ(VideoCodingModule::GetResolutionProfile(10, &width, &height), 0);
  EXPECT_EQ(width * height, 1920 * 1080);
  // Profile 11 is one past the 1920 by 1080 entry and already out of range.
  EXPECT_EQ(VideoCodingModule::GetResolutionProfile(11, &width, &height), -1);
}

}  // namespace
}  // namespace OrvanRTC
