/*
 * Plays a tone through the wave functions, records its echo from the simulated microphone, and
 * checks which formats and handles are accepted. The echo joins both directions: what waveOut
 * plays comes back 20 ms later in the buffers queued at waveIn. The simulated machine is shared by
 * all tests here, so each resets it at its end, after closing its streams.
 */
#include "platform/wave_audio.h"

#include <gtest/gtest.h>

#include <array>

#include "platform/sim_audio.h"
#include "system_wrappers/sleep.h"
#include "tone.h"

namespace OrvanRTC {
namespace {

// 10 ms at 48 kHz, in samples.
constexpr int kBlock = 480;

// A header with its own samples. It points into itself and the queues keep its address, so it must
// stay in place until it is handed back.
struct Header : WAVEHDR {
  Header() : WAVEHDR() {
    lpData = reinterpret_cast<char*>(samples.data());
    dwBufferLength = kBlock * 2;
  }
  std::array<int16_t, kBlock> samples = {};
};

TEST(WaveAudio, PlaysWhatIsQueuedAndRecordsItsEcho) {
  ASSERT_EQ(0, SimAudio_Reset());
  SimAudio_SetEcho(nullptr, nullptr, 20, 1);
  const WAVEFORMATEX format = Pcm16Format(48000, 1);
  HWAVEOUT out = nullptr;
  HWAVEIN in = nullptr;
  ASSERT_EQ(0u, waveOutOpen(&out, WAVE_MAPPER, &format, 0, 0, 0));
  ASSERT_EQ(0u, waveInOpen(&in, 0, &format, 0, 0, 0));
  const std::vector<int16_t> tone = Tone(1000, 48000, 100 * kBlock);
  std::array<Header, 100> to_play;  // longer than anything may hold up the test
  std::array<Header, 20> recorded;
  EXPECT_EQ(WAVERR_UNPREPARED, waveInAddBuffer(in, &recorded[0], sizeof(WAVEHDR)));
  for (Header& header : recorded) {
    ASSERT_EQ(0u, waveInPrepareHeader(in, &header, sizeof(WAVEHDR)));
    ASSERT_EQ(0u, waveInAddBuffer(in, &header, sizeof(WAVEHDR)));
  }
  // Queued before the recording starts, so the tone is already on its way when the first block is
  // filled.
  for (size_t i = 0; i < to_play.size(); ++i) {
    std::copy_n(&tone[i * kBlock], kBlock, to_play[i].samples.begin());
    ASSERT_EQ(0u, waveOutPrepareHeader(out, &to_play[i], sizeof(WAVEHDR)));
    ASSERT_EQ(0u, waveOutWrite(out, &to_play[i], sizeof(WAVEHDR)));
  }
  // Blocks are still queued; waveOutReset below has to hand them back before closing works.
  EXPECT_EQ(WAVERR_STILLPLAYING, waveOutClose(out));
  ASSERT_EQ(0u, waveInStart(in));
  while (!(recorded[15].dwFlags & WHDR_DONE)) SleepMs(5);

  std::vector<int16_t> heard;
  // The first five blocks, 50 ms, are left out because the echo needs 20 ms to arrive.
  for (size_t i = 5; i < 15; ++i) {
    EXPECT_EQ(DWORD{kBlock * 2}, recorded[i].dwBytesRecorded);
    heard.insert(heard.end(), recorded[i].samples.begin(), recorded[i].samples.end());
  }
  EXPECT_NEAR(1000, Pitch(heard, 48000), 0.05);
  // Exact, since a period has 48 samples, its 12th is the very top of the sine, and the echo has a
  // gain of 1.
  EXPECT_EQ(10000, Peak(heard));
  MMTIME time = {};
  waveOutGetPosition(out, &time, sizeof(time));
  EXPECT_GE(time.u.sample, 15u * kBlock);

  EXPECT_EQ(0u, waveOutReset(out));
  EXPECT_EQ(0u, waveInReset(in));
  // The reset also returns the blocks that were never filled.
  for (const Header& header : recorded) EXPECT_FALSE(header.dwFlags & WHDR_INQUEUE);
  EXPECT_EQ(0u, waveOutClose(out));
  EXPECT_EQ(0u, waveInClose(in));
  EXPECT_EQ(MMSYSERR_INVALHANDLE, waveInClose(in));
  EXPECT_EQ(0, SimAudio_Reset());
}

TEST(WaveAudio, OpensAt48kHzOnly) {
  SimAudio_Add("usb", "USB", 0, 44100, 2);
  const struct {
    UINT device;
    int rate;
    MMRESULT result;
  } kCases[] = {{0, 48000, 0},
                {0, 44100, WAVERR_BADFORMAT},
                {1, 48000, WAVERR_BADFORMAT},  // the endpoint has another rate
                {2, 48000, MMSYSERR_BADDEVICEID}};
  for (const auto& wanted : kCases) {
    const WAVEFORMATEX format = Pcm16Format(wanted.rate, 2);
    // A query opens nothing, so no handle is needed and there is nothing to close.
    EXPECT_EQ(wanted.result, waveOutOpen(nullptr, wanted.device, &format, 0, 0, WAVE_FORMAT_QUERY));
  }
  SimAudio_Reset();
}

TEST(WaveAudio, MixersEndWithTheirEndpoints) {
  SimAudio_Add("usb", "USB", 0, 48000, 2);
  HMIXER mixer;
  ASSERT_EQ(0u, mixerOpen(&mixer, 2, 0, 0, MIXER_OBJECTF_MIXER));
  const auto object = reinterpret_cast<HMIXEROBJ>(mixer);
  UINT index;
  EXPECT_EQ(0u, mixerGetID(object, &index, MIXER_OBJECTF_HMIXER));
  // Unlike an open stream, an open mixer doesn't hinder the reset. Its handle outlives the
  // endpoint: it no longer has a device, but can still be closed.
  EXPECT_EQ(0, SimAudio_Reset());
  EXPECT_EQ(MMSYSERR_BADDEVICEID, mixerGetID(object, &index, MIXER_OBJECTF_HMIXER));
  EXPECT_EQ(0u, mixerClose(mixer));
}

}  // namespace
}  // namespace OrvanRTC
