#include "modules/audio_device/win/voice_dsp_stream.h"

#include <cstring>
#include <utility>

#include "modules/audio_device/win/sound_thread.h"

namespace OrvanRTC {
namespace {

constexpr uint32_t kPollMs = 5;

PROPVARIANT Number(LONG value) {
  PROPVARIANT variant;
  variant.vt = VT_I4;
  variant.lVal = value;
  return variant;
}

PROPVARIANT Switch(bool on) {
  PROPVARIANT variant;
  variant.vt = VT_BOOL;
  variant.boolVal = on ? VARIANT_TRUE : VARIANT_FALSE;
  return variant;
}

bool SetOutputFormat(Tracer trace, IMediaObject& dsp) {
  DMO_MEDIA_TYPE type;
  if (!ComSucceeded(trace, MoInitMediaType(&type, sizeof(WAVEFORMATEX)))) return false;
  type.majortype = MEDIATYPE_Audio;
  type.subtype = MEDIASUBTYPE_PCM;
  type.formattype = FORMAT_WaveFormatEx;
  const WAVEFORMATEX format = Pcm16Format(static_cast<int>(VoiceDspStream::kFormat.rate),
                                          static_cast<int>(VoiceDspStream::kFormat.channels));
  std::memcpy(type.pbFormat, &format, sizeof(format));
  const bool accepted = ComSucceeded(trace, dsp.SetOutputType(0, &type, 0));
  return ComSucceeded(trace, MoFreeMediaType(&type)) && accepted;
}

}  // namespace

HRESULT MediaBufferImpl::SetLength(DWORD length) {
  if (length > max_length_) return E_INVALIDARG;
  length_ = length;
  return S_OK;
}

HRESULT MediaBufferImpl::GetMaxLength(DWORD* max_length) {
  if (!max_length) return E_POINTER;
  *max_length = max_length_;
  return S_OK;
}

HRESULT MediaBufferImpl::GetBufferAndLength(BYTE** buffer, DWORD* length) {
  if (!buffer || !length) return E_POINTER;
  *buffer = data_.get();
  *length = length_;
  return S_OK;
}

bool SetVoiceDspProperties(Tracer trace, IMediaObject& dsp, int32_t playout_index,
                           int32_t recording_index) {
  ComPointer<IPropertyStore> properties;
  if (!ComSucceeded(trace, dsp.QueryInterface(IPropertyStore::kId, properties.ReceiveVoid()))) {
    return false;
  }
  const auto set = [&](const PROPERTYKEY& key, const PROPVARIANT& value) {
    return ComSucceeded(trace, properties->SetValue(key, value));
  };
  const auto devices = static_cast<uint32_t>(playout_index) << 16 |
                       (static_cast<uint32_t>(recording_index) & 0xFFFF);
  // One channel, polled for output; gain and noise are left to the engine's own processing.
  return set(MFPKEY_WMAAECMA_SYSTEM_MODE, Number(0)) &&
         set(MFPKEY_WMAAECMA_DMO_SOURCE_MODE, Switch(true)) &&
         set(MFPKEY_WMAAECMA_FEATURE_MODE, Switch(true)) &&
         set(MFPKEY_WMAAECMA_MIC_GAIN_BOUNDER, Switch(false)) &&
         set(MFPKEY_WMAAECMA_FEATR_NS, Number(0)) &&
         set(MFPKEY_WMAAECMA_DEVICE_INDEXES, Number(static_cast<LONG>(devices)));
}

VoiceDspStream::VoiceDspStream(Tracer trace, const ComPointer<IMediaObject>& dsp,
                               std::shared_ptr<AudioDeviceBuffer> buffer,
                               std::shared_ptr<SoundStatus> status)
    : CoreAudioStream(trace),
      dsp_(dsp),
      buffer_(std::move(buffer)),
      status_(std::move(status)),
      media_buffer_(new MediaBufferImpl(kFormat.BlockFrames() * kFormat.FrameBytes())) {}

std::shared_ptr<VoiceDspStream> VoiceDspStream::Open(Tracer trace,
                                                     const ComPointer<IMediaObject>& dsp,
                                                     std::shared_ptr<AudioDeviceBuffer> buffer,
                                                     std::shared_ptr<SoundStatus> status) {
  if (!SetOutputFormat(trace, *dsp.get()) ||
      !ComSucceeded(trace, dsp->AllocateStreamingResources())) {
    return nullptr;
  }
  return std::shared_ptr<VoiceDspStream>(
      new VoiceDspStream(trace, dsp, std::move(buffer), std::move(status)));
}

void VoiceDspStream::Run() {
  const ComApartment apartment;
  if (!apartment.joined()) {
    trace_.Error("failed to initialize COM in polling DMO thread");
    return;
  }
  const ProAudioTask task(trace_, "capture", "rec");
  ReportStarted();
  Loop();
  if (stopping()) return;
  status_->recording_error = true;
  trace_.Error("kRecordingError message posted: capturing thread has ended prematurely");
}

// Ends after a stop and after a failure.
void VoiceDspStream::Loop() {
  do {
    const EventResult result = wake_up_->Wait(kPollMs);
    if (stopping()) return;
    if (result != kEventTimeout) {
      trace_.Warning("Unknown wait termination on capture side");
      return;
    }
  } while (Drain());
}

bool VoiceDspStream::Drain() {
  DMO_OUTPUT_DATA_BUFFER output = {media_buffer_.get(), 0, 0, 0};
  do {
    DWORD status = 0;
    BYTE* data = nullptr;
    DWORD length = 0;
    if (!ComSucceeded(trace_, dsp_->ProcessOutput(0, 1, &output, &status)) ||
        !ComSucceeded(trace_, media_buffer_->GetBufferAndLength(&data, &length))) {
      return false;
    }
    if (length > 0 && buffer_) {
      buffer_->SetRecordedBuffer(data, length / kFormat.FrameBytes());
      buffer_->SetVQEData(0, 0, 0);
      buffer_->DeliverRecordedData();
      if (StoppedMeanwhile("input")) return false;
    }
    if (!ComSucceeded(trace_, media_buffer_->SetLength(0))) return false;
  } while (output.dwStatus & DMO_OUTPUT_DATA_BUFFERF_INCOMPLETE);
  return true;
}

}  // namespace OrvanRTC
