// The filter of one camera, with the thread that delivers its samples.
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <thread>

#include "platform/cameras/camera_machine.h"
#include "platform/cameras/output_pin.h"
#include "platform/cameras/samples.h"

namespace OrvanRTC {

namespace {

using std::chrono::steady_clock;

// Used when a format states a rate of 0, and reported by the DV decoder's output.
constexpr int kDefaultRate = 30;
constexpr auto kStoodStill = std::chrono::seconds(1);  // so late: nothing ran at all

bool IsDv(const GUID& subtype) {
  return subtype == MEDIASUBTYPE_dvsl || subtype == MEDIASUBTYPE_dvsd ||
         subtype == MEDIASUBTYPE_dvhd;
}

// The camera's output pin. The application sets the format through IAMStreamConfig while the
// delivery thread reads it for each sample, so format_ is touched only under lock_ and handed out
// as a copy.
class CameraPin final : public OutputPin, public IAMStreamConfig, public IKsPropertySet {
 public:
  CameraPin(CBaseFilter* filter, std::shared_ptr<Camera> camera)
      : OutputPin(filter), camera_(std::move(camera)) {
    // The first format is the default, at its own rate because 0 leaves fps alone. Without formats
    // has_format_ stays false and CurrentType gives null.
    if (!camera_->formats.empty()) Choose(camera_->formats[0], 0);
  }

  HRESULT QueryInterface(const GUID& interface_id, void** object) override {
    if (OutputPin::QueryInterface(interface_id, object) == S_OK) return S_OK;
    if (interface_id == IAMStreamConfig::kId) {
      *object = static_cast<IAMStreamConfig*>(this);
    } else if (interface_id == IKsPropertySet::kId) {
      *object = static_cast<IKsPropertySet*>(this);
    } else {
      return E_NOINTERFACE;
    }
    AddRef();
    return S_OK;
  }
  // The added interfaces declare AddRef and Release too; these overrides send calls through them
  // to the count of OutputPin.
  ULONG AddRef() override { return OutputPin::AddRef(); }
  ULONG Release() override { return OutputPin::Release(); }

  HRESULT SetFormat(AM_MEDIA_TYPE* type) override;
  HRESULT GetNumberOfCapabilities(int* count, int* size) override;
  HRESULT GetStreamCaps(int index, AM_MEDIA_TYPE** type, BYTE* capabilities) override;
  HRESULT Get(const GUID& set, DWORD property, void*, DWORD, void* data, DWORD size,
              DWORD* returned) override;

  const Camera* Source() override { return camera_.get(); }
  AM_MEDIA_TYPE* CurrentType() override {
    if (!CameraMachine::Get().IsPlugged(*camera_)) return nullptr;
    std::lock_guard guard(lock_);
    return has_format_ ? NewMediaType(format_) : nullptr;
  }
  CameraFormat Format() {
    std::lock_guard guard(lock_);
    return format_;
  }

 private:
  // The fault is asked for first, so a prepared failure is used up and E_FAIL wins even when the
  // camera is unplugged.
  HRESULT BeginCall(const char* name) {
    CameraMachine& machine = CameraMachine::Get();
    if (machine.faults.Fails(name)) return E_FAIL;
    return machine.IsPlugged(*camera_) ? S_OK : E_DEVICE_GONE;
  }
  void Choose(const CameraFormat& format, int fps) {
    std::lock_guard guard(lock_);
    has_format_ = true;
    format_ = format;
    if (fps > 0) format_.fps = fps;
  }

