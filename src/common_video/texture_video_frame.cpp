/*
 * Represents a picture without planes: it keeps a counted reference to a handle together with a
 * size and times. Size and time calls use the base class, while calls that need planes report an
 * error and return a failure value or do nothing.
 */
#include "common_video/texture_video_frame.h"

#include "common_video/failed_assertion.h"

namespace OrvanRTC {
namespace {

// Every operation on pixels ends here.
void ReportNotReached(const char* function) {
  Trace::Add(kTraceError, kModulePlatform, -1, "Not reached");
  ReportFailedAssertion(function, "false");
}

}  // namespace

TextureVideoFrame::TextureVideoFrame(OrvanRTC::NativeHandle* handle, int width, int height,
                                     uint32_t timestamp, int64_t render_time_ms)
    : handle_(handle) {
  if (handle_ != nullptr) handle_->AddRef();
  // Inside this constructor the call reaches this class's AcceptsSize, which accepts any size. The
  // base version would refuse the width while the height is still 0.
  SetWidth(width);
  SetHeight(height);
  SetTimestamp(timestamp);
  SetRenderTimeMs(render_time_ms);
}

TextureVideoFrame::~TextureVideoFrame() {
  // Pairs with AddRef in the constructor; the pointer is const, so it is the same handle.
  if (handle_ != nullptr) handle_->Release();
}

int TextureVideoFrame::AllocateEmpty(int, int, int, int, int) {
  ReportNotReached("TextureVideoFrame::AllocateEmpty");
  return -1;
}

int TextureVideoFrame::AssignPlanes(int, const uint8_t*, int, const uint8_t*, int, const uint8_t*,
                                    int, int, int, int, int) {
  ReportNotReached("TextureVideoFrame::AssignPlanes");
  return -1;
}

int TextureVideoFrame::CopyFrom(const I420VideoFrame&) {
  ReportNotReached("TextureVideoFrame::CopyFrom");
  return -1;
}

void TextureVideoFrame::Swap(I420VideoFrame*) { ReportNotReached("TextureVideoFrame::Swap"); }

const uint8_t* TextureVideoFrame::Buffer(PlaneType) const {
  ReportNotReached("TextureVideoFrame::Buffer");
  return nullptr;
}

uint8_t* TextureVideoFrame::Buffer(PlaneType) {
  ReportNotReached("TextureVideoFrame::Buffer");
  return nullptr;
}

int32_t TextureVideoFrame::AllocatedSize(PlaneType) const {
  ReportNotReached("TextureVideoFrame::AllocatedSize");
  return -1;
}

int32_t TextureVideoFrame::Stride(PlaneType) const {
  ReportNotReached("TextureVideoFrame::Stride");
  return -1;
}

bool TextureVideoFrame::IsZeroSize() const {
  ReportNotReached("TextureVideoFrame::IsZeroSize");
  // True makes callers such as ExtractI420Buffer and Scaler::Scale give up before they ask for
  // planes.
  return true;
}

void TextureVideoFrame::ResetSize() { ReportNotReached("TextureVideoFrame::ResetSize"); }

}  // namespace OrvanRTC
