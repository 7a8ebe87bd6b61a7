// write_sentence OUT.wav [RECORDING]: one recorded sentence as a WAV file, for the example call.
#include <cstdio>
#include <string>

#include "examples/wav_file.h"
#include "tools/recorded_speech.h"

int main(int argc, char** argv) {
  if (argc < 2) {
    fprintf(stderr, "write_sentence OUT.wav [RECORDING, such as queue-youarenext]\n");
    return 2;
  }
  const std::string name = std::string("/") + (argc > 2 ? argv[2] : "queue-youarenext") + ".g722";
  for (const std::string& path : OrvanRTC::RecordingPaths("en")) {
    if (!path.ends_with(name)) continue;
    if (WriteWav(argv[1], {OrvanRTC::kRecordedSpeechRateHz, OrvanRTC::ReadRecording(path)})) {
      return 0;
    }
  }
  fprintf(stderr, "write_sentence: cannot write %s as %s\n", name.c_str() + 1, argv[1]);
  return 1;
}
