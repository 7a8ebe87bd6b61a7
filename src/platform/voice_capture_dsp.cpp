/*
 * Hands out a microphone as 16 kHz mono 16-bit sound in blocks of 10 ms. A caller picks the
 * devices with SetValue and the format with SetOutputType, in either order; both must be in place
 * before AllocateStreamingResources builds a VoiceStream on the chosen microphone. From then on
 * Record takes the echo-free samples of the blocks it is given, brings them to one channel and the
 * output rate, and queues them. ProcessOutput empties that queue into the caller's buffer until
 * FreeStreamingResources ends the stream. The two functions at the end manage the memory behind a
 * media type.
 */
#include "platform/voice_capture_dsp.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "platform/com_object.h"
#include "platform/com_pointer.h"
#include "platform/sound_machine.h"

namespace OrvanRTC {

namespace {

constexpr int kOutputRate = 16000;
constexpr size_t kMostQueued = 1600;  // 100 ms

// One channel, any endpoint rate to 16 kHz: a windowed sinc for each of the few positions that an
// output sample can have between two input samples.
class RateConverter {
 public:
  explicit RateConverter(int input_rate) {
    // Dividing by the common factor gives the exact ratio in small integers. 44100 Hz shares 100
    // with 16000, so output samples lie 441/160 input samples apart, at one of 160 phases; 48000
    // Hz gives step 3 and a single phase.
    const int common = std::gcd(input_rate, kOutputRate);
    phases_ = kOutputRate / common;
    step_ = input_rate / common;
    // Going down in rate, the cutoff stays 5% below half the output rate, or higher tones would
    // fold back into the sound. A lower cutoff needs a longer filter: 48000 Hz gives 0.317, so
    // half_ is 38 and a phase has 76 taps.
    const double cutoff = std::min(1.0, 0.95 * kOutputRate / input_rate);
    half_ = static_cast<int>(std::ceil(12 / cutoff));
    for (int phase = 0; phase < phases_; ++phase) {
      const double part = static_cast<double>(phase) / phases_;
      double sum = 0;
      const size_t first = taps_.size();
      for (int i = 1 - half_; i <= half_; ++i) {
        const double x = i - part;
        const double sinc = x == 0 ? cutoff : std::sin(M_PI * cutoff * x) / (M_PI * x);
        taps_.push_back(static_cast<float>(sinc * (0.5 + 0.5 * std::cos(M_PI * x / (half_ + 1)))));
        sum += taps_.back();
      }
      // Each phase is scaled to a sum of 1; otherwise the gain would differ between phases and a
      // steady level would ripple.
      for (size_t i = first; i < taps_.size(); ++i) taps_[i] /= static_cast<float>(sum);
    }
    input_.assign(static_cast<size_t>(2 * half_), 0);
  }

  void Convert(const int16_t* samples, int count, SampleQueue& output) {
    input_.insert(input_.end(), samples, samples + count);
    const auto taps = static_cast<size_t>(2 * half_);
    size_t read = 0;
    // A window that reaches past the input waits for the next call, with phase_ kept, so block
    // borders leave no seam. At 48000 Hz a first block of 480 joins the 76 zeros and gives 161
    // samples; 73 inputs stay behind, and later blocks of 480 give 160.
    while (read + taps <= input_.size()) {
      const float* tap = &taps_[static_cast<size_t>(phase_) * taps];
      const float sum = std::inner_product(tap, tap + taps, &input_[read], 0.0f);
      const auto sample = static_cast<int16_t>(std::clamp(std::lrintf(sum), -32768L, 32767L));
      output.Append(&sample, 1);
      // The whole part of the step moves the window and the remainder picks the next phase: with
      // 441/160, phase 0 moves on by 2 to phase 121, then by 3 to phase 82.
      phase_ += step_;
      read += static_cast<size_t>(phase_ / phases_);
      phase_ %= phases_;
    }
    input_.erase(input_.begin(), input_.begin() + static_cast<ptrdiff_t>(read));
  }