  const std::shared_ptr<Camera> camera_;
  std::mutex lock_;
  bool has_format_ = false;
  CameraFormat format_ = {};  // with the rate that was set
};

// Matches subtype, width and height against the camera's formats, then picks by rate. What is
// stored is the camera's own entry; of the caller's type only the rate can survive.
HRESULT CameraPin::SetFormat(AM_MEDIA_TYPE* type) {
  const HRESULT result = BeginCall("IAMStreamConfig::SetFormat");
  if (result != S_OK) return result;
  // Only a running filter refuses. A paused one takes the new format, and the next sample uses it
  // because DeliverSample asks the pin each time.
  if (filter_->State() == State_Running) return VFW_E_WRONG_STATE;
  const BITMAPINFOHEADER* const header = type ? PictureHeader(*type) : nullptr;
  if (!header) return E_INVALIDARG;
  // AvgTimePerFrame lies at the same offset in both Windows header blocks, so this cast also
  // serves VIDEOINFOHEADER2.
  const REFERENCE_TIME frame_time =
      reinterpret_cast<const VIDEOINFOHEADER*>(type->pbFormat)->AvgTimePerFrame;
  // Frame times count 100 ns: 333333 gives 30, and 333667 gives 29 because the division cuts off.
  // A missing time, or one above a second, gives 0.
  const int rate = frame_time > 0 ? static_cast<int>(10000000 / frame_time) : 0;
  // Of formats that differ only in their rate the one that comes closest from above.
  const CameraFormat* best = nullptr;
  for (const CameraFormat& format : camera_->formats) {
    if (format.subtype != type->subtype || format.width != header->biWidth ||
        format.height != std::abs(header->biHeight)) {
      continue;
    }
    // For rate 20 among 15, 30 and 60 fps: 15 is taken first, 30 replaces it as 15 is too slow,
    // and 60 loses to 30. For rate 50 among 15 and 30 the fastest stays. Rate 0 ends at the
    // slowest.
    if (!best || (best->fps < rate && format.fps > best->fps) ||
        (format.fps >= rate && format.fps < best->fps)) {
      best = &format;
    }
  }
  if (!best) return E_INVALIDARG;
  // With a rate list, asking 20 of a 30 fps format stores 20, and asking 50 stores 30. Otherwise,
  // or when no rate was asked, the format keeps its own fps.
  Choose(*best, best->rate_list ? std::min(rate, best->fps) : 0);
  return S_OK;
}

HRESULT CameraPin::GetNumberOfCapabilities(int* count, int* size) {
  const HRESULT result = BeginCall("IAMStreamConfig::GetNumberOfCapabilities");
  if (result != S_OK) return result;
  *count = static_cast<int>(camera_->formats.size());
  *size = sizeof(VIDEO_STREAM_CONFIG_CAPS);
  return S_OK;
}

// The caller owns the type it gets, which NewMediaType allocates as two blocks; capabilities may
// be null.
HRESULT CameraPin::GetStreamCaps(int index, AM_MEDIA_TYPE** type, BYTE* capabilities) {
  const HRESULT result = BeginCall("IAMStreamConfig::GetStreamCaps");
  if (result != S_OK) return result;
  if (index < 0 || index >= static_cast<int>(camera_->formats.size())) return E_INVALIDARG;
  const CameraFormat& format = camera_->formats[static_cast<size_t>(index)];
  *type = NewMediaType(format);
  if (capabilities) {
    // 30 fps gives 333333. With a rate list the longest frame time is a full second, without one
    // it equals the shortest. An fps of 0 counts as 1, which avoids dividing by zero.
    const int64_t shortest = 10000000 / std::max(format.fps, 1);
    *reinterpret_cast<VIDEO_STREAM_CONFIG_CAPS*>(capabilities) = {
        (*type)->formattype, shortest, format.rate_list ? 10000000 : shortest};
  }
  return S_OK;
}

HRESULT CameraPin::Get(const GUID& set, DWORD property, void*, DWORD, void* data, DWORD size,
                       DWORD* returned) {
  const HRESULT result = BeginCall("IKsPropertySet::Get");
  if (result != S_OK) return result;
  if (set != AMPROPSETID_Pin || property != AMPROPERTY_PIN_CATEGORY || size < sizeof(GUID)) {
    return E_INVALIDARG;
  }
  *static_cast<GUID*>(data) = PIN_CATEGORY_CAPTURE;
  if (returned) *returned = sizeof(GUID);
  return S_OK;
}

// Source filter of a camera. Pause claims the camera for its graph, Stop and the destructor give
// it back. The first Run starts the delivery thread, which later stops only idle until the
// destructor ends it. delivery_lock_ guards the thread's flags, machine.lock what filters share
// about the camera.
class CameraFilter final : public CBaseFilter, public IAMVideoControl, public IAMExtDevice {
 public:
  explicit CameraFilter(std::shared_ptr<Camera> camera)
      : camera_(std::move(camera)), pin_(this, camera_), sample_(new MediaSample) {
    // Counted until the destructor, since SimCamera_Reset refuses while a filter is open.
    CameraMachine& machine = CameraMachine::Get();
    std::lock_guard guard(machine.lock);
    ++machine.open_filters;
  }

