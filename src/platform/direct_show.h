// Cameras: how they are listed, opened, set to a format and joined to a receiving filter in a
// graph. A graph delivers its samples on a thread of its own while it runs.
#ifndef PLATFORM_DIRECT_SHOW_H_
#define PLATFORM_DIRECT_SHOW_H_

#include <atomic>
#include <cstddef>
#include <mutex>

#include "platform/com.h"
#include "platform/com_object.h"
#include "platform/gdi.h"

namespace OrvanRTC {

constexpr HRESULT VFW_S_NO_MORE_ITEMS = 0x00040103;
constexpr HRESULT VFW_S_STATE_INTERMEDIATE = 0x00040268;
constexpr HRESULT VFW_E_ALREADY_CONNECTED = ResultCode(0x80040204);
constexpr HRESULT VFW_E_NO_ACCEPTABLE_TYPES = ResultCode(0x80040207);
constexpr HRESULT VFW_E_NOT_CONNECTED = ResultCode(0x80040209);
constexpr HRESULT VFW_E_WRONG_STATE = ResultCode(0x80040227);
constexpr HRESULT E_DEVICE_GONE = ResultCode(0x8007001F);
constexpr HRESULT E_DEVICE_BUSY = ResultCode(0x80070004);

// Formats.
constexpr uint32_t FourCharacters(const char (&code)[5]) {
  return static_cast<uint32_t>(static_cast<uint8_t>(code[0])) |
         static_cast<uint32_t>(static_cast<uint8_t>(code[1])) << 8 |
         static_cast<uint32_t>(static_cast<uint8_t>(code[2])) << 16 |
         static_cast<uint32_t>(static_cast<uint8_t>(code[3])) << 24;
}
constexpr GUID MediaId(uint32_t code) {
  return {code, 0x0000, 0x0010, {0x80, 0x00, 0x00, 0xAA, 0x00, 0x38, 0x9B, 0x71}};
}
constexpr GUID MEDIATYPE_Video = MediaId(FourCharacters("vids"));
constexpr GUID MEDIASUBTYPE_I420 = MediaId(FourCharacters("I420"));
constexpr GUID MEDIASUBTYPE_IYUV = MediaId(FourCharacters("IYUV"));
constexpr GUID MEDIASUBTYPE_YUY2 = MediaId(FourCharacters("YUY2"));
constexpr GUID MEDIASUBTYPE_UYVY = MediaId(FourCharacters("UYVY"));
constexpr GUID MEDIASUBTYPE_HDYC = MediaId(FourCharacters("HDYC"));
constexpr GUID MEDIASUBTYPE_MJPG = MediaId(FourCharacters("MJPG"));
constexpr GUID MEDIASUBTYPE_dvsl = MediaId(FourCharacters("dvsl"));
constexpr GUID MEDIASUBTYPE_dvsd = MediaId(FourCharacters("dvsd"));
constexpr GUID MEDIASUBTYPE_dvhd = MediaId(FourCharacters("dvhd"));
constexpr GUID MEDIASUBTYPE_RGB24 = ClassId(0x524742);
constexpr GUID MEDIASUBTYPE_RGB565 = ClassId(0x524743);
constexpr GUID FORMAT_VideoInfo = ClassId(0x564931);
constexpr GUID FORMAT_VideoInfo2 = ClassId(0x564932);

struct VIDEOINFOHEADER {
  RECT rcSource;
  RECT rcTarget;
  DWORD dwBitRate;
  DWORD dwBitErrorRate;
  REFERENCE_TIME AvgTimePerFrame;
  BITMAPINFOHEADER bmiHeader;
};
static_assert(sizeof(VIDEOINFOHEADER) == 88);

constexpr DWORD AMINTERLACE_IsInterlaced = 1;

struct VIDEOINFOHEADER2 {
  RECT rcSource;
  RECT rcTarget;
  DWORD dwBitRate;
  DWORD dwBitErrorRate;
  REFERENCE_TIME AvgTimePerFrame;
  DWORD dwInterlaceFlags;
  DWORD dwCopyProtectFlags;
  DWORD dwPictAspectRatioX;
  DWORD dwPictAspectRatioY;
  DWORD dwControlFlags;
  DWORD dwReserved2;
  BITMAPINFOHEADER bmiHeader;
};
static_assert(sizeof(VIDEOINFOHEADER2) == 112);
static_assert(offsetof(VIDEOINFOHEADER, AvgTimePerFrame) == 40 &&
              offsetof(VIDEOINFOHEADER2, AvgTimePerFrame) == 40);

// Samples and pins.
class IMediaSample : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3001);

  virtual HRESULT GetPointer(BYTE** buffer) = 0;
  virtual LONG GetActualDataLength() = 0;
};

