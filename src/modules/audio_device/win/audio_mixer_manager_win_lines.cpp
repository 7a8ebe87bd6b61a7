// Which line of each mixer is the speaker's and which the microphone's. Drivers lay their mixers
// out in several ways, the recording side most of all.
#include <algorithm>

#include "modules/audio_device/win/audio_mixer_manager_win.h"
#include "system_wrappers/tracer.h"

namespace OrvanRTC {
namespace {

constexpr DWORD kMaxItems = 20;  // read from a control with several items

bool IsConnected(const MIXERLINEW& line) {
  return (line.fdwLine & MIXERLINE_LINEF_ACTIVE) && !(line.fdwLine & MIXERLINE_LINEF_DISCONNECTED);
}

}  // namespace

// source -1: the destination itself.
bool AudioMixerManager::GetLine(UINT mixer, DWORD destination, int source, MIXERLINEW* line) const {
  *line = {};
  line->cbStruct = sizeof(*line);
  line->dwDestination = destination;
  line->dwSource = static_cast<DWORD>(source);
  const DWORD way = source < 0 ? MIXER_GETLINEINFOF_DESTINATION : MIXER_GETLINEINFOF_SOURCE;
  const MMRESULT result = mixerGetLineInfoW(mixer, line, MIXER_OBJECTF_MIXER | way);
  if (result == MMSYSERR_NOERROR) return true;
  trace_.Warning("mixerGetLineInfo(MIXER_GETLINEINFOF_%s) failed (err=%d)",
                 source < 0 ? "DESTINATION" : "SOURCE", static_cast<int>(result));
  return false;
}

DWORD AudioMixerManager::CountDestinations(UINT mixer) const {
  MIXERCAPSW capabilities = {};
  const MMRESULT result = mixerGetDevCapsW(mixer, &capabilities, sizeof(capabilities));
  if (result != MMSYSERR_NOERROR) {
    trace_.Warning("mixerGetDevCaps() failed (err=%d)", static_cast<int>(result));
  } else if (capabilities.cDestinations == 0) {
    trace_.Error("invalid number of mixer destinations");
  }
  return capabilities.cDestinations;
}

bool AudioMixerManager::GetControls(UINT mixer, const MIXERLINEW& line, Controls* controls) const {
  controls->assign(std::max<size_t>(line.cControls, 1), MIXERCONTROLW());
  MIXERLINECONTROLSW request = {};
  request.cbStruct = sizeof(request);
  request.dwLineID = line.dwLineID;
  request.cControls = line.cControls;
  request.cbmxctrl = sizeof(MIXERCONTROLW);
  request.pamxctrl = controls->data();
  const MMRESULT result =
      mixerGetLineControlsW(mixer, &request, MIXER_OBJECTF_MIXER | MIXER_GETLINECONTROLSF_ALL);
  if (result == MMSYSERR_NOERROR) return true;
  controls->clear();
  trace_.Warning("mixerGetLineControls(MIXER_GETLINECONTROLSF_ALL) failed  (err=%d)",
                 static_cast<int>(result));
  return false;
}

// values: one, or kMaxItems for a control with several items.
int32_t AudioMixerManager::GetValue(HMIXEROBJ object, DWORD object_kind,
                                    const MIXERCONTROLW& control,
                                    MIXERCONTROLDETAILS_UNSIGNED* values) const {
  if (control.cMultipleItems > kMaxItems) {
    trace_.Warning("cMultipleItems > %d", static_cast<int>(kMaxItems));
  }
  MIXERCONTROLDETAILS details = {};
  details.cbStruct = sizeof(details);
  details.dwControlID = control.dwControlID;
  details.cChannels = 1;
  details.cMultipleItems = std::min(control.cMultipleItems, kMaxItems);
  details.cbDetails = sizeof(*values);
  details.paDetails = values;
  const MMRESULT result =
      mixerGetControlDetailsW(object, &details, object_kind | MIXER_GETCONTROLDETAILSF_VALUE);
  if (result == MMSYSERR_NOERROR) return 0;
  trace_.Warning("mixerGetControlDetails(MIXER_GETCONTROLDETAILSF_VALUE) failed (err=%d)",
                 static_cast<int>(result));
  return -1;
}

// Of several controls of a kind the last one counts.
void AudioMixerManager::StoreControls(const Controls& controls, bool boolean_boosts, Line* line) {
  for (const MIXERCONTROLW& control : controls) {
    switch (control.dwControlType) {
      case MIXERCONTROL_CONTROLTYPE_VOLUME:
        line->volume = control.dwControlID;
        break;
      case MIXERCONTROL_CONTROLTYPE_MUTE:
        line->mute = control.dwControlID;
        break;
      case MIXERCONTROL_CONTROLTYPE_BOOLEAN:
        if (!boolean_boosts) break;
        [[fallthrough]];
      case MIXERCONTROL_CONTROLTYPE_ONOFF:
      case MIXERCONTROL_CONTROLTYPE_LOUDNESS:
        line->boost = control.dwControlID;
        break;
      default:
        break;
    }
  }
}

int32_t AudioMixerManager::EnumerateAll() {
  const UINT mixers = mixerGetNumDevs();
  for (UINT mixer = 0; mixer < mixers; ++mixer) {
    const auto read_controls = [this, mixer](const MIXERLINEW& line) {
      Controls controls;
      if (line.cControls == 0 || !GetControls(mixer, line, &controls)) return;
      for (const MIXERCONTROLW& control : controls) {
        MIXERCONTROLDETAILS_UNSIGNED values[kMaxItems];
        GetValue(mixer, MIXER_OBJECTF_MIXER, control, values);
      }
    };
    const DWORD destinations = CountDestinations(mixer);
    for (DWORD destination = 0; destination < destinations; ++destination) {
      MIXERLINEW line;
      if (!GetLine(mixer, destination, -1, &line)) continue;
      read_controls(line);
      for (DWORD source = 0; source < line.cConnections; ++source) {
        MIXERLINEW source_line;
        if (GetLine(mixer, destination, static_cast<int>(source), &source_line)) {
          read_controls(source_line);
        }
      }
    }
  }
  return 0;
}

int32_t AudioMixerManager::EnumerateSpeakers() {
  std::lock_guard guard(*lock_);
  const UINT mixers = mixerGetNumDevs();
  if (mixers > kMaxMixers) return -1;
  speaker_.lines = {};
  for (UINT mixer = 0; mixer < mixers; ++mixer) FindSpeakerLine(mixer, &speaker_.lines[mixer]);
  if (std::any_of(speaker_.lines.begin(), speaker_.lines.end(),
                  [](const Line& line) { return line.valid; })) {
    return 0;
  }
  trace_.Warning("failed to locate any valid speaker line");
  return -1;
}

int32_t AudioMixerManager::EnumerateMicrophones() {
  std::lock_guard guard(*lock_);
  const UINT mixers = mixerGetNumDevs();
  if (mixers > kMaxMixers) return -1;
  microphone_.lines = {};
  for (UINT mixer = 0; mixer < mixers; ++mixer) {
    FindMicrophoneLine(mixer, &microphone_.lines[mixer]);
  }
  if (std::any_of(microphone_.lines.begin(), microphone_.lines.end(),
                  [](const Line& line) { return line.valid; })) {
    return 0;
  }
  trace_.Warning("failed to locate any valid microphone line");
  return -1;
}

void AudioMixerManager::FindSpeakerLine(UINT mixer, Line* line) const {
  const DWORD destinations = CountDestinations(mixer);
  for (DWORD i = 0; i < destinations; ++i) {
    MIXERLINEW destination;
    if (!GetLine(mixer, i, -1, &destination) || destination.cControls == 0 ||
        destination.cConnections == 0 || !IsConnected(destination) ||
        (destination.dwComponentType != MIXERLINE_COMPONENTTYPE_DST_SPEAKERS &&
         destination.dwComponentType != MIXERLINE_COMPONENTTYPE_DST_HEADPHONES)) {
      continue;
    }
    line->valid = true;
    Controls controls;
    if (GetControls(mixer, destination, &controls)) StoreControls(controls, false, line);
    line->boost.reset();
    return;
  }
}

void AudioMixerManager::FindMicrophoneLine(UINT mixer, Line* line) const {
  const DWORD destinations = CountDestinations(mixer);
  for (DWORD i = 0; i < destinations; ++i) {
    MIXERLINEW destination;
    if (!GetLine(mixer, i, -1, &destination) || destination.cConnections == 0 ||
        !IsConnected(destination) ||
        destination.dwComponentType != MIXERLINE_COMPONENTTYPE_DST_WAVEIN) {
      continue;
    }
    line->valid = true;
    if (FindMicrophoneControls(mixer, destination, line)) return;
  }
}

// False: this destination records from a line that is of no use.
bool AudioMixerManager::FindMicrophoneControls(UINT mixer, const MIXERLINEW& destination,
                                               Line* line) const {
  Controls controls;
  MIXERLINEW source;
  if (!GetControls(mixer, destination, &controls)) {
    for (DWORD i = 0; i < destination.cConnections; ++i) {
      if (GetLine(mixer, destination.dwDestination, static_cast<int>(i), &source) &&
          source.dwComponentType == MIXERLINE_COMPONENTTYPE_SRC_MICROPHONE &&
          GetControls(mixer, source, &controls)) {
        StoreControls(controls, false, line);
      }
    }
    return true;
  }

  const auto check_type = [this](const MIXERLINEW& checked, const char* relation) {
    if (checked.dwComponentType == MIXERLINE_COMPONENTTYPE_SRC_MICROPHONE) return;
    trace_.Warning("the %s (to be controlled) source is not a microphone type", relation);
  };
  if (controls.size() == 1 && controls[0].dwControlType == MIXERCONTROL_CONTROLTYPE_MUX) {
    DWORD selected = 0;
    if (!FindSelectedSource(mixer, controls[0], &selected)) {
      trace_.Error("failed to detect which source to control");
      return true;
    }
    if (!GetLine(mixer, destination.dwDestination, static_cast<int>(selected), &source) ||
        source.cControls == 0 || !IsConnected(source)) {
      return false;
    }
    check_type(source, "selected");
    if (GetControls(mixer, source, &controls)) StoreControls(controls, false, line);
  } else if (destination.cConnections == 1) {
    if (GetLine(mixer, destination.dwDestination, 0, &source)) check_type(source, "connected");
    StoreControls(controls, true, line);
  } else {
    trace_.Error("failed to locate valid microphone controls for this mixer");
  }
  return true;
}

// A mux lists the sources last first.
bool AudioMixerManager::FindSelectedSource(UINT mixer, const MIXERCONTROLW& mux,
                                           DWORD* source) const {
  MIXERCONTROLDETAILS_UNSIGNED items[kMaxItems] = {};
  if (GetValue(mixer, MIXER_OBJECTF_MIXER, mux, items) != 0) return false;
  const DWORD read = std::min(mux.cMultipleItems, kMaxItems);
  const auto* selected =
      std::find_if(items, items + read, [](const auto& item) { return item.dwValue != 0; });
  if (selected == items + read) return false;
  *source = mux.cMultipleItems - 1 - static_cast<DWORD>(selected - items);
  return true;
}

}  // namespace OrvanRTC
