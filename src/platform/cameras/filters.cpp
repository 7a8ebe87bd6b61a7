// What all filters and pins have in common.
#include <utility>

#include "platform/cameras/camera_machine.h"
#include "platform/cameras/output_pin.h"
#include "platform/direct_show.h"

namespace OrvanRTC {

namespace {

class PinList final : public ComObject<IEnumPins> {
 public:
  explicit PinList(CBaseFilter* filter) : filter_(filter) {}

  HRESULT Next(ULONG count, IPin** pins, ULONG* fetched) override {
    ULONG found = 0;
    while (found < count) {
      IPin* const pin = filter_->GetPin(position_);
      if (!pin) break;
      ++position_;
      pin->AddRef();
      pins[found++] = pin;
    }
    if (fetched) *fetched = found;
    return found == count ? S_OK : S_FALSE;
  }

 private:
  const ComPointer<CBaseFilter> filter_;
  int position_ = 0;
};

HRESULT HandOut(IPin* pin, IPin** out) {
  if (!out) return E_POINTER;
  *out = pin;
  if (!pin) return VFW_E_NOT_CONNECTED;
  pin->AddRef();
  return S_OK;
}

}  // namespace

HRESULT CBaseFilter::Stop() {
  std::lock_guard guard(filter_lock_);
  state_ = State_Stopped;
  return S_OK;
}

HRESULT CBaseFilter::Pause() {
  std::lock_guard guard(filter_lock_);
  state_ = State_Paused;
  return S_OK;
}

HRESULT CBaseFilter::Run(REFERENCE_TIME) {
  std::lock_guard guard(filter_lock_);
  if (state_ == State_Stopped) {
    const HRESULT result = Pause();
    if (FAILED(result)) return result;
  }
  state_ = State_Running;
  return S_OK;
}

HRESULT CBaseFilter::GetState(DWORD, FILTER_STATE* state) {
  *state = state_;
  return S_OK;
}

HRESULT CBaseFilter::EnumPins(IEnumPins** pins) {
  if (!pins) return E_POINTER;
  *pins = nullptr;
  if (CameraMachine::Get().faults.Fails("IBaseFilter::EnumPins")) return E_FAIL;
  *pins = new PinList(this);
  (*pins)->AddRef();
  return S_OK;
}

HRESULT CBaseFilter::JoinFilterGraph(IGraphBuilder* graph, const WCHAR*) {
  std::lock_guard guard(filter_lock_);
  graph_ = graph;
  return S_OK;
}

CBaseInputPin::~CBaseInputPin() = default;

HRESULT CBaseInputPin::QueryInterface(const GUID& interface_id, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  if (interface_id == IUnknown::kId || interface_id == IPin::kId) {
    *object = static_cast<IPin*>(this);
  } else if (interface_id == IMemInputPin::kId) {
    *object = static_cast<IMemInputPin*>(this);
  } else {
    return E_NOINTERFACE;
  }
  AddRef();
  return S_OK;
}

HRESULT CBaseInputPin::ConnectedTo(IPin** pin) {
  std::lock_guard guard(connection_lock_);
  return HandOut(connected_, pin);
}

HRESULT CBaseInputPin::QueryDirection(PIN_DIRECTION* direction) {
  *direction = PINDIR_INPUT;
  return S_OK;
}

HRESULT CBaseInputPin::Receive(IMediaSample*) {
  if (filter_->State() == State_Stopped) return VFW_E_WRONG_STATE;
  return flushing_ ? S_FALSE : S_OK;
}

HRESULT CBaseInputPin::ReceiveConnection(IPin* output, const AM_MEDIA_TYPE* type) {
  const HRESULT result = CheckMediaType(type);
  if (result != S_OK) return FAILED(result) ? result : VFW_E_NO_ACCEPTABLE_TYPES;
  std::lock_guard guard(connection_lock_);
  if (connected_) return VFW_E_ALREADY_CONNECTED;
  connected_ = output;
  type_ = *type;
  type_.pbFormat = nullptr;
  type_.cbFormat = 0;
  return S_OK;
}

HRESULT CBaseInputPin::Disconnect() {
  std::lock_guard guard(connection_lock_);
  return std::exchange(connected_, nullptr) ? S_OK : S_FALSE;
}

bool CBaseInputPin::IsConnected() {
  std::lock_guard guard(connection_lock_);
  return connected_ != nullptr;
}

HRESULT OutputPin::QueryInterface(const GUID& interface_id, void** object) {
  if (!object) return E_POINTER;
  *object = nullptr;
  if (interface_id != IUnknown::kId && interface_id != IPin::kId) return E_NOINTERFACE;
  *object = static_cast<IPin*>(this);
  AddRef();
  return S_OK;
}

HRESULT OutputPin::ConnectedTo(IPin** pin) {
  std::lock_guard guard(connection_lock_);
  return HandOut(connected_, pin);
}

HRESULT OutputPin::QueryDirection(PIN_DIRECTION* direction) {
  *direction = PINDIR_OUTPUT;
  return S_OK;
}

HRESULT OutputPin::Connect(CBaseInputPin* input) {
  {
    std::lock_guard guard(connection_lock_);
    if (connected_) return VFW_E_ALREADY_CONNECTED;
  }
  AM_MEDIA_TYPE* const own = CurrentType();
  if (!own) return VFW_E_NOT_CONNECTED;
  const BITMAPINFOHEADER wanted = *PictureHeader(*own);
  HRESULT result = VFW_E_NO_ACCEPTABLE_TYPES;
  bool proposed = false;
  for (int i = 0; !proposed; ++i) {
    AM_MEDIA_TYPE type = {};
    if (input->GetMediaType(i, &type) != S_OK) break;
    const BITMAPINFOHEADER* const header = PictureHeader(type);
    proposed = type.subtype == own->subtype && header && header->biWidth == wanted.biWidth &&
               header->biHeight == wanted.biHeight;
    if (proposed) result = input->ReceiveConnection(this, &type);
    CoTaskMemFree(type.pbFormat);
  }
  if (!proposed) result = input->ReceiveConnection(this, own);
  DeleteMediaType(own);
  if (result != S_OK) return VFW_E_NO_ACCEPTABLE_TYPES;
  std::lock_guard guard(connection_lock_);
  connected_ = input;
  return S_OK;
}

HRESULT OutputPin::Disconnect() {
  std::lock_guard guard(connection_lock_);
  return std::exchange(connected_, nullptr) ? S_OK : S_FALSE;
}

HRESULT OutputPin::Deliver(IMediaSample* sample) {
  CBaseInputPin* input;
  {
    std::lock_guard guard(connection_lock_);
    input = connected_;
  }
  return input ? input->Receive(sample) : VFW_E_NOT_CONNECTED;
}

}  // namespace OrvanRTC