  HRESULT QueryInterface(const GUID& interface_id, void** object) override;
  ULONG AddRef() override { return CBaseFilter::AddRef(); }
  ULONG Release() override { return CBaseFilter::Release(); }
  HRESULT GetClassID(GUID* class_id) override {
    *class_id = CLSID_VideoInputDeviceCategory;
    return S_OK;
  }
  HRESULT Stop() override;
  HRESULT Pause() override;
  HRESULT Run(REFERENCE_TIME start) override;
  HRESULT GetState(DWORD timeout_ms, FILTER_STATE* state) override;
  HRESULT GetFrameRateList(IPin* pin, LONG format, SIZE size, LONG* count,
                           int64_t** rates) override;
  int GetPinCount() override { return 1; }
  IPin* GetPin(int index) override { return index == 0 ? &pin_ : nullptr; }

 private:
  ~CameraFilter() override;
  void Halt();
  void DeliverSamples();
  void DeliverSample(int64_t number);

  // Has to stay ahead of pin_, whose constructor is passed this member and not the moved-from
  // argument.
  const std::shared_ptr<Camera> camera_;
  CameraPin pin_;

  std::mutex delivery_lock_;  // guards the next ones
  std::condition_variable delivery_changed_;
  bool running_ = false;
  bool ended_ = false;
  // True while DeliverSample runs without delivery_lock_; Halt waits for it to fall.
  bool delivering_ = false;
  std::thread thread_;  // from the first run on

