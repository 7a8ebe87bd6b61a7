// What "./run call --help" explains.
#ifndef EXAMPLES_CALL_OPTIONS_H_
#define EXAMPLES_CALL_OPTIONS_H_

#include <map>
#include <string>
#include <utility>

#include "call_changes.h"
#include "call_video.h"

struct CallOptions {
  std::string in;
  std::string out = "call";
  std::string codec;         // empty: the engine's choice
  std::string profile_file;  // or empty
  std::string trace;         // a file; each user gets one with its number
  double seconds = 0;        // 0: until everybody has spoken
  double last = 0;           // s that are judged; 0: all
  bool is_twin = false;
  int users = 2;
  std::string video;   // WxH, "off", or empty for the default
  std::string film;    // a file
  std::string source;  // of user 1, user 2, ...; the last one holds for the rest
  CallChanges changes;
  // What --rate, --loss and --jitter say, by user.
  std::map<std::pair<uint32_t, std::string>, std::string> ways;
};

int Fail(const std::string& message);  // tells it; answers 1

// All these answer false once they have said what is wrong.
bool ReadOptions(int argc, char** argv, CallOptions* options);
// The ways become changes; a call of that length has to have room for all of them.
bool ReadChanges(double seconds, CallOptions* options);
bool ReadVideo(const CallOptions& options, const Film& film, VideoSettings* video);
bool ReadProfile(const CallOptions& options, std::string* profile);

#endif  // EXAMPLES_CALL_OPTIONS_H_