 private:
  int phases_;
  int step_;
  int half_;
  int phase_ = 0;
  std::vector<float> taps_;
  std::vector<int16_t> input_;
};

class VoiceStream : public SoundStream {
 public:
  explicit VoiceStream(std::shared_ptr<Endpoint> microphone)
      : endpoint(std::move(microphone)), converter_(endpoint->rate) {
    std::lock_guard guard(SoundMachine::Get().lock);
    // Comes last, when the converter and the queue are ready for blocks.
    endpoint->AddStream(this, false);
    started = true;
  }

  ~VoiceStream() override { SoundMachine::Get().Close(*endpoint, this); }

  void Record(const SoundBlock& block) override {
    mono_.resize(static_cast<size_t>(block.frames));
    ConvertChannels(block.without_echo, block.channels, mono_.data(), 1, block.frames);
    converter_.Convert(mono_.data(), block.frames, queue);
    // Keeps the queue at 100 ms when nobody fetches: a block that brings it to 1760 samples makes
    // 160 go, counted as a gap.
    if (queue.size() > kMostQueued) {
      queue.Take(nullptr, kOutputRate / 100);
      ++endpoint->gaps;
    }
  }

  const std::shared_ptr<Endpoint> endpoint;
  SampleQueue queue;

 private:
  RateConverter converter_;
  std::vector<int16_t> mono_;
};

class VoiceCaptureDsp final : public ComObject<IMediaObject, IPropertyStore> {
 public:
  HRESULT GetValue(const PROPERTYKEY& key, PROPVARIANT* value) override {
    if (!value) return E_POINTER;
    *value = PROPVARIANT();
    if (key == MFPKEY_WMAAECMA_DEVICE_INDEXES) {
      value->vt = VT_I4;
      value->lVal = device_indexes_;
    }
    return S_OK;
  }

  // Only the mode that the engine uses: the object is its own source and cancels one channel.
  HRESULT SetValue(const PROPERTYKEY& key, const PROPVARIANT& value) override {
    if (key == MFPKEY_WMAAECMA_SYSTEM_MODE) return Accept(value.vt == VT_I4 && value.lVal == 0);
    if (key == MFPKEY_WMAAECMA_DMO_SOURCE_MODE) {
      return Accept(value.vt == VT_BOOL && value.boolVal == VARIANT_TRUE);
    }
    if (key == MFPKEY_WMAAECMA_FEATURE_MODE || key == MFPKEY_WMAAECMA_MIC_GAIN_BOUNDER) {
      return Accept(value.vt == VT_BOOL);
    }
    if (key == MFPKEY_WMAAECMA_FEATR_NS) return Accept(value.vt == VT_I4);
    if (key != MFPKEY_WMAAECMA_DEVICE_INDEXES || value.vt != VT_I4) return E_INVALIDARG;
    SoundMachine& machine = SoundMachine::Get();
    std::lock_guard guard(machine.lock);
    const auto microphones = machine.Active(true);
    // The speaker is in the high half and the microphone in the low one: 0x00010002 is speaker 1,
    // microphone 2. A negative value becomes a huge speaker index and fails the range check.
    const auto speaker = static_cast<size_t>(value.lVal >> 16);
    const auto microphone = static_cast<size_t>(value.lVal & 0xFFFF);
    if (speaker >= machine.Active(false).size() || microphone >= microphones.size()) {
      return E_INVALIDARG;
    }
    device_indexes_ = value.lVal;
    // Holds the endpoint itself, so a later change in the list of devices does not move the
    // choice. A running stream keeps its own endpoint until the next allocation.
    microphone_ = microphones[microphone];
    return S_OK;
  }

  HRESULT SetOutputType(DWORD stream, const DMO_MEDIA_TYPE* type, DWORD) override {
    if (stream != 0) return DMO_E_INVALIDSTREAMINDEX;
    if (!type || !type->pbFormat || type->cbFormat < sizeof(WAVEFORMATEX)) return E_INVALIDARG;
    WAVEFORMATEX format;
    std::memcpy(&format, type->pbFormat, sizeof(format));
    // A refused type also withdraws one that was accepted before.
    type_set_ = type->majortype == MEDIATYPE_Audio && type->subtype == MEDIASUBTYPE_PCM &&
                type->formattype == FORMAT_WaveFormatEx && format == Pcm16Format(kOutputRate, 1);
    return type_set_ ? S_OK : DMO_E_TYPE_NOT_ACCEPTED;
  }

