/*
 * Plays a 1 kHz tone into the simulated microphone and checks that the voice capture object hands
 * it out at 16 kHz with the same pitch and loudness. The order matters: the devices are chosen and
 * the output type is set before the streaming resources are allocated, and only then is output
 * fetched. Output is polled through one small buffer that is emptied after each round.
 */
#include "platform/voice_capture_dsp.h"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/com_object.h"
#include "platform/com_pointer.h"
#include "platform/sim_audio.h"
#include "system_wrappers/sleep.h"
#include "tone.h"

namespace OrvanRTC {
namespace {

// Holds 160 samples, which are 10 ms at 16 kHz. Lengths are in bytes, so a full buffer has 320.
class Buffer final : public ComObject<IMediaBuffer> {
 public:
  HRESULT SetLength(DWORD new_length) override { return length = new_length, S_OK; }
  HRESULT GetMaxLength(DWORD* max_length) override { return *max_length = sizeof(data), S_OK; }
  HRESULT GetBufferAndLength(BYTE** buffer, DWORD* current) override {
    *buffer = reinterpret_cast<BYTE*>(data);
    *current = length;
    return S_OK;
  }
  int16_t data[160];
  DWORD length = 0;
};

TEST(VoiceCaptureDsp, HandsOutTheMicrophoneAt16kHz) {
  ASSERT_EQ(0, SimAudio_Reset());
  ComPointer<IMediaObject> dsp;
  ComPointer<IPropertyStore> properties;
  ASSERT_EQ(S_OK, CoCreateInstance(CLSID_CWMAudioAEC, nullptr, CLSCTX_INPROC_SERVER,
                                   IMediaObject::kId, dsp.ReceiveVoid()));
  ASSERT_EQ(S_OK, dsp->QueryInterface(IPropertyStore::kId, properties.ReceiveVoid()));
  PROPVARIANT devices;
  devices.vt = VT_I4;
  devices.lVal = 1;  // there is no second microphone
  EXPECT_NE(S_OK, properties->SetValue(MFPKEY_WMAAECMA_DEVICE_INDEXES, devices));
  devices.lVal = 0;
  ASSERT_EQ(S_OK, properties->SetValue(MFPKEY_WMAAECMA_DEVICE_INDEXES, devices));

  DMO_MEDIA_TYPE type;
  ASSERT_EQ(S_OK, MoInitMediaType(&type, sizeof(WAVEFORMATEX)));
  type.majortype = MEDIATYPE_Audio;
  type.subtype = MEDIASUBTYPE_PCM;
  type.formattype = FORMAT_WaveFormatEx;
  const WAVEFORMATEX format = Pcm16Format(16000, 1);
  std::memcpy(type.pbFormat, &format, sizeof(format));
  ASSERT_EQ(S_OK, dsp->SetOutputType(0, &type, 0));
  MoFreeMediaType(&type);

  const std::vector<int16_t> tone = Tone(1000, 48000, 48000);
  // One second at the microphone's 48 kHz, more than the 300 ms that the loop collects.
  SimAudio_WriteMic(nullptr, tone.data(), 48000);
  ASSERT_EQ(S_OK, dsp->AllocateStreamingResources());
  std::vector<int16_t> heard;
  const ComPointer<Buffer> buffer(new Buffer);
  while (heard.size() < 16 * 300) {
    DMO_OUTPUT_DATA_BUFFER output = {buffer.get(), 0, 0, 0};
    DWORD status = 0;
    SleepMs(5);
    // INCOMPLETE says that more is ready, so this fetches until nothing is left before it sleeps
    // again.
    do {
      ASSERT_GE(dsp->ProcessOutput(0, 1, &output, &status), S_OK);
      ASSERT_TRUE(buffer->length == 0 || buffer->length == 320);
      heard.insert(heard.end(), buffer->data, buffer->data + buffer->length / 2);
      // Emptied for the next round, as the object finds the current length in the buffer.
      buffer->SetLength(0);
    } while (output.dwStatus & DMO_OUTPUT_DATA_BUFFERF_INCOMPLETE);
  }
  // Drops the first 100 ms, so that the start of the stream doesn't count in pitch and peak.
  heard.erase(heard.begin(), heard.begin() + 1600);
  EXPECT_NEAR(1000, Pitch(heard, 16000), 0.1);
  EXPECT_NEAR(10000, Peak(heard), 100);
  EXPECT_EQ(-1, SimAudio_Reset()) << "the stream is open";
  dsp->FreeStreamingResources();
  EXPECT_EQ(0, SimAudio_Reset());
}

}  // namespace
}  // namespace OrvanRTC
