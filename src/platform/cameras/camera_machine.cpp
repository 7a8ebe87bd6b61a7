/*
 * Keeps the list of simulated cameras, builds the media types that describe their formats, and
 * offers the SimCamera functions with which a test changes them. Cameras are shared pointers: the
 * list, monikers and open filters refer to the same object, so a change made here under the
 * machine's lock reaches a running filter at its next sample. Plugging and unplugging are then
 * announced through DesktopMachine, after that lock is released.
 */
#include "platform/cameras/camera_machine.h"

#include <algorithm>
#include <cstring>

#include "platform/desktop.h"
#include "platform/desktop/desktop_machine.h"
#include "platform/sim_camera.h"

namespace OrvanRTC {

namespace {

constexpr struct {
  const char* name;
  GUID subtype;
} kSubtypes[] = {
    {"I420", MEDIASUBTYPE_I420},   {"IYUV", MEDIASUBTYPE_IYUV},     {"YUY2", MEDIASUBTYPE_YUY2},
    {"UYVY", MEDIASUBTYPE_UYVY},   {"HDYC", MEDIASUBTYPE_HDYC},     {"MJPG", MEDIASUBTYPE_MJPG},
    {"RGB24", MEDIASUBTYPE_RGB24}, {"RGB565", MEDIASUBTYPE_RGB565}, {"dvsl", MEDIASUBTYPE_dvsl},
    {"dvsd", MEDIASUBTYPE_dvsd},   {"dvhd", MEDIASUBTYPE_dvhd}};

GUID SubtypeNamed(const char* name) {
  for (const auto& entry : kSubtypes) {
    if (std::strcmp(entry.name, name) == 0) return entry.subtype;
  }
  return MediaId(FourCharacters("????"));
}

constexpr int kGreatestSide = 16384;

bool IsSize(int width, int height) {
  return width >= 1 && width <= kGreatestSide && height >= 1 && height <= kGreatestSide;
}

// Fills the fields that both header blocks have in common; the caller frees the block. An fps of 0
// leaves the frame time 0, which SetFormat reads as no rate asked.
template <typename Block>
BYTE* NewBlock(const CameraFormat& format, ULONG* size) {
  auto* const block = static_cast<Block*>(CoTaskMemAlloc(sizeof(Block)));
  *block = {};
  block->AvgTimePerFrame = format.fps > 0 ? 10000000 / format.fps : 0;
  BITMAPINFOHEADER& header = block->bmiHeader;
  header.biSize = sizeof(header);
  header.biWidth = format.width;
  header.biHeight = format.height;
  header.biPlanes = 1;
  const bool rgb = format.subtype == MEDIASUBTYPE_RGB24 || format.subtype == MEDIASUBTYPE_RGB565;
  const bool packed = format.subtype == MEDIASUBTYPE_YUY2 || format.subtype == MEDIASUBTYPE_UYVY ||
                      format.subtype == MEDIASUBTYPE_HDYC || format.subtype == MEDIASUBTYPE_RGB565;
  // RGB24 has 24 bits, packed formats 16, and the rest 12, MJPG and DV included. So 640x480 gives
  // 614400 bytes as YUY2 and 460800 as I420.
  header.biBitCount = format.subtype == MEDIASUBTYPE_RGB24 ? 24 : packed ? 16 : 12;
  // For the other subtypes the first field of the GUID holds the four-character code, which is
  // what biCompression expects.
  header.biCompression = rgb ? BI_RGB : format.subtype.Data1;
  header.biSizeImage = static_cast<DWORD>(format.width * format.height * header.biBitCount / 8);
  *size = sizeof(Block);
  return reinterpret_cast<BYTE*>(block);
}

}  // namespace

// The type and its format block are allocated separately, and DeleteMediaType frees both.
AM_MEDIA_TYPE* NewMediaType(const CameraFormat& format) {
  auto* const type = static_cast<AM_MEDIA_TYPE*>(CoTaskMemAlloc(sizeof(AM_MEDIA_TYPE)));
  *type = {};
  type->majortype = MEDIATYPE_Video;
  type->subtype = format.subtype;
  if (format.block == FormatBlock::kShort) {
    type->formattype = FORMAT_VideoInfo;
    type->pbFormat = NewBlock<VIDEOINFOHEADER>(format, &type->cbFormat);
  } else {
    type->formattype = FORMAT_VideoInfo2;
    type->pbFormat = NewBlock<VIDEOINFOHEADER2>(format, &type->cbFormat);
    if (format.block == FormatBlock::kLongInterlaced) {
      reinterpret_cast<VIDEOINFOHEADER2*>(type->pbFormat)->dwInterlaceFlags =
          AMINTERLACE_IsInterlaced;
    }
  }
  type->lSampleSize = PictureHeader(*type)->biSizeImage;
  return type;
}

void DeleteMediaType(AM_MEDIA_TYPE* type) {
  CoTaskMemFree(type->pbFormat);
  CoTaskMemFree(type);
}

// Gives null unless the format type is known and cbFormat covers its whole block, so callers may
// read the header without checking further. The pointer goes into the type's own block and ends
// with it.
const BITMAPINFOHEADER* PictureHeader(const AM_MEDIA_TYPE& type) {
  if (!type.pbFormat) return nullptr;
  if (type.formattype == FORMAT_VideoInfo && type.cbFormat >= sizeof(VIDEOINFOHEADER)) {
    return &reinterpret_cast<const VIDEOINFOHEADER*>(type.pbFormat)->bmiHeader;
  }
  if (type.formattype == FORMAT_VideoInfo2 && type.cbFormat >= sizeof(VIDEOINFOHEADER2)) {
    return &reinterpret_cast<const VIDEOINFOHEADER2*>(type.pbFormat)->bmiHeader;
  }
  return nullptr;
}

CameraMachine& CameraMachine::Get() {
  // Never deleted, so threads and static objects that still run at exit can use it.
  static CameraMachine* const machine = new CameraMachine;
  return *machine;
}

// Only names listed here can be made to fail: Set returns -1 for others. They have to match the
// strings passed to Fails letter for letter.
CameraMachine::CameraMachine()
    : faults({"CoCreateInstance",
              "ICreateDevEnum::CreateClassEnumerator",
              "IMoniker::BindToStorage",
              "IMoniker::BindToObject",
              "IPropertyBag::Read",
              "IBaseFilter::EnumPins",
              "IKsPropertySet::Get",
              "IAMStreamConfig::GetNumberOfCapabilities",
              "IAMStreamConfig::GetStreamCaps",
              "IAMStreamConfig::SetFormat",
              "IAMVideoControl::GetFrameRateList",
              "IGraphBuilder::AddFilter",
              "IGraphBuilder::RemoveFilter",
              "IGraphBuilder::ConnectDirect",
              "IGraphBuilder::Disconnect",
              "IMediaControl::Run",
              "IMediaControl::Pause",
              "IMediaControl::Stop",
              "IMediaControl::GetState",
              "IMediaSample::GetPointer"}) {
  Reset();
}

// Leaves one default camera with four formats. SimCamera_Reset calls it with the lock held, after
// checking that no filter is open.
void CameraMachine::Reset() {
  cameras.clear();
  faults.Clear();
  const auto format = [](const GUID& subtype, int width, int height) {
    return CameraFormat{subtype, width, height, 30, true, FormatBlock::kShort};
  };
  Plug({0,
        u"\\\\?\\usb#vid_0000&pid_0001&mi_00#1",
        u"Camera",
        u"Camera",
        {format(MEDIASUBTYPE_YUY2, 640, 480), format(MEDIASUBTYPE_YUY2, 320, 240),
         format(MEDIASUBTYPE_MJPG, 1280, 720), format(MEDIASUBTYPE_MJPG, 640, 480)}});
}

int CameraMachine::Plug(Camera camera) {
  // Numbers are not started over by Reset, so an old number never finds a newer camera.
  camera.number = ++last_number_;
  cameras.push_back(std::make_shared<Camera>(std::move(camera)));
  return last_number_;
}

std::shared_ptr<Camera> CameraMachine::Find(int number) const {
  for (const auto& camera : cameras) {
    if (camera->number == number) return camera;
  }
  return nullptr;
}

}  // namespace OrvanRTC

