// The giving end of a connection between two filters.
#ifndef PLATFORM_CAMERAS_OUTPUT_PIN_H_
#define PLATFORM_CAMERAS_OUTPUT_PIN_H_

#include <mutex>

#include "platform/com_pointer.h"
#include "platform/direct_show.h"

namespace OrvanRTC {

struct Camera;

class OutputPin : public IPin {
 public:
  explicit OutputPin(CBaseFilter* filter) : filter_(filter) {}
  virtual ~OutputPin() = default;
  OutputPin(const OutputPin&) = delete;
  OutputPin& operator=(const OutputPin&) = delete;

  HRESULT QueryInterface(const GUID& interface_id, void** object) override;
  ULONG AddRef() override { return filter_->AddRef(); }
  ULONG Release() override { return filter_->Release(); }
  HRESULT ConnectedTo(IPin** pin) override;
  HRESULT QueryDirection(PIN_DIRECTION* direction) override;

  // Takes the first type that the input proposes and this pin can give, else offers its own.
  virtual HRESULT Connect(CBaseInputPin* input);
  HRESULT Disconnect();  // S_FALSE: it was not connected
  HRESULT Deliver(IMediaSample* sample);

  // Where the pictures come from; null: from nowhere yet.
  virtual const Camera* Source() = 0;

 protected:
  // The caller frees it; null when the pin has none yet.
  virtual AM_MEDIA_TYPE* CurrentType() = 0;

  CBaseFilter* const filter_;

 private:
  std::mutex connection_lock_;
  CBaseInputPin* connected_ = nullptr;
};

}  // namespace OrvanRTC

#endif  // PLATFORM_CAMERAS_OUTPUT_PIN_H_
