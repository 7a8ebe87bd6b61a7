// The wave and mixer calls. Every MMRESULT is 0 on success.
#ifndef PLATFORM_WAVE_AUDIO_H_
#define PLATFORM_WAVE_AUDIO_H_

#include <atomic>

#include "platform/win_types.h"

namespace OrvanRTC {

using MMRESULT = UINT;
constexpr MMRESULT MMSYSERR_NOERROR = 0;
constexpr MMRESULT MMSYSERR_ERROR = 1;
constexpr MMRESULT MMSYSERR_BADDEVICEID = 2;
constexpr MMRESULT MMSYSERR_INVALHANDLE = 5;
// Answered when the endpoint has been invalidated, and by an open with WAVE_MAPPER when there is
// no default device.
constexpr MMRESULT MMSYSERR_NODRIVER = 6;
constexpr MMRESULT MMSYSERR_NOTSUPPORTED = 8;
constexpr MMRESULT MMSYSERR_INVALFLAG = 10;
constexpr MMRESULT MMSYSERR_INVALPARAM = 11;
constexpr MMRESULT WAVERR_BADFORMAT = 32;
// The header is still queued, or a close was tried with headers in the queue. A reset hands them
// back first.
constexpr MMRESULT WAVERR_STILLPLAYING = 33;
constexpr MMRESULT WAVERR_UNPREPARED = 34;
constexpr MMRESULT MIXERR_INVALLINE = 1024;
constexpr MMRESULT MIXERR_INVALCONTROL = 1025;

// Wave devices. A device index cast to a handle is taken by the calls on volumes and by messages.
struct WaveOutDevice;
struct WaveInDevice;
using HWAVEOUT = WaveOutDevice*;
using HWAVEIN = WaveInDevice*;

// Stands for the current default device in place of an index.
constexpr UINT WAVE_MAPPER = 0xFFFFFFFF;

constexpr DWORD CALLBACK_NULL = 0;
constexpr DWORD WAVE_FORMAT_QUERY = 0x0001;  // opens nothing
// Counts only together with WAVE_MAPPER: the default device for communications is taken instead of
// the one for the console.
constexpr DWORD WAVE_MAPPED_DEFAULT_COMMUNICATION_DEVICE = 0x0010;

// dwFormats holds both of these when the device runs at 48000 Hz and is 0 at other rates, which an
// open refuses.
constexpr DWORD WAVE_FORMAT_48M16 = 0x00004000;
constexpr DWORD WAVE_FORMAT_48S16 = 0x00008000;
constexpr DWORD WAVECAPS_VOLUME = 0x0004;
// Reported only for outputs with two channels.
constexpr DWORD WAVECAPS_LRVOLUME = 0x0008;

// The message's first parameter is the address of a buffer and the second its size in bytes. Ask
// for the size beforehand with the message below, which writes a DWORD to the first address and
// counts the terminating zero.
constexpr UINT DRV_QUERYFUNCTIONINSTANCEID = 2065;
constexpr UINT DRV_QUERYFUNCTIONINSTANCEIDSIZE = 2066;

// Includes the terminating zero, so a longer device name is cut to 31 characters.
constexpr int MAXPNAMELEN = 32;

struct WAVEOUTCAPSW {
  WORD wMid;
  WORD wPid;
  UINT vDriverVersion;
  WCHAR szPname[MAXPNAMELEN];
  DWORD dwFormats;
  WORD wChannels;
  WORD wReserved1;
  DWORD dwSupport;
};

struct WAVEINCAPSW {
  WORD wMid;
  WORD wPid;
  UINT vDriverVersion;
  WCHAR szPname[MAXPNAMELEN];
  DWORD dwFormats;
  WORD wChannels;
  WORD wReserved1;
};

// A header's flags go from 2 when prepared to 18 in the queue and 3 when handed back. As it stays
// prepared, it can be queued again straight away.
constexpr DWORD WHDR_DONE = 1;
constexpr DWORD WHDR_PREPARED = 2;
constexpr DWORD WHDR_INQUEUE = 16;

// The card owns a header from write or add until it is done or reset; meanwhile it writes the two
// atomic members, which the program may read.
struct WAVEHDR {
  // Must stay valid as long as WHDR_INQUEUE is set, as the card reads or writes it directly.
  char* lpData;
  DWORD dwBufferLength;
  // Grows while a recording fills the buffer. It is written before WHDR_DONE is set, so a program
  // that sees that flag reads the final count.
  std::atomic<DWORD> dwBytesRecorded;
  DWORD_PTR dwUser;
  std::atomic<DWORD> dwFlags;
  DWORD dwLoops;
};

constexpr UINT TIME_SAMPLES = 2;

struct MMTIME {
  // The position calls set this to TIME_SAMPLES themselves, whatever was asked for, and answer in
  // u.sample, in frames.
  UINT wType;
  union {
    DWORD ms;
    DWORD sample;
  } u;
};

PLATFORM_API UINT waveOutGetNumDevs();
PLATFORM_API MMRESULT waveOutGetDevCapsW(DWORD_PTR device, WAVEOUTCAPSW* capabilities, UINT size);
// The callback and instance parameters are ignored; a program learns of finished headers from
// dwFlags.
PLATFORM_API MMRESULT waveOutOpen(HWAVEOUT* wave, UINT device, const WAVEFORMATEX* format,
                                  DWORD_PTR callback, DWORD_PTR instance, DWORD flags);
// Fails while headers are queued, so waveOutReset comes first.
PLATFORM_API MMRESULT waveOutClose(HWAVEOUT wave);
PLATFORM_API MMRESULT waveOutGetID(HWAVEOUT wave, UINT* device);
PLATFORM_API MMRESULT waveOutPrepareHeader(HWAVEOUT wave, WAVEHDR* header, UINT size);
PLATFORM_API MMRESULT waveOutUnprepareHeader(HWAVEOUT wave, WAVEHDR* header, UINT size);
// The first write also starts the device and can block while a slow driver starts.
PLATFORM_API MMRESULT waveOutWrite(HWAVEOUT wave, WAVEHDR* header, UINT size);
PLATFORM_API MMRESULT waveOutReset(HWAVEOUT wave);
// Frames since the opening or the last reset. The count wraps at the endpoint's number of position
// bits.
PLATFORM_API MMRESULT waveOutGetPosition(HWAVEOUT wave, MMTIME* time, UINT size);
PLATFORM_API MMRESULT waveOutGetVolume(HWAVEOUT wave, DWORD* volume);  // low word left, high right
PLATFORM_API MMRESULT waveOutSetVolume(HWAVEOUT wave, DWORD volume);
PLATFORM_API MMRESULT waveOutMessage(HWAVEOUT wave, UINT message, DWORD_PTR first,
                                     DWORD_PTR second);

PLATFORM_API UINT waveInGetNumDevs();
PLATFORM_API MMRESULT waveInGetDevCapsW(DWORD_PTR device, WAVEINCAPSW* capabilities, UINT size);
PLATFORM_API MMRESULT waveInOpen(HWAVEIN* wave, UINT device, const WAVEFORMATEX* format,
                                 DWORD_PTR callback, DWORD_PTR instance, DWORD flags);
PLATFORM_API MMRESULT waveInClose(HWAVEIN wave);
PLATFORM_API MMRESULT waveInGetID(HWAVEIN wave, UINT* device);
PLATFORM_API MMRESULT waveInPrepareHeader(HWAVEIN wave, WAVEHDR* header, UINT size);
PLATFORM_API MMRESULT waveInUnprepareHeader(HWAVEIN wave, WAVEHDR* header, UINT size);
// May be called before waveInStart, so that the recording finds buffers waiting.
PLATFORM_API MMRESULT waveInAddBuffer(HWAVEIN wave, WAVEHDR* header, UINT size);
PLATFORM_API MMRESULT waveInStart(HWAVEIN wave);
// Hands back a partly filled header and leaves the others queued; waveInReset hands back all of
// them and sets the position to 0.
PLATFORM_API MMRESULT waveInStop(HWAVEIN wave);
PLATFORM_API MMRESULT waveInReset(HWAVEIN wave);
PLATFORM_API MMRESULT waveInGetPosition(HWAVEIN wave, MMTIME* time, UINT size);
PLATFORM_API MMRESULT waveInMessage(HWAVEIN wave, UINT message, DWORD_PTR first, DWORD_PTR second);

// Mixers. A mixer has destinations (speakers, the recording side), a destination has sources; each
// of these lines may have controls.
struct MixerDevice;
using HMIXER = MixerDevice*;
using HMIXEROBJ = DWORD_PTR;  // a mixer index, a device index or a handle, as the flags say

// The top bit tells a handle from an index: 0x10000000 goes with a wave output's index, 0x90000000
// with its handle.
constexpr DWORD MIXER_OBJECTF_MIXER = 0x00000000;
constexpr DWORD MIXER_OBJECTF_WAVEOUT = 0x10000000;
constexpr DWORD MIXER_OBJECTF_WAVEIN = 0x20000000;
constexpr DWORD MIXER_OBJECTF_HMIXER = 0x80000000;
constexpr DWORD MIXER_OBJECTF_HWAVEOUT = 0x90000000;
constexpr DWORD MIXER_OBJECTF_HWAVEIN = 0xA0000000;

constexpr DWORD MIXERLINE_LINEF_ACTIVE = 0x00000001;
constexpr DWORD MIXERLINE_LINEF_DISCONNECTED = 0x00008000;

// Destination types lie below 0x1000 and source types from there on, so one field can hold either.
constexpr DWORD MIXERLINE_COMPONENTTYPE_DST_UNDEFINED = 0;
constexpr DWORD MIXERLINE_COMPONENTTYPE_DST_SPEAKERS = 4;
constexpr DWORD MIXERLINE_COMPONENTTYPE_DST_HEADPHONES = 5;
constexpr DWORD MIXERLINE_COMPONENTTYPE_DST_WAVEIN = 7;
constexpr DWORD MIXERLINE_COMPONENTTYPE_SRC_UNDEFINED = 0x1000;
constexpr DWORD MIXERLINE_COMPONENTTYPE_SRC_MICROPHONE = 0x1003;

constexpr DWORD MIXERCONTROL_CONTROLTYPE_BOOLEAN = 0x20010000;
constexpr DWORD MIXERCONTROL_CONTROLTYPE_ONOFF = 0x20010001;
constexpr DWORD MIXERCONTROL_CONTROLTYPE_MUTE = 0x20010002;
constexpr DWORD MIXERCONTROL_CONTROLTYPE_LOUDNESS = 0x20010004;
constexpr DWORD MIXERCONTROL_CONTROLTYPE_VOLUME = 0x50030001;
constexpr DWORD MIXERCONTROL_CONTROLTYPE_MUX = 0x70010001;

constexpr DWORD MIXERCONTROL_CONTROLF_UNIFORM = 1;
constexpr DWORD MIXERCONTROL_CONTROLF_MULTIPLE = 2;

constexpr DWORD MIXER_GETLINEINFOF_DESTINATION = 0;
constexpr DWORD MIXER_GETLINEINFOF_SOURCE = 1;
constexpr DWORD MIXER_GETLINEINFOF_COMPONENTTYPE = 3;
constexpr DWORD MIXER_GETLINECONTROLSF_ALL = 0;
constexpr DWORD MIXER_GETLINECONTROLSF_ONEBYID = 1;
constexpr DWORD MIXER_GETLINECONTROLSF_ONEBYTYPE = 2;
constexpr DWORD MIXER_GETCONTROLDETAILSF_VALUE = 0;
constexpr DWORD MIXER_SETCONTROLDETAILSF_VALUE = 0;

struct MIXERCAPSW {
  WCHAR szPname[MAXPNAMELEN];
  DWORD cDestinations;
};

// As is usual on Windows, the caller sets cbStruct to the structure's size before the call.
struct MIXERLINEW {
  DWORD cbStruct;
  DWORD dwDestination;
  DWORD dwSource;
  DWORD dwLineID;
  DWORD fdwLine;
  DWORD dwComponentType;
  DWORD cChannels;
  DWORD cConnections;  // sources of a destination
  DWORD cControls;
};

struct MIXERCONTROLW {
  DWORD cbStruct;
  DWORD dwControlID;
  DWORD dwControlType;
  DWORD fdwControl;
  DWORD cMultipleItems;
  struct {
    DWORD dwMinimum;
    DWORD dwMaximum;
  } Bounds;
  struct {
    DWORD cSteps;
  } Metrics;
};

struct MIXERLINECONTROLSW {
  DWORD cbStruct;
  DWORD dwLineID;
  // The flags decide which member counts: dwControlID for ONEBYID, dwControlType for ONEBYTYPE.
  union {
    DWORD dwControlID;
    DWORD dwControlType;
  };
  DWORD cControls;
  DWORD cbmxctrl;
  // The caller's array, with cControls entries of cbmxctrl bytes.
  MIXERCONTROLW* pamxctrl;
};

// One value for one channel; one for each item of a multiple-item control.
struct MIXERCONTROLDETAILS_UNSIGNED {
  DWORD dwValue;
};

struct MIXERCONTROLDETAILS {
  DWORD cbStruct;
  DWORD dwControlID;
  DWORD cChannels;
  DWORD cMultipleItems;
  // The size of one entry, not of the array: a stereo volume has cChannels 2 and two entries of 4
  // bytes.
  DWORD cbDetails;
  void* paDetails;
};

PLATFORM_API UINT mixerGetNumDevs();
PLATFORM_API MMRESULT mixerGetDevCapsW(DWORD_PTR mixer, MIXERCAPSW* capabilities, UINT size);
PLATFORM_API MMRESULT mixerOpen(HMIXER* mixer, DWORD_PTR object, DWORD_PTR callback,
                                DWORD_PTR instance, DWORD flags);
PLATFORM_API MMRESULT mixerClose(HMIXER mixer);
PLATFORM_API MMRESULT mixerGetID(HMIXEROBJ object, UINT* mixer, DWORD flags);
PLATFORM_API MMRESULT mixerGetLineInfoW(HMIXEROBJ object, MIXERLINEW* line, DWORD flags);
PLATFORM_API MMRESULT mixerGetLineControlsW(HMIXEROBJ object, MIXERLINECONTROLSW* controls,
                                            DWORD flags);
PLATFORM_API MMRESULT mixerGetControlDetailsW(HMIXEROBJ object, MIXERCONTROLDETAILS* details,
                                              DWORD flags);
PLATFORM_API MMRESULT mixerSetControlDetails(HMIXEROBJ object, MIXERCONTROLDETAILS* details,
                                             DWORD flags);

}  // namespace OrvanRTC

#endif  // PLATFORM_WAVE_AUDIO_H_
