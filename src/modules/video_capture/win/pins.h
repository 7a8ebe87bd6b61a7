// Finds the pins of a filter, and the interfaces of an object.
#ifndef MODULES_VIDEO_CAPTURE_WIN_PINS_H_
#define MODULES_VIDEO_CAPTURE_WIN_PINS_H_

#include "platform/com_pointer.h"
#include "platform/direct_show.h"

namespace OrvanRTC {

// Null when the object does not have it.
template <typename Interface, typename Object>
ComPointer<Interface> Query(const ComPointer<Object>& object) {
  ComPointer<Interface> found;
  if (object) object->QueryInterface(Interface::kId, found.ReceiveVoid());
  return found;
}

// The first one that is not connected; null: there is none.
ComPointer<IPin> GetInputPin(IBaseFilter* filter);
// The first one of a category; GUID_NULL stands for any.
ComPointer<IPin> GetOutputPin(IBaseFilter* filter, const GUID& category);

// A media type and its format block, which are freed with this.
class MediaTypePointer {
 public:
  MediaTypePointer() = default;
  ~MediaTypePointer() {
    if (type_) CoTaskMemFree(type_->pbFormat);
    CoTaskMemFree(type_);
  }
  MediaTypePointer(const MediaTypePointer&) = delete;
  MediaTypePointer& operator=(const MediaTypePointer&) = delete;

  AM_MEDIA_TYPE** Receive() { return &type_; }
  AM_MEDIA_TYPE* get() const { return type_; }
  AM_MEDIA_TYPE* operator->() const { return type_; }

 private:
  AM_MEDIA_TYPE* type_ = nullptr;
};

// Null when the block is of another kind or too short for it.
inline VIDEOINFOHEADER* ShortBlock(const AM_MEDIA_TYPE& type) {
  const bool fits = type.pbFormat && type.formattype == FORMAT_VideoInfo &&
                    type.cbFormat >= sizeof(VIDEOINFOHEADER);
  return fits ? reinterpret_cast<VIDEOINFOHEADER*>(type.pbFormat) : nullptr;
}
inline VIDEOINFOHEADER2* LongBlock(const AM_MEDIA_TYPE& type) {
  const bool fits = type.pbFormat && type.formattype == FORMAT_VideoInfo2 &&
                    type.cbFormat >= sizeof(VIDEOINFOHEADER2);
  return fits ? reinterpret_cast<VIDEOINFOHEADER2*>(type.pbFormat) : nullptr;
}

}  // namespace OrvanRTC

#endif  // MODULES_VIDEO_CAPTURE_WIN_PINS_H_