using OrvanRTC::Camera;
using OrvanRTC::CameraMachine;
using OrvanRTC::OptionalText;

// Checks the formats while building a camera of its own, so a bad one returns -1 with nothing
// plugged. Null texts stay unset, which Properties::Read reports as not found. Returns the new
// camera's number.
int SimCamera_Plug(const char* path, const char* description, const char* friendly_name,
                   const struct SimCameraFormat* formats, int count) {
  const auto text = [](const char* utf8) {
    return utf8 ? OptionalText(OrvanRTC::Utf8ToWide(utf8)) : std::nullopt;
  };
  if (count < 0 || (count > 0 && !formats)) return -1;
  Camera camera = {0, text(path), text(description), text(friendly_name), {}};
  for (int i = 0; i < count; ++i) {
    const SimCameraFormat& format = formats[i];
    if (!format.subtype || !OrvanRTC::IsSize(format.width, format.height) || format.fps < 0 ||
        format.fps > 1000 || format.block < 1 || format.block > 3) {
      return -1;
    }
    camera.formats.push_back({OrvanRTC::SubtypeNamed(format.subtype), format.width, format.height,
                              format.fps, format.rate_list != 0,
                              static_cast<OrvanRTC::FormatBlock>(format.block)});
  }
  int number;
  {
    CameraMachine& machine = CameraMachine::Get();
    std::lock_guard guard(machine.lock);
    number = machine.Plug(std::move(camera));
  }
  OrvanRTC::DesktopMachine::Get().AnnounceDevice(OrvanRTC::DBT_DEVICEARRIVAL);
  return number;
}

