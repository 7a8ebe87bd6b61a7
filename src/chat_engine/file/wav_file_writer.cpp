// Writes plain PCM. The header is renewed every few seconds, so that a file cut off by a crash
// still plays.
#include <algorithm>
#include <bit>
#include <cstdio>
#include <memory>

#include "chat_engine/file/audio_file_writer_base.h"
#include "system_wrappers/tick_time.h"

namespace OrvanRTC {
namespace {

constexpr int64_t kHeaderIntervalMs = 4000;
constexpr long kRiffSizeOffset = 4;
constexpr long kDataSizeOffset = 40;

struct WavHeader {
  char riff[4] = {'R', 'I', 'F', 'F'};
  uint32_t riff_size = 0;
  char wave[4] = {'W', 'A', 'V', 'E'};
  char format[4] = {'f', 'm', 't', ' '};
  uint32_t format_size = 16;
  uint16_t format_tag = 1;  // PCM
  uint16_t channels = 1;
  uint32_t sample_rate = 0;
  uint32_t bytes_per_second = 0;
  uint16_t block_align = 2;
  uint16_t bits_per_sample = 16;
  char data[4] = {'d', 'a', 't', 'a'};
  uint32_t data_size = 0;
};
static_assert(sizeof(WavHeader) == 44 && std::endian::native == std::endian::little);

class WavFileWriter final : public AudioFileWriterBase {
 public:
  ~WavFileWriter() override { Close(); }

  bool Open(const char* path, int32_t sample_rate_hz, int32_t channels) override {
    Close();
    file_ = HasRoom(path) ? fopen(path, "wb") : nullptr;
    if (!file_) return false;
    SetFormat(sample_rate_hz, channels);
    WavHeader header;
    header.sample_rate = static_cast<uint32_t>(sample_rate_hz);
    header.bytes_per_second = header.sample_rate * 2;
    fwrite(&header, sizeof(header), 1, file_);
    written_ = 0;
    header_time_ms_ = 0;
    return true;
  }

  int32_t Write(const int16_t* block) override {
    if (!file_) return -1;
    const size_t count = static_cast<size_t>(samples_per_10ms_);
    const size_t done = fwrite(block, sizeof(int16_t), count, file_);
    written_ += done;
    const int64_t now_ms = TickTime::NowMs();
    if (now_ms - header_time_ms_ >= kHeaderIntervalMs) {
      header_time_ms_ = now_ms;
      WriteSizes();
    }
    return done == count ? 0 : -1;
  }

  bool Close() override {
    if (!file_) return true;
    WriteSizes();
    const bool is_whole = !ferror(file_);
    const bool is_stored = fclose(file_) == 0;
    file_ = nullptr;
    return is_whole && is_stored;
  }

 private:
  // Beyond 4 GB the header tells the most that it can.
  void WriteSizes() {
    constexpr uint64_t kMostData = UINT32_MAX - 37;  // whole samples
    const auto data_size = static_cast<uint32_t>(std::min(written_ * 2, kMostData));
    const uint32_t riff_size = data_size + 36;
    fseek(file_, kDataSizeOffset, SEEK_SET);
    fwrite(&data_size, sizeof(data_size), 1, file_);
    fseek(file_, kRiffSizeOffset, SEEK_SET);
    fwrite(&riff_size, sizeof(riff_size), 1, file_);
    fseek(file_, 0, SEEK_END);
  }

  FILE* file_ = nullptr;
  uint64_t written_ = 0;  // samples
  int64_t header_time_ms_ = 0;
};

}  // namespace

std::unique_ptr<AudioFileWriter> CreateWavFileWriter() { return std::make_unique<WavFileWriter>(); }

}  // namespace OrvanRTC
