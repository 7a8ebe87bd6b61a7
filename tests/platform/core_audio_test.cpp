// A program that knows only the system's own calls plays and records.
#include "platform/core_audio.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "../attempts.h"
#include "platform/com_pointer.h"
#include "platform/sim_audio.h"
#include "platform/system_state.h"
#include "system_wrappers/event_wrapper.h"
#include "tone.h"

namespace OrvanRTC {
namespace {

// Plays and records through the Core Audio interfaces against simulated endpoints, and checks
// samples, time stamps and errors. Stream does the usual opening, from the enumerator to the
// service, and leaves Start() to the test. A test then waits for the event of the microphone,
// reads the packets that are there and compares them with what went to the speaker. Stamps and
// clock readings are both taken in units of 100 ns, so 10 ms are 100000. The fixture resets the
// simulation around each test, which works only once the streams are closed.
constexpr int kRate = 48000;
constexpr UINT32 kBlock = kRate / 100;
// 1 s, so that nothing is lost when the system keeps a test from running.
constexpr REFERENCE_TIME kBuffer = 10000000;
constexpr uint32_t kPatienceMs = 5000;

// An initialised client of a default endpoint with its service, ready to start.
template <typename Service>
struct Stream {
  explicit Stream(EDataFlow flow, DWORD flags = AUDCLNT_STREAMFLAGS_EVENTCALLBACK) {
    ComPointer<IMMDeviceEnumerator> enumerator;
    ComPointer<IMMDevice> device;
    CoCreateInstance(CLSID_MMDeviceEnumerator, nullptr, CLSCTX_ALL, IMMDeviceEnumerator::kId,
                     enumerator.ReceiveVoid());
    enumerator->GetDefaultAudioEndpoint(flow, eConsole, device.Receive());
    device->Activate(IAudioClient::kId, CLSCTX_ALL, nullptr, client.ReceiveVoid());
    const WAVEFORMATEX format = Pcm16Format(kRate, 1);
    EXPECT_EQ(S_OK,
              client->Initialize(AUDCLNT_SHAREMODE_SHARED, flags, kBuffer, 0, &format, nullptr));
    // An event may be set only on a client that was initialised for it, and has to be there before
    // Start(). A loopback stream here has none, so its ready is not signalled and the test must
    // poll it.
    if (flags == AUDCLNT_STREAMFLAGS_EVENTCALLBACK) client->SetEventHandle(ready.get());
    EXPECT_EQ(S_OK, client->GetService(Service::kId, service.ReceiveVoid()));
  }