  HRESULT AllocateStreamingResources() override {
    if (!type_set_) return DMO_E_TYPE_NOT_SET;
    if (!microphone_) return E_INVALIDARG;
    // The call object ends with this if, before VoiceStream's constructor takes the machine's
    // lock.
    if (const EndpointCall call(*microphone_); FAILED(call.result)) return call.result;
    stream_ = std::make_unique<VoiceStream>(microphone_);
    return S_OK;
  }

  HRESULT FreeStreamingResources() override {
    stream_.reset();
    return S_OK;
  }

  HRESULT ProcessOutput(DWORD, DWORD buffer_count, DMO_OUTPUT_DATA_BUFFER* buffers,
                        DWORD* status) override {
    if (!buffers || !status || buffer_count != 1 || !buffers->pBuffer) return E_INVALIDARG;
    *status = 0;
    if (!stream_) return DMO_E_TYPE_NOT_SET;
    BYTE* data = nullptr;
    DWORD length = 0;
    DWORD room = 0;
    HRESULT result = buffers->pBuffer->GetBufferAndLength(&data, &length);
    if (SUCCEEDED(result)) result = buffers->pBuffer->GetMaxLength(&room);
    if (FAILED(result)) return result;

    // Whole blocks, as they come every 10 ms.
    constexpr size_t kBlock = kOutputRate / 100;
    const EndpointCall call(*stream_->endpoint, stream_.get());
    if (FAILED(call.result)) return call.result;
    // With room for 2000 samples and 500 queued, 3 blocks go out and 20 samples wait. A buffer
    // under 320 bytes gets nothing.
    const size_t blocks = std::min(room / sizeof(int16_t), stream_->queue.size()) / kBlock;
    const size_t taken = stream_->queue.Take(reinterpret_cast<int16_t*>(data), blocks * kBlock);
    buffers->dwStatus = stream_->queue.size() >= kBlock ? DMO_OUTPUT_DATA_BUFFERF_INCOMPLETE : 0;
    result = buffers->pBuffer->SetLength(static_cast<DWORD>(taken * sizeof(int16_t)));
    // S_FALSE, with a length of 0, means that no whole block was taken.
    return FAILED(result) ? result : taken > 0 ? S_OK : S_FALSE;
  }

 private:
  static HRESULT Accept(bool accepted) { return accepted ? S_OK : E_INVALIDARG; }

  LONG device_indexes_ = 0;
  bool type_set_ = false;
  std::shared_ptr<Endpoint> microphone_;
  std::unique_ptr<VoiceStream> stream_;
};

const ClassEntry kVoiceCapture(CLSID_CWMAudioAEC, [](const GUID& interface_id, void** object) {
  const ComPointer<IMediaObject> dsp(new VoiceCaptureDsp);
  return dsp->QueryInterface(interface_id, object);
});

}  // namespace

HRESULT MoInitMediaType(DMO_MEDIA_TYPE* type, DWORD format_size) {
  if (!type) return E_POINTER;
  *type = {};
  if (format_size == 0) return S_OK;
  type->pbFormat = static_cast<BYTE*>(CoTaskMemAlloc(format_size));
  // The type is already cleared here, so a failed allocation leaves no size without a block.
  if (!type->pbFormat) return E_OUTOFMEMORY;
  std::memset(type->pbFormat, 0, format_size);
  type->cbFormat = format_size;
  return S_OK;
}

HRESULT MoFreeMediaType(DMO_MEDIA_TYPE* type) {
  if (!type) return E_POINTER;
  // Frees what the type holds, not the structure itself; clearing it afterwards keeps a second
  // call from freeing the block twice.
  CoTaskMemFree(type->pbFormat);
  if (type->pUnk) type->pUnk->Release();
  *type = {};
  return S_OK;
}

}  // namespace OrvanRTC
