// Core Audio: sound endpoints, their properties and volumes, and the streams on them.
#ifndef PLATFORM_CORE_AUDIO_H_
#define PLATFORM_CORE_AUDIO_H_

#include "platform/com.h"

namespace OrvanRTC {

// A success code, as its top bit is clear: FAILED lets it pass. A capture loop has to compare for
// it or look at the frame count, which is then 0.
constexpr HRESULT AUDCLNT_S_BUFFER_EMPTY = ResultCode(0x08890001);
// From here on the top bit is set, so FAILED catches these codes.
constexpr HRESULT AUDCLNT_E_NOT_INITIALIZED = ResultCode(0x88890001);
constexpr HRESULT AUDCLNT_E_ALREADY_INITIALIZED = ResultCode(0x88890002);
constexpr HRESULT AUDCLNT_E_WRONG_ENDPOINT_TYPE = ResultCode(0x88890003);
constexpr HRESULT AUDCLNT_E_DEVICE_INVALIDATED = ResultCode(0x88890004);
constexpr HRESULT AUDCLNT_E_NOT_STOPPED = ResultCode(0x88890005);
constexpr HRESULT AUDCLNT_E_BUFFER_TOO_LARGE = ResultCode(0x88890006);
// The answer to a second GetBuffer before ReleaseBuffer, and to a ReleaseBuffer of frames that
// were not lent.
constexpr HRESULT AUDCLNT_E_OUT_OF_ORDER = ResultCode(0x88890007);
constexpr HRESULT AUDCLNT_E_UNSUPPORTED_FORMAT = ResultCode(0x88890008);
constexpr HRESULT AUDCLNT_E_INVALID_SIZE = ResultCode(0x88890009);
constexpr HRESULT AUDCLNT_E_EVENTHANDLE_NOT_EXPECTED = ResultCode(0x88890011);
constexpr HRESULT AUDCLNT_E_EVENTHANDLE_NOT_SET = ResultCode(0x88890014);
constexpr HRESULT AUDCLNT_E_BUFFER_ERROR = ResultCode(0x88890018);

enum EDataFlow : int32_t { eRender = 0, eCapture = 1 };
// GetDefaultAudioEndpoint accepts the range from eConsole to eCommunications, so these two have to
// stay the lowest and the highest value.
enum ERole : int32_t { eConsole = 0, eMultimedia = 1, eCommunications = 2 };

// The states are single bits, so a caller can join several in one mask: 1 | 8 asks for active and
// unplugged endpoints. EnumAudioEndpoints tests an endpoint's own state against the mask with &,
// so both must use the same bits.
constexpr DWORD DEVICE_STATE_ACTIVE = 1;
constexpr DWORD DEVICE_STATE_DISABLED = 2;
constexpr DWORD DEVICE_STATE_NOTPRESENT = 4;
constexpr DWORD DEVICE_STATE_UNPLUGGED = 8;

constexpr DWORD STGM_READ = 0;
constexpr PROPERTYKEY PKEY_Device_FriendlyName = {ClassId(100), 14};

class IMMNotificationClient : public IUnknown {
 public:
  // QueryInterface in ComObject compares the wanted id with this constant. Two interfaces with one
  // number would be taken for each other and the caller would get a pointer of the wrong type.
  static constexpr GUID kId = InterfaceId(10);

  virtual HRESULT OnDeviceStateChanged(const WCHAR* endpoint_id, DWORD new_state) = 0;
  virtual HRESULT OnDeviceAdded(const WCHAR* endpoint_id) = 0;
  virtual HRESULT OnDeviceRemoved(const WCHAR* endpoint_id) = 0;
  virtual HRESULT OnDefaultDeviceChanged(EDataFlow flow, ERole role, const WCHAR* endpoint_id) = 0;
  virtual HRESULT OnPropertyValueChanged(const WCHAR* endpoint_id, const PROPERTYKEY key) = 0;
};

class IMMDevice : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(11);

