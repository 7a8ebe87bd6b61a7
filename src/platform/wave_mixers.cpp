/*
 * Answers the system's mixer calls from the state of the simulated machine. FindMixer turns an
 * object and its flags into a mixer number, WithLines builds that mixer's list of entries under
 * the machine's lock, and an action then searches, describes or changes them. An entry pairs a
 * line with at most one control, and its position in the list is the control id. Entries come from
 * a table that a test has set or, while that is empty, afresh from the endpoints, so a change must
 * be written back to its origin and not to the list.
 */
#include "platform/wave_mixers.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <string>
#include <vector>

#include "platform/wave_audio.h"
#include "platform/wave_devices.h"

namespace OrvanRTC {

// An open mixer, whose address is the handle that the caller holds. It keeps only the number, so
// WithLines checks on each use that such a mixer still exists.
struct MixerDevice {
  int mixer;
};

namespace {

// SetMixerLines accepts the range from kOther to kMicrophone, so these two must stay first and
// last.
enum Kind { kOther, kSpeakers, kHeadphones, kWaveIn, kMicrophone };
// The values index the table in ControlType, so both must keep the same order.
enum Control { kNone, kVolume, kMute, kOnOff, kLoudness, kBoolean, kMux };

constexpr int kVolumeMaximum = 65535;
constexpr DWORD kVolumeSteps = 255;

// Both are guarded by the machine's lock, and never destroyed: threads may still call while the
// process ends.
auto& set_lines = *new std::vector<SimMixerLine>;  // by a test; empty: the endpoints' own
// Held by pointer, because the handles are addresses and must not move when the vector grows.
auto& open_mixers = *new std::vector<std::unique_ptr<MixerDevice>>;

const std::vector<std::shared_ptr<Endpoint>>& Endpoints() { return SoundMachine::Get().endpoints; }

// The controls that act on an endpoint itself.
std::vector<SimMixerLine> EndpointLines(int mixer) {
  const Endpoint& endpoint = *Endpoints()[static_cast<size_t>(mixer)];
  // An index into kStates of Describe: 1 is active, 2 is active but disconnected.
  const int state = endpoint.state == SIM_ACTIVE ? 1 : 2;
  // With a flat volume the least value equals the greatest, so mixerSetControlDetails accepts
  // nothing but 65535.
  const int least = endpoint.faults.flat_volume ? kVolumeMaximum : 0;
  // Rounds to the nearest step: a level of 0.5 is 32767.5 and becomes 32768.
  const int volume = static_cast<int>(std::lrintf(endpoint.Level() * kVolumeMaximum));
  std::vector<SimMixerLine> lines;
  const auto add = [&](int source, int kind) {
    lines.push_back({mixer, 0, source, kind, state, kVolume, least, kVolumeMaximum, volume});
    lines.push_back({mixer, 0, source, kind, state, kMute, 0, 1, endpoint.mute});
  };
  // The order of the entries fixes the control ids. Playback has volume 0 and mute 1; capture has
  // volume 0, mute 1 and boost 2 on the destination, then 3, 4 and 5 for the same on the
  // microphone.
  add(-1, endpoint.capture ? kWaveIn : kSpeakers);
  if (!endpoint.capture) {
    // A source without controls. It still takes id 2, and it makes the speakers report one
    // connection.
    lines.push_back({mixer, 0, 0, kOther, state, kNone, 0, 0, 0});
    return lines;
  }
  // This switch and the one on the microphone show the same field, so setting either changes both.
  lines.push_back({mixer, 0, -1, kWaveIn, state, kOnOff, 0, 1, endpoint.boost});
  add(0, kMicrophone);
  lines.push_back({mixer, 0, 0, kMicrophone, state, kOnOff, 0, 1, endpoint.boost});
  return lines;
}

// With a set table this is the highest mixer number plus one, so gaps count too: a table for mixer
// 3 alone gives 4 mixers, three of them without lines.
int CountMixers() {
  if (set_lines.empty()) return static_cast<int>(Endpoints().size());
  int count = 0;
  for (const SimMixerLine& line : set_lines) count = std::max(count, line.mixer + 1);
  return count;
}

// In the order of their control ids.
std::vector<SimMixerLine> LinesOf(int mixer) {
  if (set_lines.empty()) return EndpointLines(mixer);
  std::vector<SimMixerLine> lines;
  // Keeps the order of the table, which SetLine relies on to find the same entry by its id.
  std::copy_if(set_lines.begin(), set_lines.end(), std::back_inserter(lines),
               [mixer](const SimMixerLine& line) { return line.mixer == mixer; });
  return lines;
}

// With a table that a test has set, the n-th device of a direction belongs to the n-th mixer that
// has a line for it.
int MixerOfEndpoint(const std::shared_ptr<Endpoint>& endpoint) {
  if (!endpoint) return -1;
  const auto index_in = [&endpoint](const auto& list) {
    // An endpoint that is not in the list gives the list's length. Without a set table that equals
    // CountMixers, and WithLines turns it away.
    return static_cast<int>(std::find(list.begin(), list.end(), endpoint) - list.begin());
  };
  if (set_lines.empty()) return index_in(Endpoints());
  int left = index_in(SoundMachine::Get().Active(endpoint->capture));
  for (int mixer = 0; mixer < CountMixers(); ++mixer) {
    const auto lines = LinesOf(mixer);
    const bool fits = std::any_of(lines.begin(), lines.end(), [&](const SimMixerLine& line) {
      return line.source < 0 &&
             (endpoint->capture ? line.kind == kWaveIn
                                : line.kind == kSpeakers || line.kind == kHeadphones);
    });
    // The count drops only at mixers that fit. For the second active device it starts at 1, the
    // first fitting mixer takes it to 0, and the next one is returned.
    if (fits && left-- == 0) return mixer;
  }
  return -1;
}

// The top four bits of the flags say what the object is: a mixer number, an open mixer, or a wave
// device by number or by open handle. Gives -1 when nothing matches. Needs the machine's lock,
// since it reads the open mixers and the endpoints.
int FindMixer(HMIXEROBJ object, DWORD flags) {
  switch (flags & 0xF0000000) {
    case MIXER_OBJECTF_MIXER:
      // Compared before the cast to int, so that a large value is not cut down to a valid number.
      return object < static_cast<HMIXEROBJ>(CountMixers()) ? static_cast<int>(object) : -1;
    case MIXER_OBJECTF_HMIXER:
      for (const auto& open : open_mixers) {
        // The object is only compared with the addresses of open mixers and not followed, so an
        // unknown value ends in -1.
        if (reinterpret_cast<HMIXEROBJ>(open.get()) == object) return open->mixer;
      }
      return -1;
    case MIXER_OBJECTF_WAVEOUT:
      return MixerOfEndpoint(WaveEndpoint(false, object));
    case MIXER_OBJECTF_WAVEIN:
      return MixerOfEndpoint(WaveEndpoint(true, object));
    case MIXER_OBJECTF_HWAVEOUT:
      return MixerOfEndpoint(EndpointOfOpenWave(false, object));
    case MIXER_OBJECTF_HWAVEIN:
      return MixerOfEndpoint(EndpointOfOpenWave(true, object));
    default:
      return -1;
  }
}

// Runs an action on the lines of a mixer, under the machine's lock.
template <typename Action>
MMRESULT WithLines(HMIXEROBJ object, DWORD flags, Action action) {
  std::lock_guard guard(SoundMachine::Get().lock);
  const int mixer = FindMixer(object, flags);
  if (mixer < 0 || mixer >= CountMixers()) return MMSYSERR_BADDEVICEID;  // it may be gone by now
  // Only mixers made from endpoints have an endpoint to ask, and the range check above must come
  // first because the number is used as an index. Results other than E_FAIL do not stop the call.
  if (set_lines.empty() && Endpoints()[static_cast<size_t>(mixer)]->BeginCall(nullptr) == E_FAIL) {
    return MMSYSERR_ERROR;
  }
  // The action gets a temporary list and runs with the lock still held.
  return action(mixer, LinesOf(mixer));
}

// The source plus one goes in the upper 16 bits and the destination in the lower. A destination
// line has source -1 and so 0 above; source 2 of destination 1 gives 0x30001. The limit of 1000 in
// SetMixerLines keeps both parts within their halves.
DWORD LineId(const SimMixerLine& line) {
  return static_cast<DWORD>(line.source + 1) << 16 | static_cast<DWORD>(line.destination);
}

// The same kind reads differently on each side: a microphone has a type only as a source, while
// speakers, headphones and wave-in have one only as destinations. Other pairs are undefined.
DWORD ComponentType(const SimMixerLine& line) {
  if (line.source >= 0) {
    return line.kind == kMicrophone ? MIXERLINE_COMPONENTTYPE_SRC_MICROPHONE
                                    : MIXERLINE_COMPONENTTYPE_SRC_UNDEFINED;
  }
  switch (line.kind) {
    case kSpeakers:
      return MIXERLINE_COMPONENTTYPE_DST_SPEAKERS;
    case kHeadphones:
      return MIXERLINE_COMPONENTTYPE_DST_HEADPHONES;
    case kWaveIn:
      return MIXERLINE_COMPONENTTYPE_DST_WAVEIN;
    default:
      return MIXERLINE_COMPONENTTYPE_DST_UNDEFINED;
  }
}

DWORD ControlType(const SimMixerLine& line) {
  constexpr DWORD kTypes[] = {0,
                              MIXERCONTROL_CONTROLTYPE_VOLUME,
                              MIXERCONTROL_CONTROLTYPE_MUTE,
                              MIXERCONTROL_CONTROLTYPE_ONOFF,
                              MIXERCONTROL_CONTROLTYPE_LOUDNESS,
                              MIXERCONTROL_CONTROLTYPE_BOOLEAN,
                              MIXERCONTROL_CONTROLTYPE_MUX};
  return kTypes[line.control];
}

// Entries with the same source and destination are one line, so its controls are counted over the
// whole list. Only a destination counts connections, as its highest source number plus one. The
// destination of a capture endpoint gets 1 connection and 3 controls, its microphone 0 and 3.
void Describe(const SimMixerLine& line, const std::vector<SimMixerLine>& all, MIXERLINEW* info) {
  int sources = 0;
  DWORD controls = 0;
  for (const SimMixerLine& other : all) {
    if (other.destination != line.destination) continue;
    if (line.source < 0) sources = std::max(sources, other.source + 1);
    if (other.source == line.source && other.control != kNone) ++controls;
  }
  info->dwDestination = static_cast<DWORD>(line.destination);
  // For a destination, -1 becomes 0xFFFFFFFF.
  info->dwSource = static_cast<DWORD>(line.source);
  info->dwLineID = LineId(line);
  constexpr DWORD kStates[] = {0, MIXERLINE_LINEF_ACTIVE,
                               MIXERLINE_LINEF_ACTIVE | MIXERLINE_LINEF_DISCONNECTED};
  info->fdwLine = kStates[line.state];
  info->dwComponentType = ComponentType(line);
  info->cChannels = 1;
  info->cConnections = static_cast<DWORD>(sources);
  info->cControls = controls;
}

// For a mux the maximum is the number of items, and each item is a value from 0 to 1: a maximum of
// 4 gives 4 items with bounds 0 and 1. Other controls show their own bounds.
void Describe(const SimMixerLine& line, size_t id, MIXERCONTROLW* control) {
  const bool mux = line.control == kMux;
  *control = {};
  control->cbStruct = sizeof(MIXERCONTROLW);
  control->dwControlID = static_cast<DWORD>(id);
  control->dwControlType = ControlType(line);
  control->fdwControl = MIXERCONTROL_CONTROLF_UNIFORM | (mux ? MIXERCONTROL_CONTROLF_MULTIPLE : 0);
  control->cMultipleItems = mux ? static_cast<DWORD>(line.maximum) : 0;
  control->Bounds.dwMinimum = mux ? 0 : static_cast<DWORD>(line.minimum);
  control->Bounds.dwMaximum = mux ? 1 : static_cast<DWORD>(line.maximum);
  control->Metrics.cSteps = line.control == kVolume ? kVolumeSteps : 0;
}

// Where the value of a set table is kept, or null.
SimMixerLine* SetLine(int mixer, DWORD id) {
  for (SimMixerLine& line : set_lines) {
    // The id counts down only on entries of this mixer, because the first test fails for the
    // others.
    if (line.mixer == mixer && id-- == 0) return &line;
  }
  return nullptr;
}

// The reverse of EndpointLines: 65535 becomes level 1.0, and non-zero switches mute or boost on.
// Other controls change nothing.
void SetEndpoint(int mixer, int control, int value) {
  Endpoint& endpoint = *Endpoints()[static_cast<size_t>(mixer)];
  if (control == kVolume) endpoint.SetLevel(static_cast<float>(value) / kVolumeMaximum);
  if (control == kMute) endpoint.mute = value != 0;
  if (control == kOnOff) endpoint.boost = value != 0;
}

MMRESULT CheckDetails(const std::vector<SimMixerLine>& lines, int mixer,
                      const MIXERCONTROLDETAILS& details) {
  // Must pass before the callers use the id as an index.
  if (details.dwControlID >= lines.size()) return MIXERR_INVALCONTROL;
  if (details.cChannels != 1 || !details.paDetails ||
      details.cbDetails != sizeof(MIXERCONTROLDETAILS_UNSIGNED)) {
    return MMSYSERR_INVALPARAM;
  }
  // The mixers of a set table need not match any endpoint, so the tests below, which index the
  // endpoints, apply only without one.
  if (!set_lines.empty()) return MMSYSERR_NOERROR;
  const Endpoint& endpoint = *Endpoints()[static_cast<size_t>(mixer)];
  // An inactive endpoint still lists its lines and controls, but their values can be neither read
  // nor set.
  if (endpoint.state != SIM_ACTIVE) return MMSYSERR_NODRIVER;
  // This fault refuses all controls of the endpoint, not just the volume.
  return endpoint.faults.no_volume ? MMSYSERR_NOTSUPPORTED : MMSYSERR_NOERROR;
}

}  // namespace

// Takes all lines or none: one bad line leaves the old table in place and returns false. The
// ranges matter later, since state and control index fixed tables and source and destination are
// packed into line ids.
bool SetMixerLines(const SimMixerLine* lines, int count) {
  const bool good = std::all_of(lines, lines + count, [](const SimMixerLine& line) {
    return line.mixer >= 0 && line.mixer < 1000 && line.destination >= 0 &&
           line.destination < 1000 && line.source >= -1 && line.source < 1000 &&
           line.kind >= kOther && line.kind <= kMicrophone && line.state >= 0 && line.state <= 2 &&
           line.control >= kNone && line.control <= kMux && line.minimum <= line.maximum;
  });
  if (good) set_lines.assign(lines, lines + count);
  return good;
}

UINT mixerGetNumDevs() {
  std::lock_guard guard(SoundMachine::Get().lock);
  return static_cast<UINT>(CountMixers());
}

MMRESULT mixerGetDevCapsW(DWORD_PTR mixer, MIXERCAPSW* capabilities, UINT size) {
  if (!capabilities || size < sizeof(MIXERCAPSW)) return MMSYSERR_INVALPARAM;
  return WithLines(mixer, MIXER_OBJECTF_MIXER, [&](int index, const auto& lines) {
    *capabilities = {};
    const std::u16string name =
        set_lines.empty() ? Endpoints()[static_cast<size_t>(index)]->name : u"Mixer";
    // Copies at most MAXPNAMELEN - 1 characters and adds no terminator; the cleared structure
    // supplies it.
    name.copy(capabilities->szPname, MAXPNAMELEN - 1);
    for (const SimMixerLine& line : lines) {
      capabilities->cDestinations =
          std::max(capabilities->cDestinations, static_cast<DWORD>(line.destination) + 1);
    }
    return MMSYSERR_NOERROR;
  });
}

MMRESULT mixerOpen(HMIXER* mixer, DWORD_PTR object, DWORD_PTR, DWORD_PTR, DWORD flags) {
  if (!mixer) return MMSYSERR_INVALPARAM;
  return WithLines(object, flags, [mixer](int index, const auto&) {
    open_mixers.push_back(std::make_unique<MixerDevice>(MixerDevice{index}));
    *mixer = open_mixers.back().get();
    return MMSYSERR_NOERROR;
  });
}

// Does not go through WithLines, so a handle can still be closed after its mixer is gone.
MMRESULT mixerClose(HMIXER mixer) {
  std::lock_guard guard(SoundMachine::Get().lock);
  const auto erased =
      std::erase_if(open_mixers, [mixer](const auto& open) { return open.get() == mixer; });
  return erased > 0 ? MMSYSERR_NOERROR : MMSYSERR_INVALHANDLE;
}

MMRESULT mixerGetID(HMIXEROBJ object, UINT* mixer, DWORD flags) {
  if (!mixer) return MMSYSERR_INVALPARAM;
  return WithLines(object, flags, [mixer](int index, const auto&) {
    *mixer = static_cast<UINT>(index);
    return MMSYSERR_NOERROR;
  });
}

MMRESULT mixerGetLineInfoW(HMIXEROBJ object, MIXERLINEW* line, DWORD flags) {
  if (!line || line->cbStruct < sizeof(MIXERLINEW)) return MMSYSERR_INVALPARAM;
  return WithLines(object, flags, [&](int, const std::vector<SimMixerLine>& lines) {
    // The query is read from the structure that also takes the answer, so Describe may write to it
    // only after the search has ended.
    const auto wanted = [&](const SimMixerLine& candidate) {
      switch (flags & 0xF) {
        case MIXER_GETLINEINFOF_DESTINATION:
          return candidate.source < 0 &&
                 static_cast<DWORD>(candidate.destination) == line->dwDestination;
        case MIXER_GETLINEINFOF_SOURCE:
          return candidate.source >= 0 && static_cast<DWORD>(candidate.source) == line->dwSource &&
                 static_cast<DWORD>(candidate.destination) == line->dwDestination;
        case MIXER_GETLINEINFOF_COMPONENTTYPE:
          return ComponentType(candidate) == line->dwComponentType;
        default:
          return false;
      }
    };
    // Several entries can belong to the wanted line; the first one stands for it.
    const auto found = std::find_if(lines.begin(), lines.end(), wanted);
    if (found == lines.end()) return MIXERR_INVALLINE;
    Describe(*found, lines, line);
    return MMSYSERR_NOERROR;
  });
}

MMRESULT mixerGetLineControlsW(HMIXEROBJ object, MIXERLINECONTROLSW* controls, DWORD flags) {
  if (!controls || !controls->pamxctrl || controls->cbmxctrl < sizeof(MIXERCONTROLW)) {
    return MMSYSERR_INVALPARAM;
  }
  return WithLines(object, flags, [&](int, const std::vector<SimMixerLine>& lines) {
    const DWORD way = flags & 0xF;
    // A query for all controls fills as many places as the caller states; the other queries look
    // for one.
    const DWORD room = way == MIXER_GETLINECONTROLSF_ALL ? controls->cControls : 1;
    DWORD found = 0;
    for (size_t id = 0; id < lines.size() && found < room; ++id) {
      if (lines[id].control == kNone) continue;
      const bool wanted = way == MIXER_GETLINECONTROLSF_ONEBYID
                              ? id == controls->dwControlID
                              : LineId(lines[id]) == controls->dwLineID &&
                                    (way == MIXER_GETLINECONTROLSF_ALL ||
                                     ControlType(lines[id]) == controls->dwControlType);
      if (!wanted) continue;
      // A query by id needs no line id from the caller and hands back the one it found.
      if (way == MIXER_GETLINECONTROLSF_ONEBYID) controls->dwLineID = LineId(lines[id]);
      Describe(lines[id], id, &controls->pamxctrl[found++]);
    }
    // Each place must be filled. For a line with 3 controls, asking for 3 succeeds, 2 gives the
    // first two, and 4 or 0 fails.
    return found == room && found > 0 ? MMSYSERR_NOERROR : MIXERR_INVALCONTROL;
  });
}

MMRESULT mixerGetControlDetailsW(HMIXEROBJ object, MIXERCONTROLDETAILS* details, DWORD flags) {
  if (!details) return MMSYSERR_INVALPARAM;
  return WithLines(object, flags, [&](int mixer, const std::vector<SimMixerLine>& lines) {
    const MMRESULT checked = CheckDetails(lines, mixer, *details);
    if (checked != MMSYSERR_NOERROR) return checked;
    const SimMixerLine& line = lines[details->dwControlID];
    auto* values = static_cast<MIXERCONTROLDETAILS_UNSIGNED*>(details->paDetails);
    if (line.control != kMux) {
      values->dwValue = static_cast<DWORD>(line.value);
      return MMSYSERR_NOERROR;
    }
    const DWORD items = std::min(details->cMultipleItems, static_cast<DWORD>(line.maximum));
    // One value for each item, 1 for the chosen one: value 2 of 4 items gives 0, 0, 1, 0. The
    // caller's array needs room for the cMultipleItems it states.
    for (DWORD i = 0; i < items; ++i) values[i].dwValue = i == static_cast<DWORD>(line.value);
    return MMSYSERR_NOERROR;
  });
}

MMRESULT mixerSetControlDetails(HMIXEROBJ object, MIXERCONTROLDETAILS* details, DWORD flags) {
  if (!details) return MMSYSERR_INVALPARAM;
  return WithLines(object, flags, [&](int mixer, const std::vector<SimMixerLine>& lines) {
    const MMRESULT checked = CheckDetails(lines, mixer, *details);
    if (checked != MMSYSERR_NOERROR) return checked;
    const SimMixerLine& line = lines[details->dwControlID];
    if (line.control == kMux) return MMSYSERR_NOTSUPPORTED;
    const DWORD value = static_cast<MIXERCONTROLDETAILS_UNSIGNED*>(details->paDetails)->dwValue;
    if (value < static_cast<DWORD>(line.minimum) || value > static_cast<DWORD>(line.maximum)) {
      return MMSYSERR_INVALPARAM;
    }
    // The id has passed CheckDetails, so null here means that no table is set and the value
    // belongs to the endpoint.
    if (SimMixerLine* kept = SetLine(mixer, details->dwControlID)) {
      kept->value = static_cast<int>(value);
    } else {
      SetEndpoint(mixer, line.control, static_cast<int>(value));
    }
    return MMSYSERR_NOERROR;
  });
}

}  // namespace OrvanRTC