  // Of the delivery thread.
  const ComPointer<MediaSample> sample_;
  // Weak, so that a replaced picture can be freed while its identity can still be compared.
  std::weak_ptr<const I420Picture> last_shown_;
  CameraFormat last_format_ = {};
  I420Picture background_;
};

// Halt lets a sample under way finish, ended_ leads the thread out of both loops, and the join has
// to come before the members it uses are destroyed. machine.lock is taken only then, because
// DeliverSample needs it as well.
CameraFilter::~CameraFilter() {
  Halt();
  {
    std::lock_guard guard(delivery_lock_);
    ended_ = true;
  }
  delivery_changed_.notify_all();
  if (thread_.joinable()) thread_.join();
  CameraMachine& machine = CameraMachine::Get();
  std::lock_guard guard(machine.lock);
  --machine.open_filters;
  if (camera_->owner == graph_) camera_->owner = nullptr;
}

HRESULT CameraFilter::QueryInterface(const GUID& interface_id, void** object) {
  if (CBaseFilter::QueryInterface(interface_id, object) == S_OK) return S_OK;
  const auto any = [this](auto condition) {
    return std::any_of(camera_->formats.begin(), camera_->formats.end(), condition);
  };
  // Each extra interface depends on the formats: one with a rate list is enough for
  // IAMVideoControl, one DV format for IAMExtDevice.
  if (interface_id == IAMVideoControl::kId &&
      any([](const CameraFormat& format) { return format.rate_list; })) {
    *object = static_cast<IAMVideoControl*>(this);
  } else if (interface_id == IAMExtDevice::kId &&
             any([](const CameraFormat& format) { return IsDv(format.subtype); })) {
    *object = static_cast<IAMExtDevice*>(this);
  } else {
    return E_NOINTERFACE;
  }
  AddRef();
  return S_OK;
}

// The format argument is an index into the camera's formats. At 30 fps the list is 666666 and
// 333333, half the rate and the full rate; the caller frees it with CoTaskMemFree.
HRESULT CameraFilter::GetFrameRateList(IPin*, LONG format, SIZE, LONG* count, int64_t** rates) {
  CameraMachine& machine = CameraMachine::Get();
  if (machine.faults.Fails("IAMVideoControl::GetFrameRateList")) return E_FAIL;
  if (!machine.IsPlugged(*camera_)) return E_DEVICE_GONE;
  if (format < 0 || format >= static_cast<LONG>(camera_->formats.size())) return E_INVALIDARG;
  const CameraFormat& asked = camera_->formats[static_cast<size_t>(format)];
  if (!asked.rate_list || asked.fps < 1) return E_NOTIMPL;
  *count = 2;
  *rates = static_cast<int64_t*>(CoTaskMemAlloc(2 * sizeof(int64_t)));
  (*rates)[0] = 2 * (10000000 / asked.fps);
  (*rates)[1] = 10000000 / asked.fps;
  return S_OK;
}

// Returns when no sample is under way, unless this is called by who receives it.
void CameraFilter::Halt() {
  std::unique_lock guard(delivery_lock_);
  running_ = false;
  delivery_changed_.notify_all();
  // The delivery thread itself clears delivering_, so waiting for that here would never end.
  // Before the first run thread_ has an empty id that matches no caller.
  if (thread_.get_id() == std::this_thread::get_id()) return;
  delivery_changed_.wait(guard, [this] { return !delivering_; });
}

HRESULT CameraFilter::Stop() {
  // Comes before machine.lock is taken: DeliverSample locks it too, so waiting with it held could
  // last forever.
  Halt();
  {
    CameraMachine& machine = CameraMachine::Get();
    std::lock_guard guard(machine.lock);
    if (camera_->owner == graph_) camera_->owner = nullptr;
  }
  return CBaseFilter::Stop();
}

HRESULT CameraFilter::Pause() {
  {
    CameraMachine& machine = CameraMachine::Get();
    std::lock_guard guard(machine.lock);
    if (!camera_->plugged) return E_DEVICE_GONE;
    // A free camera, or one this graph already has, goes through. The claim is made before Halt,
    // but its lock is released first for the same reason as in Stop.
    if (camera_->owner && camera_->owner != graph_) return E_DEVICE_BUSY;
    camera_->owner = graph_;
  }
  Halt();
  return CBaseFilter::Pause();
}

// The base class goes first, so a failed start delivers nothing. A new thread can't read running_
// before the guard here is released, and Run after Pause wakes the same thread again.
HRESULT CameraFilter::Run(REFERENCE_TIME start) {
  if (!CameraMachine::Get().IsPlugged(*camera_)) return E_DEVICE_GONE;
  const HRESULT result = CBaseFilter::Run(start);
  if (FAILED(result)) return result;
  std::lock_guard guard(delivery_lock_);
  running_ = true;
  if (!thread_.joinable()) thread_ = std::thread(&CameraFilter::DeliverSamples, this);
  delivery_changed_.notify_all();
  return S_OK;
}

HRESULT CameraFilter::GetState(DWORD, FILTER_STATE* state) {
  *state = state_;
  if (!CameraMachine::Get().IsPlugged(*camera_)) return E_DEVICE_GONE;
  return *state == State_Paused ? VFW_S_STATE_INTERMEDIATE : S_OK;  // shows nothing while it waits
}

// The outer loop sleeps until a run or the end, the inner one sends a sample per period. Deadlines
// are added up rather than measured from the last delivery, so time spent delivering doesn't lower
// the rate. The number goes on across pauses.
void CameraFilter::DeliverSamples() {
  pthread_setname_np(pthread_self(), "sim_camera");
  std::unique_lock guard(delivery_lock_);
  int64_t number = 0;
  while (!ended_) {
    delivery_changed_.wait(guard, [this] { return running_ || ended_; });
    auto deadline = steady_clock::now();
    while (running_ && !ended_) {
      // Asked anew for each sample, so a changed rate counts from the next period; 30 fps gives
      // 33333333 ns.
      const int rate = pin_.Format().fps > 0 ? pin_.Format().fps : kDefaultRate;
      const auto period = std::chrono::nanoseconds(1000000000 / rate);
      deadline += period;
      if (delivery_changed_.wait_until(guard, deadline, [this] { return !running_ || ended_; })) {
        break;
      }
      // Set before unlocking, so Halt can't miss the sample. The lock must be off during delivery,
      // because a receiver may call Stop from this thread and Halt locks it.
      delivering_ = true;
      guard.unlock();
      DeliverSample(number++);
      guard.lock();
      delivering_ = false;
      delivery_changed_.notify_all();
      const auto now = steady_clock::now();
      // After such a gap the schedule starts again from now, and the missed periods are not
      // counted.
      if (now - deadline > kStoodStill) {
        deadline = now;
        continue;
      }
      // At 30 fps, 80 ms past the deadline, it moves on by two periods to 66.7 ms and skips two
      // numbers; the next sample is due at 100 ms.
      for (; deadline + period <= now; deadline += period) ++number;  // these found it at work
    }
  }
}

void CameraFilter::DeliverSample(int64_t number) {
  std::shared_ptr<const I420Picture> shown;
  int missing_bytes;
  {
    CameraMachine& machine = CameraMachine::Get();
    std::lock_guard guard(machine.lock);
    // The sample is dropped but the thread keeps its pace, so a still camera resumes as soon as
    // the flag is cleared.
    if (!camera_->plugged || camera_->still) return;
    // The shared pointer keeps the picture alive after unlocking, even if SimCamera_Show replaces
    // it meanwhile.
    shown = camera_->shown;
    missing_bytes = camera_->missing_bytes;
  }
  const CameraFormat format = pin_.Format();
  // Two pointers share an owner when neither sorts before the other, which also works once the old
  // picture has expired. The rate is left out, as it doesn't change the bytes.
  const bool same = format.subtype == last_format_.subtype && format.width == last_format_.width &&
                    format.height == last_format_.height && !shown.owner_before(last_shown_) &&
                    !last_shown_.owner_before(shown);
  if (!same) {
    background_ = shown ? I420Picture() : ColourBars(format.width, format.height);
    last_format_ = format;
    last_shown_ = shown;
  }
  if (!shown) {
    // The square is drawn on a copy, so the bars can be used again for the next number.
    I420Picture picture = background_;
    DrawSquare(&picture, number);
    EncodeSample(picture, format.subtype, &sample_->bytes);
  } else if (!same && shown->width == format.width && shown->height == format.height) {
    // An unchanged picture is not encoded again, since sample_->bytes still holds it.
    EncodeSample(*shown, format.subtype, &sample_->bytes);
  } else if (!same) {
    EncodeSample(ScalePicture(*shown, format.width, format.height), format.subtype,
                 &sample_->bytes);
  }
  // Of 614400 bytes with 400 missing, 614000 are reported; the result stops at 0. The bytes stay
  // whole, so clearing the fault works without encoding anew.
  sample_->length = std::max(0, static_cast<LONG>(sample_->bytes.size()) - missing_bytes);
  pin_.Deliver(sample_.get());
}

// Opens DV samples; what it gives is YUY2.
class DvDecoder;

// Takes the bytes of a DV sample as an I420 picture and hands it to DvDecoder::Deliver, which
// encodes it as YUY2 for the output pin.
class DvInputPin final : public CBaseInputPin {
 public:
  explicit DvInputPin(DvDecoder* decoder);
  HRESULT CheckMediaType(const AM_MEDIA_TYPE* type) override;
  HRESULT GetMediaType(int, AM_MEDIA_TYPE*) override { return VFW_S_NO_MORE_ITEMS; }
  HRESULT Receive(IMediaSample* sample) override;

