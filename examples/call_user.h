// One user of a call: an engine, its devices, and the host program between engine and network.
// Whoever writes a host of their own begins here.
#ifndef EXAMPLES_CALL_USER_H_
#define EXAMPLES_CALL_USER_H_

#include <cstdint>
#include <string>

#include "simulated_network.h"
#include "wav_file.h"

struct CallUser {
  uint32_t uid;
  std::string profile;  // JSON; "{}" is the default
  std::string codec;    // what the profile asks for; empty when that is the engine's choice
  std::string trace;    // a file for what the engine reports, or empty
  Sound said;           // as long as the call
};

struct CallReport {
  bool ok;
  double begin;  // seconds on the machine's clock when the first sample was said and heard
  int32_t packets_sent, bytes_sent, payload_type;
  int32_t packets_lost, packets_late;  // of all the others
  double processor_share;              // of one core
};

// Takes part in the call and returns when everything was said.
CallReport TakePart(const CallUser& user, const NetworkSocket& network, Sound* heard);

#endif  // EXAMPLES_CALL_USER_H_