  // The pointer behind object has to be of the type that interface_id names, since void** hides a
  // mismatch from the compiler. On success the caller owns one reference.
  virtual HRESULT Activate(const GUID& interface_id, DWORD context, PROPVARIANT* parameters,
                           void** object) = 0;
  // The store comes with a reference for the caller. Only STGM_READ is accepted as access.
  virtual HRESULT OpenPropertyStore(DWORD access, IPropertyStore** properties) = 0;
  virtual HRESULT GetId(WCHAR** endpoint_id) = 0;  // to be freed with CoTaskMemFree
};

class IMMDeviceCollection : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(12);

  virtual HRESULT GetCount(UINT* count) = 0;
  // Gives the caller a reference to release; index runs from 0 to the count less one.
  virtual HRESULT Item(UINT index, IMMDevice** device) = 0;
};

constexpr GUID CLSID_MMDeviceEnumerator = ClassId(1);

class IMMDeviceEnumerator : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(13);

  virtual HRESULT EnumAudioEndpoints(EDataFlow flow, DWORD states,
                                     IMMDeviceCollection** devices) = 0;
  // Fails with E_NOTFOUND, leaving device null, when there is no default endpoint for this flow
  // and role.
  virtual HRESULT GetDefaultAudioEndpoint(EDataFlow flow, ERole role, IMMDevice** device) = 0;
  // Keeps a reference. Notifications come on a thread of the system.
  virtual HRESULT RegisterEndpointNotificationCallback(IMMNotificationClient* client) = 0;
  // Returns when no notification of this client is in progress.
  virtual HRESULT UnregisterEndpointNotificationCallback(IMMNotificationClient* client) = 0;
};

enum AUDCLNT_SHAREMODE : int32_t { AUDCLNT_SHAREMODE_SHARED = 0 };

// The flags are bits to be joined with |. This one is for an endpoint that plays, and turns the
// stream into one that is read through IAudioCaptureClient.
constexpr DWORD AUDCLNT_STREAMFLAGS_LOOPBACK = 0x20000;
// With this flag Start fails until SetEventHandle has been called; without it SetEventHandle
// fails.
constexpr DWORD AUDCLNT_STREAMFLAGS_EVENTCALLBACK = 0x40000;
constexpr DWORD AUDCLNT_STREAMFLAGS_NOPERSIST = 0x80000;

// The calls have an order: Initialize once, then SetEventHandle if events were asked for, then
// GetService and Start. Reset needs a stopped stream. Before Initialize, the calls that need a
// stream return AUDCLNT_E_NOT_INITIALIZED.
class IAudioClient : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(14);

  // Durations count in units of 100 ns, so 200000 means 20 ms. The buffer may come out larger than
  // asked; GetBufferSize tells the real size.
  virtual HRESULT Initialize(AUDCLNT_SHAREMODE mode, DWORD flags, REFERENCE_TIME buffer_duration,
                             REFERENCE_TIME periodicity, const WAVEFORMATEX* format,
                             const GUID* session) = 0;
  virtual HRESULT GetBufferSize(UINT32* frames) = 0;
  virtual HRESULT GetStreamLatency(REFERENCE_TIME* latency) = 0;
  // When playing, the room left to write is GetBufferSize less this number: 1440 less 960 leaves
  // 480 frames.
  virtual HRESULT GetCurrentPadding(UINT32* frames) = 0;
  // S_FALSE brings the closest format, to be freed with CoTaskMemFree.
  virtual HRESULT IsFormatSupported(AUDCLNT_SHAREMODE mode, const WAVEFORMATEX* format,
                                    WAVEFORMATEX** closest) = 0;
  // Either pointer may be null if that value is not wanted.
  virtual HRESULT GetDevicePeriod(REFERENCE_TIME* default_period, REFERENCE_TIME* minimum) = 0;
  virtual HRESULT Start() = 0;
  virtual HRESULT Stop() = 0;
  virtual HRESULT Reset() = 0;
  virtual HRESULT SetEventHandle(HANDLE event) = 0;
  // As with Activate, the id and the pointer's type have to agree, and the caller releases the
  // service.
  virtual HRESULT GetService(const GUID& interface_id, void** service) = 0;
};