  std::atomic<int> width{0};
  std::atomic<int> height{0};

 private:
  DvDecoder* const decoder_;
  I420Picture picture_;
};

class DvOutputPin final : public OutputPin {
 public:
  DvOutputPin(CBaseFilter* filter, DvInputPin* input) : OutputPin(filter), input_(input) {}
  // Asks the pin connected upstream, which leads back to the CameraPin. The pointer is borrowed;
  // that pin's camera_ keeps the camera alive.
  const Camera* Source() override {
    ComPointer<IPin> pin;
    if (input_->ConnectedTo(pin.Receive()) != S_OK) return nullptr;
    auto* const output = dynamic_cast<OutputPin*>(pin.get());
    return output ? output->Source() : nullptr;
  }
  // Whether others have the camera shows itself here already.
  HRESULT Connect(CBaseInputPin* input) override {
    if (const Camera* const camera = Source()) {
      std::lock_guard guard(CameraMachine::Get().lock);
      if (camera->owner && camera->owner != filter_->Graph()) return E_DEVICE_BUSY;
    }
    return OutputPin::Connect(input);
  }
  AM_MEDIA_TYPE* CurrentType() override {
    if (!input_->IsConnected()) return nullptr;
    return NewMediaType({MEDIASUBTYPE_YUY2, input_->width, input_->height, kDefaultRate, false,
                         FormatBlock::kShort});
  }