enum PIN_DIRECTION : int32_t { PINDIR_INPUT = 0, PINDIR_OUTPUT = 1 };

class IPin : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3002);

  virtual HRESULT ConnectedTo(IPin** pin) = 0;
  virtual HRESULT QueryDirection(PIN_DIRECTION* direction) = 0;
};

class IMemInputPin : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3003);

  virtual HRESULT Receive(IMediaSample* sample) = 0;
};

class IEnumPins : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3004);

  virtual HRESULT Next(ULONG count, IPin** pins, ULONG* fetched) = 0;
};

constexpr GUID AMPROPSETID_Pin = ClassId(0x3101);
constexpr DWORD AMPROPERTY_PIN_CATEGORY = 0;
constexpr GUID PIN_CATEGORY_CAPTURE = ClassId(0x3102);
constexpr GUID GUID_NULL = {};

class IKsPropertySet : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3005);

  virtual HRESULT Get(const GUID& set, DWORD property, void* instance, DWORD instance_size,
                      void* data, DWORD size, DWORD* returned) = 0;
};

class IAMStreamConfig : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3006);

  virtual HRESULT SetFormat(AM_MEDIA_TYPE* type) = 0;
  // size: of the record that GetStreamCaps fills.
  virtual HRESULT GetNumberOfCapabilities(int* count, int* size) = 0;
  // The caller frees the type and its format block.
  virtual HRESULT GetStreamCaps(int index, AM_MEDIA_TYPE** type, BYTE* capabilities) = 0;
};

struct VIDEO_STREAM_CONFIG_CAPS {
  GUID guid;
  int64_t MinFrameInterval;
  int64_t MaxFrameInterval;
};

// Filters.
enum FILTER_STATE : int32_t { State_Stopped = 0, State_Paused = 1, State_Running = 2 };

class IGraphBuilder;

class IBaseFilter : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3007);

  virtual HRESULT GetClassID(GUID* class_id) = 0;
  virtual HRESULT Stop() = 0;
  virtual HRESULT Pause() = 0;
  virtual HRESULT Run(REFERENCE_TIME start) = 0;
  virtual HRESULT GetState(DWORD timeout_ms, FILTER_STATE* state) = 0;
  virtual HRESULT EnumPins(IEnumPins** pins) = 0;
  virtual HRESULT JoinFilterGraph(IGraphBuilder* graph, const WCHAR* name) = 0;  // null: leave it
};

struct SIZE {
  LONG cx;
  LONG cy;
};

class IAMVideoControl : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3008);

  // Times per frame in 100 ns, to be freed with CoTaskMemFree.
  virtual HRESULT GetFrameRateList(IPin* pin, LONG format, SIZE size, LONG* count,
                                   int64_t** rates) = 0;
};

class IAMExtDevice : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3009);
};

// Graphs.
constexpr GUID CLSID_FilterGraph = ClassId(0x3201);
constexpr GUID CLSID_DVVideoCodec = ClassId(0x3202);
constexpr GUID CLSID_SystemDeviceEnum = ClassId(0x3203);
constexpr GUID CLSID_VideoInputDeviceCategory = ClassId(0x3204);

class IGraphBuilder : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x300A);

  virtual HRESULT AddFilter(IBaseFilter* filter, const WCHAR* name) = 0;
  virtual HRESULT RemoveFilter(IBaseFilter* filter) = 0;
  virtual HRESULT ConnectDirect(IPin* output, IPin* input, const AM_MEDIA_TYPE* type) = 0;
  virtual HRESULT Disconnect(IPin* pin) = 0;
};

class IMediaControl : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x300B);

  virtual HRESULT Run() = 0;
  virtual HRESULT Pause() = 0;
  virtual HRESULT Stop() = 0;
  virtual HRESULT GetState(LONG timeout_ms, int32_t* state) = 0;
};