// When playing, the program sets it and the buffer's contents are ignored. When recording, it
// marks a packet taken while the endpoint was muted; the program should then treat the data as
// silence.
constexpr DWORD AUDCLNT_BUFFERFLAGS_SILENT = 2;

class IAudioRenderClient : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(15);

  // Every successful GetBuffer of one or more frames is to be followed by ReleaseBuffer before the
  // next one. The memory belongs to the stream and must not be used after that.
  virtual HRESULT GetBuffer(UINT32 frames, BYTE** data) = 0;
  // May be given fewer frames than were lent, and 0 to write nothing at all.
  virtual HRESULT ReleaseBuffer(UINT32 frames, DWORD flags) = 0;
};

class IAudioCaptureClient : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(16);

  // counter: the time of the packet's first sample, 100 ns.
  virtual HRESULT GetBuffer(BYTE** data, UINT32* frames, DWORD* flags, UINT64* position,
                            UINT64* counter) = 0;
  // Unlike when playing, frames has to equal the number that GetBuffer brought.
  virtual HRESULT ReleaseBuffer(UINT32 frames) = 0;
};

class IAudioClock : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(17);

  virtual HRESULT GetFrequency(UINT64* frequency) = 0;  // of the position's unit, in Hz
  // Position divided by frequency gives seconds: 24000 at a frequency of 48000 is half a second.
  // The counter is the time at which the position was read, and may be null.
  virtual HRESULT GetPosition(UINT64* position, UINT64* counter) = 0;
};

class IAudioEndpointVolume : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(18);

  // In decibels; a value outside the allowed range, or NaN, brings E_INVALIDARG.
  virtual HRESULT SetMasterVolumeLevel(float db, const GUID* context) = 0;
  virtual HRESULT GetMasterVolumeLevel(float* db) = 0;
  virtual HRESULT GetMasterVolumeLevelScalar(float* level) = 0;  // 0 to 1
  // Returns S_FALSE if the endpoint was already in the wanted state. That is a success, so test
  // with FAILED and not against S_OK.
  virtual HRESULT SetMute(BOOL mute, const GUID* context) = 0;
  virtual HRESULT GetMute(BOOL* mute) = 0;
  virtual HRESULT GetVolumeRange(float* minimum_db, float* maximum_db, float* step_db) = 0;
};

class ISimpleAudioVolume : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(19);

  virtual HRESULT GetMasterVolume(float* level) = 0;  // 0 to 1
};

class IAudioSessionManager : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(20);

  virtual HRESULT GetSimpleAudioVolume(const GUID* session, DWORD flags,
                                       ISimpleAudioVolume** volume) = 0;
};

// Without enumerators, but with a fixed underlying type, so every int32_t is a valid value and can
// be passed through.
enum AudioSessionState : int32_t {};
enum AudioSessionDisconnectReason : int32_t {};

class IAudioSessionEvents : public IUnknown {
 public:
  static constexpr GUID kId = InterfaceId(21);

  virtual HRESULT OnDisplayNameChanged(const WCHAR* name, const GUID* context) = 0;
  virtual HRESULT OnIconPathChanged(const WCHAR* path, const GUID* context) = 0;
  virtual HRESULT OnSimpleVolumeChanged(float volume, BOOL mute, const GUID* context) = 0;
  virtual HRESULT OnChannelVolumeChanged(DWORD channels, float* volumes, DWORD changed,
                                         const GUID* context) = 0;
  virtual HRESULT OnGroupingParamChanged(const GUID* parameter, const GUID* context) = 0;
  virtual HRESULT OnStateChanged(AudioSessionState state) = 0;
  virtual HRESULT OnSessionDisconnected(AudioSessionDisconnectReason reason) = 0;
};

}  // namespace OrvanRTC

#endif  // PLATFORM_CORE_AUDIO_H_
