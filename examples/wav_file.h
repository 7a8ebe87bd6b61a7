// Mono 16-bit WAV files for the examples.
#ifndef EXAMPLES_WAV_FILE_H_
#define EXAMPLES_WAV_FILE_H_

#include <cstdint>
#include <string>
#include <vector>

struct Sound {
  int rate = 0;  // Hz
  std::vector<int16_t> samples;
};

// An empty sound when the file is no 16-bit PCM WAV; two channels are averaged.
Sound ReadWav(const std::string& path);
bool WriteWav(const std::string& path, const Sound& sound);

#endif  // EXAMPLES_WAV_FILE_H_
