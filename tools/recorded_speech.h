// Recorded voices for tests, table generators and the example call: 16 kHz, mono, from the speech
// packages that "./run setup" installs.
#ifndef TOOLS_RECORDED_SPEECH_H_
#define TOOLS_RECORDED_SPEECH_H_

#include <cstdint>
#include <string>
#include <vector>

namespace OrvanRTC {

constexpr int kRecordedSpeechRateHz = 16000;

// The paths of one language's recordings ("en", "es", "fr", "it" or "ru") in the order of their
// names, without the silent ones. English and Spanish are the same woman; Italian is a man.
std::vector<std::string> RecordingPaths(const std::string& language);

// The samples of one recording; ends the program with a message when it cannot be read.
std::vector<int16_t> ReadRecording(const std::string& path);

// The first seconds of one language's recordings, joined.
std::vector<int16_t> RecordedSpeech(const std::string& language, double seconds);

}  // namespace OrvanRTC

#endif  // TOOLS_RECORDED_SPEECH_H_