// Devices.
class IPropertyBag : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x300C);

  virtual HRESULT Read(const WCHAR* name, PROPVARIANT* value, void* error_log) = 0;
};

class IMoniker : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x300D);

  virtual HRESULT BindToObject(void* context, IMoniker* left, const GUID& interface_id,
                               void** object) = 0;
  virtual HRESULT BindToStorage(void* context, IMoniker* left, const GUID& interface_id,
                                void** object) = 0;
};

class IEnumMoniker : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x300E);

  virtual HRESULT Next(ULONG count, IMoniker** monikers, ULONG* fetched) = 0;
  virtual HRESULT Reset() = 0;
};

class ICreateDevEnum : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x300F);

  // S_FALSE and no enumerator when there is no device.
  virtual HRESULT CreateClassEnumerator(const GUID& category, IEnumMoniker** monikers,
                                        DWORD flags) = 0;
};

// Property pages. No simulated filter has any.
struct CAUUID {
  ULONG cElems;
  GUID* pElems;  // from CoTaskMemAlloc
};

class ISpecifyPropertyPages : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(0x3010);

  virtual HRESULT GetPages(CAUUID* pages) = 0;
};
PLATFORM_API DWORD GetUserDefaultLCID();
PLATFORM_API HRESULT OleCreatePropertyFrame(HWND owner, UINT x, UINT y, const WCHAR* caption,
                                            ULONG object_count, IUnknown** objects,
                                            ULONG page_count, GUID* pages, DWORD locale,
                                            DWORD reserved, void* reserved_too);

// What a filter is made from. Its pins count as parts of it: their references are the filter's.
class PLATFORM_API CBaseFilter : public ComObject<IBaseFilter> {
 public:
  HRESULT Stop() override;
  HRESULT Pause() override;
  HRESULT Run(REFERENCE_TIME start) override;
  HRESULT GetState(DWORD timeout_ms, FILTER_STATE* state) override;
  HRESULT EnumPins(IEnumPins** pins) override;
  HRESULT JoinFilterGraph(IGraphBuilder* graph, const WCHAR* name) override;

  virtual int GetPinCount() = 0;
  virtual IPin* GetPin(int index) = 0;  // null: there is none

  FILTER_STATE State() const { return state_; }
  const IGraphBuilder* Graph() const { return graph_; }

 protected:
  std::recursive_mutex filter_lock_;
  std::atomic<FILTER_STATE> state_{State_Stopped};  // written under the lock
  IGraphBuilder* graph_ = nullptr;                  // holds the filter
};

class PLATFORM_API CBaseInputPin : public IPin, public IMemInputPin {
 public:
  explicit CBaseInputPin(CBaseFilter* filter) : filter_(filter) {}
  virtual ~CBaseInputPin();
  CBaseInputPin(const CBaseInputPin&) = delete;
  CBaseInputPin& operator=(const CBaseInputPin&) = delete;

  HRESULT QueryInterface(const GUID& interface_id, void** object) override;
  ULONG AddRef() override { return filter_->AddRef(); }
  ULONG Release() override { return filter_->Release(); }
  HRESULT ConnectedTo(IPin** pin) override;
  HRESULT QueryDirection(PIN_DIRECTION* direction) override;
  HRESULT Receive(IMediaSample* sample) override;

  // Whether the pin takes samples of a type.
  virtual HRESULT CheckMediaType(const AM_MEDIA_TYPE* type) = 0;
  // The types that it would like best. The caller frees the format block.
  virtual HRESULT GetMediaType(int position, AM_MEDIA_TYPE* type) = 0;

  // For the graph. Not while samples are under way.
  HRESULT ReceiveConnection(IPin* output, const AM_MEDIA_TYPE* type);
  HRESULT Disconnect();  // S_FALSE: it was not connected

  bool IsConnected();
  // While it is flushing, samples are turned away.
  void Activate() { flushing_ = false; }
  void Deactivate() { flushing_ = true; }

 protected:
  CBaseFilter* const filter_;

 private:
  std::mutex connection_lock_;
  IPin* connected_ = nullptr;
  AM_MEDIA_TYPE type_ = {};  // without its format block
  std::atomic<bool> flushing_{false};
};

}  // namespace OrvanRTC

#endif  // PLATFORM_DIRECT_SHOW_H_
