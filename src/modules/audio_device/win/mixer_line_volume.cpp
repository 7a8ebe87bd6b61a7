#include "modules/audio_device/win/mixer_line_volume.h"

#include <algorithm>

namespace OrvanRTC {

bool MixerLineVolume::Open(uint32_t device_index, int32_t kind) {
  Close();
  if (kind != kCapture && kind != kRender) return false;
  const DWORD object_kind = kind == kCapture ? MIXER_OBJECTF_WAVEIN : MIXER_OBJECTF_WAVEOUT;
  if (mixerOpen(&mixer_, device_index, 0, 0, object_kind) != MMSYSERR_NOERROR) return false;
  kind_ = kind;
  return true;
}

void MixerLineVolume::Close() {
  if (mixer_) mixerClose(mixer_);
  mixer_ = nullptr;
  kind_ = kNone;
}

bool MixerLineVolume::FindDestination(MIXERLINEW* line) const {
  if (!mixer_) return false;
  *line = {};
  line->cbStruct = sizeof(*line);
  line->dwComponentType =
      kind_ == kCapture ? MIXERLINE_COMPONENTTYPE_DST_WAVEIN : MIXERLINE_COMPONENTTYPE_DST_SPEAKERS;
  return mixerGetLineInfoW(object(), line,
                           MIXER_OBJECTF_HMIXER | MIXER_GETLINEINFOF_COMPONENTTYPE) ==
         MMSYSERR_NOERROR;
}

bool MixerLineVolume::FindControl(const MIXERLINEW& line, MIXERCONTROLW* control) const {
  MIXERLINECONTROLSW controls = {};
  controls.cbStruct = sizeof(controls);
  controls.dwLineID = line.dwLineID;
  controls.dwControlType = MIXERCONTROL_CONTROLTYPE_VOLUME;
  controls.cControls = 1;
  controls.cbmxctrl = sizeof(*control);
  controls.pamxctrl = control;
  return mixerGetLineControlsW(object(), &controls,
                               MIXER_OBJECTF_HMIXER | MIXER_GETLINECONTROLSF_ONEBYTYPE) ==
             MMSYSERR_NOERROR &&
         control->Bounds.dwMaximum > control->Bounds.dwMinimum;
}

namespace {

MIXERCONTROLDETAILS OneValue(const MIXERCONTROLW& control, MIXERCONTROLDETAILS_UNSIGNED* value) {
  return {sizeof(MIXERCONTROLDETAILS), control.dwControlID, 1, 0, sizeof(*value), value};
}

}  // namespace

int32_t MixerLineVolume::GetVolume() const {
  MIXERLINEW line;
  if (!FindDestination(&line)) return -1;
  if (kind_ == kCapture) {
    // The microphone among the sources; without one the last source counts.
    const DWORD destination = line.dwDestination;
    const DWORD sources = line.cConnections;
    for (DWORD i = 0; i < sources; ++i) {
      line.dwDestination = destination;
      line.dwSource = i;
      if (mixerGetLineInfoW(object(), &line, MIXER_OBJECTF_HMIXER | MIXER_GETLINEINFOF_SOURCE) !=
          MMSYSERR_NOERROR) {
        return -1;
      }
      if (line.dwComponentType == MIXERLINE_COMPONENTTYPE_SRC_MICROPHONE) break;
    }
  }
  MIXERCONTROLW control;
  if (!FindControl(line, &control)) return -1;
  MIXERCONTROLDETAILS_UNSIGNED value = {};
  MIXERCONTROLDETAILS details = OneValue(control, &value);
  if (mixerGetControlDetailsW(object(), &details,
                              MIXER_OBJECTF_HMIXER | MIXER_GETCONTROLDETAILSF_VALUE) !=
      MMSYSERR_NOERROR) {
    return -1;
  }
  const int64_t range = int64_t{control.Bounds.dwMaximum} - control.Bounds.dwMinimum;
  return static_cast<int32_t>((int64_t{value.dwValue} - control.Bounds.dwMinimum) * 100 / range);
}

bool MixerLineVolume::SetVolume(uint32_t percent) const {
  MIXERLINEW line;
  MIXERCONTROLW control;
  if (!FindDestination(&line) || !FindControl(line, &control)) return false;
  const uint64_t range = control.Bounds.dwMaximum - control.Bounds.dwMinimum;
  MIXERCONTROLDETAILS_UNSIGNED value = {
      static_cast<DWORD>(std::min(percent, 100u) * range / 100 + control.Bounds.dwMinimum)};
  MIXERCONTROLDETAILS details = OneValue(control, &value);
  return mixerSetControlDetails(object(), &details,
                                MIXER_OBJECTF_HMIXER | MIXER_SETCONTROLDETAILSF_VALUE) ==
         MMSYSERR_NOERROR;
}

}  // namespace OrvanRTC
