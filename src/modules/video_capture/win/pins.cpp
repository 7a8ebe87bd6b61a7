#include "modules/video_capture/win/pins.h"

namespace OrvanRTC {
namespace {

bool PinMatchesCategory(const ComPointer<IPin>& pin, const GUID& category) {
  const auto properties = Query<IKsPropertySet>(pin);
  GUID found = GUID_NULL;
  DWORD size = 0;
  return properties &&
         SUCCEEDED(properties->Get(AMPROPSETID_Pin, AMPROPERTY_PIN_CATEGORY, nullptr, 0, &found,
                                   sizeof(found), &size)) &&
         size == sizeof(found) && found == category;
}

template <typename Condition>
ComPointer<IPin> FindPin(IBaseFilter* filter, PIN_DIRECTION wanted, Condition condition) {
  ComPointer<IEnumPins> pins;
  if (!filter || FAILED(filter->EnumPins(pins.Receive()))) return {};
  ComPointer<IPin> pin;
  while (pins->Next(1, pin.Receive(), nullptr) == S_OK) {
    PIN_DIRECTION direction;
    if (SUCCEEDED(pin->QueryDirection(&direction)) && direction == wanted && condition(pin)) {
      return pin;
    }
  }
  return {};
}

}  // namespace

ComPointer<IPin> GetInputPin(IBaseFilter* filter) {
  return FindPin(filter, PINDIR_INPUT, [](const ComPointer<IPin>& pin) {
    ComPointer<IPin> other;
    return FAILED(pin->ConnectedTo(other.Receive()));
  });
}

ComPointer<IPin> GetOutputPin(IBaseFilter* filter, const GUID& category) {
  return FindPin(filter, PINDIR_OUTPUT, [&](const ComPointer<IPin>& pin) {
    return category == GUID_NULL || PinMatchesCategory(pin, category);
  });
}

}  // namespace OrvanRTC
