// One user of a call: an engine, its devices, and the host program between engine and network.
// Whoever writes a host of their own begins here.
#ifndef EXAMPLES_CALL_USER_H_
#define EXAMPLES_CALL_USER_H_

#include <cstdint>
#include <functional>
#include <string>

#include "call_changes.h"
#include "call_video.h"
#include "simulated_network.h"
#include "wav_file.h"

struct CallUser {
  uint32_t uid;
  std::string profile;  // JSON; "{}" is the default
  std::string codec;    // what the profile asks for; empty when that is the engine's choice
  std::string trace;    // a file for what the engine reports, or empty
  Sound said;           // as long as the call
  VideoSettings video;
  std::string folder;  // for what was seen
  Stay stay;           // who comes back does so as another process, which waits until then
  // Returns when everybody can, with the moment at which all begin: seconds on the machine's clock.
  std::function<double()> wait_for_others;
};

struct CallReport {
  char problem[400];  // why this user could not take part; empty when all went well
  double begin;       // seconds on the machine's clock when the first sample was said and heard
  int32_t packets_sent, bytes_sent, payload_type;
  int32_t packets_late;    // of all the others, after their time and still of use
  double missing_percent;  // of the others' sound, not there when it was due; negative: not known
  double settled_missing_percent;  // the same without the first five seconds
  double processor_share;          // of one core
  VideoReport video;
};

// Takes part in the call and returns when everything was said. Pictures have a network of their
// own.
CallReport TakePart(const CallUser& user, const NetworkSocket& network,
                    const NetworkSocket& video_network, Sound* heard);

#endif  // EXAMPLES_CALL_USER_H_