  // Declared before the client, so it is destroyed after it, and the client does not outlive the
  // event whose handle it was given.
  const std::unique_ptr<EventWrapper> ready = EventWrapper::Create();
  ComPointer<IAudioClient> client;
  ComPointer<Service> service;
};

class CoreAudio : public testing::Test {
 protected:
  void SetUp() override { ASSERT_EQ(0, SimAudio_Reset()); }
  // The streams are locals of the test bodies, so they are closed by the time this runs.
  void TearDown() override { EXPECT_EQ(0, SimAudio_Reset()) << "a stream was left open"; }
};

TEST_F(CoreAudio, ToneOverAnEchoPathKeepsPaceAndPitch) {
  constexpr int kSeconds = 2;
  SimAudio_SetEcho(nullptr, nullptr, 50, 0.5f);
  Stream<IAudioRenderClient> speaker(eRender);
  Stream<IAudioCaptureClient> microphone(eCapture);
  const std::vector<int16_t> tone = Tone(1000, kRate, kRate);

  int played = 0;  // blocks
  // Tops the speaker up with whole blocks of 10 ms while there is room. A failed ASSERT leaves
  // only this lambda, not the test.
  const auto fill = [&] {
    UINT32 size = 0;
    UINT32 queued = 0;
    BYTE* data = nullptr;
    speaker.client->GetBufferSize(&size);
    for (speaker.client->GetCurrentPadding(&queued); queued + kBlock <= size; queued += kBlock) {
      ASSERT_EQ(S_OK, speaker.service->GetBuffer(kBlock, &data));
      // The tone lasts 100 blocks and holds 1000 whole periods, so starting over after the last
      // block leaves no jump in the wave.
      std::memcpy(data, &tone[kBlock * (static_cast<size_t>(played) % 100)], kBlock * 2);
      ASSERT_EQ(S_OK, speaker.service->ReleaseBuffer(kBlock, 0));
      ++played;
    }
  };
  // The queue is filled before the start, so that the speaker has something to play from its first
  // period on.
  fill();
  const int buffered = played;
  ASSERT_EQ(S_OK, speaker.client->Start());
  ASSERT_EQ(S_OK, microphone.client->Start());

  std::vector<int16_t> recorded;
  int64_t first_counter = 0;
  int64_t last_counter = 0;
  int64_t start = 0;
  int64_t now = 0;
  int played_before = 0;  // when the microphone was read last
  QueryPerformanceCounter(&start);
  // The comma reads the clock anew before each comparison.
  while (QueryPerformanceCounter(&now), now - start < kSeconds * 10000000) {
    ASSERT_EQ(kEventSignaled, microphone.ready->Wait(kPatienceMs));
    fill();
    played_before = played;
    BYTE* data = nullptr;
    UINT32 frames = 0;
    DWORD flags = 0;
    UINT64 counter = 0;
    // An empty buffer is reported by a success code other than S_OK, so the comparison with S_OK
    // ends the loop where a test for success would not.
    while (microphone.service->GetBuffer(&data, &frames, &flags, nullptr, &counter) == S_OK) {
      EXPECT_EQ(kBlock, frames);
      const auto* samples = reinterpret_cast<const int16_t*>(data);
      recorded.insert(recorded.end(), samples, samples + frames);
      EXPECT_EQ(S_OK, microphone.service->ReleaseBuffer(frames));
      QueryPerformanceCounter(&now);
      // Its first sample entered the microphone 10 ms ago, or longer when this thread came late.
      EXPECT_GE(now - static_cast<int64_t>(counter), 100000);
      last_counter = static_cast<int64_t>(counter);
      if (first_counter == 0) first_counter = last_counter;
    }
  }
  // Each fill tops up the queue, so played - buffered is about the number of blocks that the
  // speaker has used since its start. The count from before the last reading bounds the recording
  // from below, and the one after this fill from above, with 2 blocks to spare on each side.
  fill();
  // The stamps keep to the clock, and nothing is missing between them.
  const auto blocks = static_cast<int64_t>(recorded.size() / kBlock);
  // The stamps mark the beginnings of blocks, so 200 blocks span 199 steps of 100000.
  EXPECT_EQ(last_counter - first_counter, (blocks - 1) * 100000);
  EXPECT_GE(blocks, played_before - buffered - 2);
  EXPECT_LE(blocks, played - buffered + 2);
  EXPECT_LT(now - last_counter, 5000000) << "late periods are made up";
  EXPECT_NEAR(5000, Peak(recorded), 5);
  EXPECT_EQ(0, SimAudio_Gaps("sim-speakers"));
  // Leaves out the first 200 ms, which hold the silence before the echo arrives and the onset of
  // the tone.
  const std::vector<int16_t> steady(recorded.begin() + kRate / 5, recorded.end());
  EXPECT_NEAR(1000, Pitch(steady, kRate), 0.01);
}

// When the one loud sample passed here, 100 ns; 0 while it has not.
int64_t FindPulse(IAudioCaptureClient& service) {
  BYTE* data = nullptr;
  UINT32 frames = 0;
  DWORD flags = 0;
  UINT64 counter = 0;
  int64_t time = 0;
  while (service.GetBuffer(&data, &frames, &flags, nullptr, &counter) == S_OK) {
    const auto* samples = reinterpret_cast<const int16_t*>(data);
    const auto* loudest = std::max_element(samples, samples + frames);
    // Silence has a maximum of 0 and leaves the time alone. Otherwise the place in the packet is
    // added to the stamp of its first sample: sample 123 adds 123 * 10000000 / 48000 = 25625.
    if (*loudest > 0) time = static_cast<int64_t>(counter) + (loudest - samples) * 10000000 / kRate;
    service.ReleaseBuffer(frames);
  }
  return time;
}

TEST_F(CoreAudio, EchoIsLateToTheSample) {
  SimAudio_SetEcho(nullptr, nullptr, 37, 1);
  Stream<IAudioRenderClient> speaker(eRender);
  Stream<IAudioCaptureClient> loopback(eRender, AUDCLNT_STREAMFLAGS_LOOPBACK);
  Stream<IAudioCaptureClient> microphone(eCapture);
  BYTE* data = nullptr;
  ASSERT_EQ(S_OK, speaker.service->GetBuffer(kBlock, &data));
  // The block is cleared first, so that the one sample set below is the only loud one.
  std::memset(data, 0, kBlock * 2);
  reinterpret_cast<int16_t*>(data)[123] = 20000;
  ASSERT_EQ(S_OK, speaker.service->ReleaseBuffer(kBlock, 0));
  // Both recordings run before the speaker starts, so the pulse cannot pass unheard.
  ASSERT_EQ(S_OK, loopback.client->Start());
  ASSERT_EQ(S_OK, microphone.client->Start());
  ASSERT_EQ(S_OK, speaker.client->Start());
  int64_t played = 0;
  int64_t heard = 0;
  for (int i = 0; i < 200 && heard == 0; ++i) {
    ASSERT_EQ(kEventSignaled, microphone.ready->Wait(kPatienceMs));
    // The loopback stream is read whenever the microphone wakes the test, and no longer once its
    // pulse is found, since another reading would return 0 and overwrite the time.
    if (played == 0) played = FindPulse(*loopback.service.get());
    heard = FindPulse(*microphone.service.get());
  }
  // 37 ms are 370000 units; the divisions in FindPulse() round down, hence the small tolerance.
  EXPECT_NEAR(370000, static_cast<double>(heard - played), 2);
}

TEST_F(CoreAudio, SupportsOnlyTheRateOfTheEndpoint) {
  SimAudio_Add("usb", "USB", 0, 44100, 2);
  SimAudio_SetDefault(0, SIM_ROLE_CONSOLE, "usb");
  ComPointer<IMMDeviceEnumerator> enumerator;
  ComPointer<IMMDevice> device;
  ComPointer<IAudioClient> client;
  CoCreateInstance(CLSID_MMDeviceEnumerator, nullptr, CLSCTX_ALL, IMMDeviceEnumerator::kId,
                   enumerator.ReceiveVoid());
  ASSERT_EQ(S_OK, enumerator->GetDefaultAudioEndpoint(eRender, eConsole, device.Receive()));
  ASSERT_EQ(S_OK, device->Activate(IAudioClient::kId, CLSCTX_ALL, nullptr, client.ReceiveVoid()));
  const struct {
    int rate;
    int channels;
    HRESULT result;
  } kCases[] = {{44100, 2, S_OK}, {44100, 1, S_OK}, {48000, 2, S_FALSE}, {44100, 3, S_FALSE}};
  for (const auto& wanted : kCases) {
    const WAVEFORMATEX format = Pcm16Format(wanted.rate, wanted.channels);
    // Stays null when the format is accepted. Otherwise it receives a structure that the caller
    // has to free, and CoTaskMemFree() does nothing with null.
    WAVEFORMATEX* closest = nullptr;
    EXPECT_EQ(wanted.result,
              client->IsFormatSupported(AUDCLNT_SHAREMODE_SHARED, &format, &closest));
    ASSERT_EQ(wanted.result == S_FALSE, closest != nullptr);
    if (closest) {
      EXPECT_EQ(44100u, closest->nSamplesPerSec);
    }
    CoTaskMemFree(closest);
  }
}

TEST_F(CoreAudio, PacketsOfAnyLengthLoseNothing) {
  SimAudio_Fault("sim-microphone", SIM_PACKET_FRAMES, 441);
  std::vector<int16_t> ramp;
  // No value is zero or occurs twice, so a lost, repeated or moved sample is visible in the
  // comparison at the end.
  for (int i = 1; i <= 9600; ++i) ramp.push_back(static_cast<int16_t>(i));
  std::vector<int16_t> recorded;
  std::vector<UINT64> counters;
  // False when the system kept the test from running for longer than the buffer lasts.
  const auto record = [&] {
    recorded.clear();
    counters.clear();
    SimAudio_Gaps("sim-microphone");
    Stream<IAudioCaptureClient> microphone(eCapture);
    EXPECT_EQ(S_OK, microphone.client->Start());
    SimAudio_WriteMic(nullptr, ramp.data(), 9600);
    // Twice the length of the ramp leaves room for the silence before it. With 441 frames in a
    // packet the loop ends after 44 packets, at 19404 samples.
    while (recorded.size() < 2 * ramp.size()) {
      if (microphone.ready->Wait(kPatienceMs) != kEventSignaled) return false;
      BYTE* data = nullptr;
      UINT32 frames = 0;
      DWORD flags = 0;
      UINT64 counter = 0;
      while (microphone.service->GetBuffer(&data, &frames, &flags, nullptr, &counter) == S_OK) {
        EXPECT_EQ(441u, frames);
        counters.push_back(counter);
        const auto* samples = reinterpret_cast<const int16_t*>(data);
        recorded.insert(recorded.end(), samples, samples + frames);
        microphone.service->ReleaseBuffer(frames);
      }
    }
    return SimAudio_Gaps("sim-microphone") == 0;
  };
  ASSERT_TRUE(SucceedsOnce(record));
  for (size_t i = 1; i < counters.size(); ++i) {
    // 441 frames last 441e7 / 48000 = 91875 units.
    EXPECT_NEAR(441e7 / kRate, static_cast<double>(counters[i] - counters[i - 1]), 2);
  }
  const auto first = std::find(recorded.begin(), recorded.end(), 1);
  // Has to come before the comparison, which reads 9600 samples from here on and would run past
  // the end of a shorter recording.
  ASSERT_GE(recorded.end() - first, 9600);
  EXPECT_TRUE(std::equal(ramp.begin(), ramp.end(), first));
}

TEST_F(CoreAudio, StreamOfAnUnpluggedEndpointIsLostForGood) {
  Stream<IAudioRenderClient> speaker(eRender);
  ASSERT_EQ(S_OK, speaker.client->Start());
  ASSERT_EQ(kEventSignaled, speaker.ready->Wait(kPatienceMs));
  SimAudio_SetState("sim-speakers", SIM_UNPLUGGED);
  // A signal from before the unplugging may still be set; without this the wait for silence below
  // could end at once.
  speaker.ready->Reset();
  UINT32 frames = 0;
  BYTE* data = nullptr;
  EXPECT_EQ(AUDCLNT_E_DEVICE_INVALIDATED, speaker.service->GetBuffer(kBlock, &data));
  EXPECT_EQ(kEventTimeout, speaker.ready->Wait(30));
  SimAudio_SetState("sim-speakers", SIM_ACTIVE);
  EXPECT_EQ(AUDCLNT_E_DEVICE_INVALIDATED, speaker.client->GetCurrentPadding(&frames));
  // The speaker is still in scope and counts as open although its endpoint was lost. It is closed
  // on leaving the test, so the reset in TearDown() succeeds.
  EXPECT_EQ(-1, SimAudio_Reset()) << "a stream is open";
}

}  // namespace
}  // namespace OrvanRTC
