// Reading and writing of WAV files.
#include "wav_file.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <sstream>

namespace {

// Puts together a little-endian number of up to 4 bytes, the last byte first: 0x44, 0xAC gives
// 0xAC44 = 44100. The caller makes sure that the bytes are there.
uint32_t Number(const std::string& bytes, size_t position, int size) {
  uint32_t value = 0;
  for (int i = size - 1; i >= 0; --i) {
    value = value << 8 | static_cast<uint8_t>(bytes[position + static_cast<size_t>(i)]);
  }
  return value;
}

}  // namespace

Sound ReadWav(const std::string& path) {
  std::ostringstream content;
  content << std::ifstream(path, std::ios::binary).rdbuf();
  const std::string bytes = content.str();
  Sound sound;
  uint32_t channels = 0;
  if (bytes.size() < 12 || memcmp(bytes.data(), "RIFF", 4) || memcmp(&bytes[8], "WAVE", 4)) {
    return {};
  }
  for (size_t chunk = 12; chunk + 8 <= bytes.size();) {
    const size_t data = chunk + 8;
    // A chunk that claims more than the file holds is cut to what is left, so a truncated
    // recording still gives its samples.
    const size_t size = std::min<size_t>(Number(bytes, chunk + 4, 4), bytes.size() - data);
    if (!memcmp(&bytes[chunk], "fmt ", 4) && size >= 16) {
      const bool is_pcm16 = Number(bytes, data, 2) == 1 && Number(bytes, data + 14, 2) == 16;
      // With 0 channels a later "data" chunk is passed over, and the answer is an empty sound.
      channels = is_pcm16 ? Number(bytes, data + 2, 2) : 0;
      sound.rate = static_cast<int>(Number(bytes, data + 4, 4));
    } else if (!memcmp(&bytes[chunk], "data", 4) && channels > 0) {
      for (size_t i = 0; i + 2 * channels <= size; i += 2 * channels) {
        int sum = 0;
        for (uint32_t c = 0; c < channels; ++c) {
          sum += static_cast<int16_t>(Number(bytes, data + i + 2 * c, 2));
        }
        // The cast keeps the division signed; an unsigned divisor would turn a negative sum into a
        // huge number.
        sound.samples.push_back(static_cast<int16_t>(sum / static_cast<int>(channels)));
      }
    }
    // Chunks are padded to even length: after 5 bytes of data the next one begins 6 further on.
    chunk = data + size + size % 2;
  }
  return sound.samples.empty() ? Sound{} : sound;
}

bool WriteWav(const std::string& path, const Sound& sound) {
  FILE* file = fopen(path.c_str(), "wb");
  if (!file) return false;
  const uint32_t rate = static_cast<uint32_t>(sound.rate);
  const uint32_t bytes = static_cast<uint32_t>(sound.samples.size() * 2);
  const uint32_t header[] = {0x46464952, 36 + bytes, 0x45564157, 0x20746D66, 16,   0x00010001,
                             rate,       rate * 2,   0x00100002, 0x61746164, bytes};
  const bool is_written =
      fwrite(header, sizeof(header), 1, file) == 1 &&
      fwrite(sound.samples.data(), 2, sound.samples.size(), file) == sound.samples.size();
  // Closing comes first, so that it happens after a failed write, too, and its own failure counts.
  return fclose(file) == 0 && is_written;
}
