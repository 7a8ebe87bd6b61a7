// Joins filters and runs them together.
#include <algorithm>

#include "platform/cameras/camera_machine.h"
#include "platform/cameras/output_pin.h"

namespace OrvanRTC {

namespace {

HRESULT DisconnectPin(IPin* pin) {
  if (auto* const output = dynamic_cast<OutputPin*>(pin)) return output->Disconnect();
  if (auto* const input = dynamic_cast<CBaseInputPin*>(pin)) return input->Disconnect();
  return E_INVALIDARG;
}

std::vector<ComPointer<IPin>> PinsOf(IBaseFilter* filter) {
  std::vector<ComPointer<IPin>> pins;
  auto* const base = dynamic_cast<CBaseFilter*>(filter);
  for (int i = 0; base && i < base->GetPinCount(); ++i) pins.emplace_back(base->GetPin(i));
  return pins;
}

// 0: it only receives, 1: it passes on, 2: it only gives.
int DistanceFromSink(IBaseFilter* filter) {
  bool receives = false;
  bool gives = false;
  for (const auto& pin : PinsOf(filter)) {
    PIN_DIRECTION direction;
    pin->QueryDirection(&direction);
    (direction == PINDIR_INPUT ? receives : gives) = true;
  }
  return gives ? (receives ? 1 : 2) : 0;
}

class FilterGraph final : public ComObject<IGraphBuilder, IMediaControl> {
 public:
  HRESULT AddFilter(IBaseFilter* filter, const WCHAR* name) override {
    if (Fails("IGraphBuilder::AddFilter")) return E_FAIL;
    if (!filter) return E_POINTER;
    std::lock_guard guard(lock_);
    const auto place = std::find_if(filters_.begin(), filters_.end(), [&](const auto& other) {
      return DistanceFromSink(other.get()) > DistanceFromSink(filter);
    });
    filters_.emplace(place, filter);
    return filter->JoinFilterGraph(this, name);
  }

  HRESULT RemoveFilter(IBaseFilter* filter) override {
    if (Fails("IGraphBuilder::RemoveFilter")) return E_FAIL;
    std::lock_guard guard(lock_);
    const auto found = std::find(filters_.begin(), filters_.end(), ComPointer<IBaseFilter>(filter));
    if (found == filters_.end()) return E_NOTFOUND;
    Leave(filter);
    filters_.erase(found);
    return S_OK;
  }

  HRESULT ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE*) override {
    if (Fails("IGraphBuilder::ConnectDirect")) return E_FAIL;
    auto* const from = dynamic_cast<OutputPin*>(output);
    auto* const to = dynamic_cast<CBaseInputPin*>(input);
    if (!from || !to) return E_INVALIDARG;
    return from->Connect(to);
  }

  HRESULT Disconnect(IPin* pin) override {
    return Fails("IGraphBuilder::Disconnect") ? E_FAIL : DisconnectPin(pin);
  }

  HRESULT Run() override {
    return Fails("IMediaControl::Run") ? E_FAIL
                                       : ForAll([](IBaseFilter* filter) { return filter->Run(0); });
  }

  HRESULT Pause() override {
    return Fails("IMediaControl::Pause")
               ? E_FAIL
               : ForAll([](IBaseFilter* filter) { return filter->Pause(); });
  }

  HRESULT Stop() override {
    return Fails("IMediaControl::Stop")
               ? E_FAIL
               : ForAll([](IBaseFilter* filter) { return filter->Stop(); });
  }

  HRESULT GetState(LONG timeout_ms, int32_t* state) override {
    if (Fails("IMediaControl::GetState")) return E_FAIL;
    HRESULT result = S_OK;
    *state = State_Stopped;
    std::lock_guard guard(lock_);
    for (const auto& filter : filters_) {
      FILTER_STATE filter_state = State_Stopped;
      const HRESULT answer = filter->GetState(static_cast<DWORD>(timeout_ms), &filter_state);
      *state = filter_state;  // the source's at the end
      if (answer != S_OK) result = answer;
    }
    return result;
  }

 private:
  ~FilterGraph() override {
    for (const auto& filter : filters_) Leave(filter.get());
  }

  static bool Fails(const char* call) { return CameraMachine::Get().faults.Fails(call); }

  static void Leave(IBaseFilter* filter) {
    filter->Stop();
    for (const auto& pin : PinsOf(filter)) {
      ComPointer<IPin> other;
      if (pin->ConnectedTo(other.Receive()) == S_OK) DisconnectPin(other.get());
      DisconnectPin(pin.get());
    }
    filter->JoinFilterGraph(nullptr, nullptr);
  }

  // From the sink upwards; ends at the first that fails.
  template <typename Action>
  HRESULT ForAll(Action action) {
    std::lock_guard guard(lock_);
    for (const auto& filter : filters_) {
      const HRESULT result = action(filter.get());
      if (FAILED(result)) return result;
    }
    return S_OK;
  }

  std::recursive_mutex lock_;                     // guards the filters; a receiver may call back in
  std::vector<ComPointer<IBaseFilter>> filters_;  // from the sink upwards
};

const ClassEntry filter_graph(CLSID_FilterGraph, [](const GUID& interface_id, void** object) {
  if (CameraMachine::Get().faults.Fails("CoCreateInstance")) return E_FAIL;
  return ComPointer<IGraphBuilder>(new FilterGraph)->QueryInterface(interface_id, object);
});

}  // namespace

}  // namespace OrvanRTC