 private:
  DvInputPin* const input_;
};

class DvDecoder final : public CBaseFilter {
 public:
  DvDecoder() : input_(this), output_(this, &input_), sample_(new MediaSample) {}
  HRESULT GetClassID(GUID* class_id) override {
    *class_id = CLSID_DVVideoCodec;
    return S_OK;
  }
  int GetPinCount() override { return 2; }
  IPin* GetPin(int index) override {
    if (index == 0) return &input_;
    return index == 1 ? static_cast<IPin*>(&output_) : nullptr;
  }
  HRESULT Deliver(const I420Picture& picture) {
    EncodeSample(picture, MEDIASUBTYPE_YUY2, &sample_->bytes);
    sample_->length = static_cast<LONG>(sample_->bytes.size());
    return output_.Deliver(sample_.get());
  }

 private:
  DvInputPin input_;
  DvOutputPin output_;
  // One sample serves all pictures, so a receiver that keeps it sees its bytes change.
  const ComPointer<MediaSample> sample_;
};

DvInputPin::DvInputPin(DvDecoder* decoder) : CBaseInputPin(decoder), decoder_(decoder) {}

HRESULT DvInputPin::CheckMediaType(const AM_MEDIA_TYPE* type) {
  const BITMAPINFOHEADER* const header = PictureHeader(*type);
  if (!IsDv(type->subtype) || !header) return E_INVALIDARG;
  // The size of the accepted type is kept here, as Receive and the output's CurrentType depend on
  // it.
  width = header->biWidth;
  height = header->biHeight;
  return S_OK;
}

HRESULT DvInputPin::Receive(IMediaSample* sample) {
  const HRESULT result = CBaseInputPin::Receive(sample);
  if (result != S_OK) return result;
  BYTE* bytes;
  if (FAILED(sample->GetPointer(&bytes))) return S_FALSE;
  if (picture_.width != width || picture_.height != height) picture_ = I420Picture(width, height);
  const auto length = static_cast<size_t>(sample->GetActualDataLength());
  // A sample cut short, as missing_bytes can make it, is dropped before the copy could read past
  // its stated length.
  if (length < picture_.data.size()) return S_FALSE;
  std::copy_n(bytes, picture_.data.size(), picture_.data.begin());
  return decoder_->Deliver(picture_);
}

// The temporary ComPointer drops its reference at the end, so the decoder lives on only through
// the one QueryInterface gives.
const ClassEntry dv_decoder(CLSID_DVVideoCodec, [](const GUID& interface_id, void** object) {
  if (CameraMachine::Get().faults.Fails("CoCreateInstance")) return E_FAIL;
  return ComPointer<IBaseFilter>(new DvDecoder)->QueryInterface(interface_id, object);
});

}  // namespace

// Opening doesn't claim the camera, so several filters may share one; a conflict shows only in
// Pause.
ComPointer<IBaseFilter> OpenCamera(std::shared_ptr<Camera> camera) {
  return ComPointer<IBaseFilter>(new CameraFilter(std::move(camera)));
}

}  // namespace OrvanRTC