int SimCamera_Unplug(int camera) {
  {
    CameraMachine& machine = CameraMachine::Get();
    std::lock_guard guard(machine.lock);
    const auto found = machine.Find(camera);
    if (!found) return -1;
    // Filters and monikers still hold the camera after it leaves the list; this flag is how they
    // learn that it is gone.
    found->plugged = false;
    std::erase(machine.cameras, found);
  }
  OrvanRTC::DesktopMachine::Get().AnnounceDevice(OrvanRTC::DBT_DEVICEREMOVECOMPLETE);
  return 0;
}

int SimCamera_Show(int camera, const uint8_t* i420, int width, int height) {
  std::shared_ptr<OrvanRTC::I420Picture> picture;
  // A null picture brings back the colour bars with the moving square. Otherwise the pixels are
  // copied before the lock is taken, which keeps the delivery threads from waiting for the copy.
  if (i420) {
    if (!OrvanRTC::IsSize(width, height)) return -1;
    picture = std::make_shared<OrvanRTC::I420Picture>(width, height);
    std::copy_n(i420, picture->data.size(), picture->data.begin());
  }
  CameraMachine& machine = CameraMachine::Get();
  std::lock_guard guard(machine.lock);
  const auto found = machine.Find(camera);
  if (!found) return -1;
  // Each call makes a new object, so DeliverSample encodes again even if the pixels are the same.
  found->shown = std::move(picture);
  return 0;
}

// Faults last until they are set back with 0, unlike those of SimCamera_Fail, which run out after
// the given number of calls.
int SimCamera_Fault(int camera, int kind, int value) {
  CameraMachine& machine = CameraMachine::Get();
  std::lock_guard guard(machine.lock);
  const auto found = machine.Find(camera);
  if (!found || value < 0) return -1;
  switch (kind) {
    case SIM_CAMERA_STILL:
      found->still = value != 0;
      return 0;
    case SIM_CAMERA_SHORT:
      found->missing_bytes = value;
      return 0;
    default:
      return -1;
  }
}

int SimCamera_Fail(const char* call, int times) {
  return CameraMachine::Get().faults.Set(call, times);
}

int SimCamera_Reset(void) {
  CameraMachine& machine = CameraMachine::Get();
  std::lock_guard guard(machine.lock);
  // Open filters still hold cameras of the old list, so the reset is refused until the last one is
  // destroyed.
  if (machine.open_filters > 0) return -1;
  machine.Reset();
  return 0;
}
