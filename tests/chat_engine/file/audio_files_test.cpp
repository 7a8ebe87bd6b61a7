/*
 * Writes sound with the engine's file writers, reads it back with the readers and compares format,
 * length and level, for WAV even every sample. Writers take one block at a time between Open and
 * Close; readers give blocks until the end and start again after Rewind. Further tests hand over
 * files that are damaged, cut short or filled with zeros, or a disk without room, and ask for a
 * refusal or an end. The fixture gives them a folder of their own and removes it afterwards.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "chat_engine/file/audio_file.h"
#include "tools/cpu_time.h"
#include "tools/recorded_speech.h"

namespace OrvanRTC {
namespace {

using Samples = std::vector<int16_t>;

class AudioFilesTest : public testing::Test {
 protected:
  // folder_ is initialised before this body runs, and the process number in its name keeps
  // parallel test programs apart.
  AudioFilesTest() { std::filesystem::create_directory(folder_); }
  ~AudioFilesTest() override { std::filesystem::remove_all(folder_); }

  std::string Path(const std::string& name) const { return folder_ / name; }

  // A file that cannot be opened gives no bytes.
  std::vector<char> Bytes(const std::string& name) const {
    std::ifstream file(Path(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  void SetBytes(const std::string& name, const std::vector<char>& bytes) const {
    // The stream is a temporary and closes with this statement, so the bytes are in the file when
    // the method returns.
    std::ofstream(Path(name), std::ios::binary)
        .write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  }

 private:
  const std::filesystem::path folder_ =
      std::filesystem::temp_directory_path() / ("audio_files_test_" + std::to_string(getpid()));
};

// Leaves out a rest that does not fill a block. Any answer from 0 up is success, as coded writers
// return a number of bytes.
void WriteAll(AudioFileWriter* writer, const Samples& samples, size_t block) {
  for (size_t at = 0; at + block <= samples.size(); at += block) {
    ASSERT_LE(0, writer->Write(&samples[at]));
  }
}

Samples ReadAll(AudioFileReader* reader) {
  Samples samples;
  // Enough for 10 ms at 48 kHz in stereo, the largest block that a reader gives here.
  int16_t block[960];
  while (reader->Read10Ms(block)) {
    samples.insert(samples.end(), block, block + reader->SamplesPer10Ms());
  }
  return samples;
}

// Root mean square over all channels. Without samples it is 0 / 0, and the comparisons below then
// fail instead of passing by chance.
double Level(const Samples& samples) {
  double energy = 0;
  for (int16_t sample : samples) energy += sample * sample;
  return std::sqrt(energy / static_cast<double>(samples.size()));
}

// Copied byte by byte, since the place need not be aligned. The byte order is that of the machine,
// which matches WAV if it is little-endian.
uint32_t Word(const std::vector<char>& bytes, size_t at) {
  uint32_t word;
  std::copy_n(&bytes[at], sizeof(word), reinterpret_cast<char*>(&word));
  return word;
}

TEST_F(AudioFilesTest, WavKeepsEverySample) {
  const Samples speech = RecordedSpeech("en", 10);
  const auto writer = CreateWavFileWriter();
  ASSERT_TRUE(writer->Open(Path("a.wav").c_str(), 16000, 1));
  // One block is 160 samples or 320 bytes. The header must already name them before Close.
  ASSERT_EQ(0, writer->Write(speech.data()));
  // If the program ended now, the file would play.
  EXPECT_EQ(320u, Word(Bytes("a.wav"), 40));
  WriteAll(writer.get(), {speech.begin() + 160, speech.end()}, 160);
  writer->Close();
  EXPECT_EQ(320000u, Word(Bytes("a.wav"), 40));
  // Ten seconds make 320000 bytes. The size at byte 4 also counts the 36 header bytes that follow
  // it.
  EXPECT_EQ(320036u, Word(Bytes("a.wav"), 4));

  const auto reader = CreateMediaFileReader();
  ASSERT_TRUE(reader->Open(Path("a.wav").c_str()));
  EXPECT_EQ(10000, reader->LengthMs());
  EXPECT_EQ(speech, ReadAll(reader.get()));
  ASSERT_TRUE(reader->Rewind());
  EXPECT_EQ(speech, ReadAll(reader.get()));
}

TEST_F(AudioFilesTest, AacComesBackWithItsLengthAndLevel) {
  const Samples speech = RecordedSpeech("en", 10);
  for (const char* name : {"a.aac", "a.m4a", "a.mp4"}) {
    SCOPED_TRACE(name);
    const auto writer = CreateMediaFileWriter();
    ASSERT_TRUE(writer->Open(Path(name).c_str(), 16000, 1));
    WriteAll(writer.get(), speech, 160);
    writer->Close();

    const auto reader = CreateMediaFileReader();
    ASSERT_TRUE(reader->Open(Path(name).c_str()));
    // The file comes back at 44.1 kHz although it was written at 16 kHz, so samples cannot be
    // compared, only length and level.
    EXPECT_EQ(44100, reader->SampleRate());
    EXPECT_EQ(1, reader->Channels());
    EXPECT_NEAR(10000, reader->LengthMs(), 50);
    const Samples heard = ReadAll(reader.get());
    // At this rate 10 ms are 441 samples, and 10 s make 1000 such blocks.
    EXPECT_NEAR(1000, heard.size() / 441.0, 5);
    EXPECT_NEAR(0, 20 * std::log10(Level(heard) / Level(speech)), 0.5);

    int16_t block[960];
    // After the end the reader keeps saying no until it is rewound.
    EXPECT_FALSE(reader->Read10Ms(block));
    ASSERT_TRUE(reader->Rewind());
    const Samples again = ReadAll(reader.get());
    EXPECT_EQ(heard.size(), again.size());
    EXPECT_NEAR(0, 20 * std::log10(Level(again) / Level(heard)), 0.1);
  }
}

TEST_F(AudioFilesTest, AacIsThereWhenTheProgramEndsAtOnce) {
  const auto writer = CreateMediaFileWriter();
  ASSERT_TRUE(writer->Open(Path("a.aac").c_str(), 16000, 1));
  WriteAll(writer.get(), RecordedSpeech("en", 5), 160);
  // The writer is still open, so the copy is what a sudden end would leave. Of 500 blocks at most
  // 10 may be missing.
  std::filesystem::copy_file(Path("a.aac"), Path("left.aac"));
  const auto reader = CreateMediaFileReader();
  ASSERT_TRUE(reader->Open(Path("left.aac").c_str()));
  EXPECT_NEAR(500, ReadAll(reader.get()).size() / 441.0, 10);
}

// One second of a tone at half of full scale in all channels.
std::vector<char> Tone(int rate, int channels) {
  // The 44 bytes of a WAV header in their order. All fields fall on their natural bounds, so the
  // struct has no padding and can be copied as it is.
  struct {
    char riff[4] = {'R', 'I', 'F', 'F'};
    uint32_t riff_size;
    char wave[8] = {'W', 'A', 'V', 'E', 'f', 'm', 't', ' '};
    uint32_t format_size = 16;
    uint16_t tag = 1, channels;
    uint32_t rate, bytes_per_second;
    uint16_t block, bits = 16;
    char data[4] = {'d', 'a', 't', 'a'};
    uint32_t data_size;
  } header;
  header.channels = static_cast<uint16_t>(channels);
  header.rate = static_cast<uint32_t>(rate);
  header.block = static_cast<uint16_t>(2 * channels);
  // The sound lasts one second, so its size equals the bytes per second: 192000 for 48 kHz in
  // stereo.
  header.bytes_per_second = header.data_size = header.rate * header.block;
  header.riff_size = header.data_size + 36;
  Samples samples;
  for (int i = 0; i < rate; ++i) {
    const double phase = 2 * M_PI * 400 * i / rate;
    samples.insert(samples.end(), channels, static_cast<int16_t>(16384 * std::sin(phase)));
  }
  const char* start = reinterpret_cast<const char*>(&header);
  std::vector<char> bytes(start, start + sizeof(header));
  start = reinterpret_cast<const char*>(samples.data());
  bytes.insert(bytes.end(), start, start + 2 * samples.size());
  return bytes;
}

TEST_F(AudioFilesTest, EveryFormatFitsTheBlocks) {
  // 8000 Hz mono and 44100 or 48000 Hz stereo stay as they are. The other rates and six channels
  // all come back as 48000 Hz stereo.
  const struct {
    int rate, channels, read_rate, read_channels;
  } cases[] = {
      {8000, 1, 8000, 1},   {44100, 2, 44100, 2}, {48000, 2, 48000, 2}, {48000, 6, 48000, 2},
      {96000, 2, 48000, 2}, {96000, 6, 48000, 2}, {11025, 1, 48000, 2}, {6000, 1, 48000, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.rate << " Hz, " << c.channels << " channels");
    SetBytes("tone.wav", Tone(c.rate, c.channels));
    const auto reader = CreateMediaFileReader();
    ASSERT_TRUE(reader->Open(Path("tone.wav").c_str()));
    EXPECT_EQ(c.read_rate, reader->SampleRate());
    EXPECT_EQ(c.read_channels, reader->Channels());
    EXPECT_EQ(c.read_rate / 100 * c.read_channels, reader->SamplesPer10Ms());
    const Samples samples = ReadAll(reader.get());
    EXPECT_NEAR(100, static_cast<double>(samples.size()) / reader->SamplesPer10Ms(), 1);
    // A sine with peak 16384 has the level 16384 / sqrt(2), about 11585. Neither resampling nor
    // mixing six channels down may move it by more than 1 dB.
    EXPECT_NEAR(0, 20 * std::log10(Level(samples) / (16384 * M_SQRT1_2)), 1);
  }
}

TEST_F(AudioFilesTest, CodedFilesHoldFramesOnly) {
  Samples tone(320000);
  for (size_t i = 0; i < tone.size(); ++i) {
    tone[i] = static_cast<int16_t>(10000 * std::sin(0.1 * static_cast<double>(i)));
  }
  for (int bit_rate : {24000, 32000, 48000}) {
    SCOPED_TRACE(bit_rate);
    // A frame lasts 20 ms, a fiftieth of a second, so its bytes are the bit rate / 50 / 8: 60 at
    // 24000.
    const size_t frame_bytes = static_cast<size_t>(bit_rate) / 400;
    const auto writer = CreateCodedFileWriter();
    writer->SetBitRate(bit_rate);
    ASSERT_TRUE(writer->Open(Path("a.g").c_str(), 32000, 1));
    // Write takes 10 ms, so the first half of a frame gives 0 and the second the number of coded
    // bytes.
    EXPECT_EQ(0, writer->Write(tone.data()));
    EXPECT_EQ(bit_rate / 400, writer->Write(&tone[320]));
    EXPECT_EQ(bit_rate / 400, writer->EncodedLength());
    WriteAll(writer.get(), {tone.begin() + 640, tone.end()}, 320);
    writer->Close();
    std::vector<char> bytes = Bytes("a.g");
    EXPECT_EQ(500 * frame_bytes, bytes.size());
    // The last coded frame can still be read from the writer after Close.
    EXPECT_TRUE(std::equal(bytes.end() - frame_bytes, bytes.end(),
                           reinterpret_cast<const char*>(writer->EncodedData())));

    bytes.pop_back();  // half written: the frame is not played
    SetBytes("a.g", bytes);
    const auto reader = CreateCodedFileReader();
    reader->SetBitRate(bit_rate);
    ASSERT_TRUE(reader->Open(Path("a.g").c_str()));
    // 499 whole frames of 20 ms are left.
    EXPECT_EQ(9980, reader->LengthMs());
    for (int round = 0; round < 2; ++round) {
      Samples samples;
      int16_t frame[640];
      int32_t count = 0;
      while (reader->ReadFrame(frame, &count)) samples.insert(samples.end(), frame, frame + count);
      EXPECT_EQ(499 * 640u, samples.size());
      EXPECT_NEAR(0, 20 * std::log10(Level(samples) / Level(tone)), 0.5);
      EXPECT_TRUE(reader->Rewind());
    }
  }
}

TEST_F(AudioFilesTest, RefusesWhatItCannotOpen) {
  SetBytes("text.wav", std::vector<char>(5000, 'x'));
  SetBytes("empty.aac", {});
  for (const std::string& name : {std::string("missing.wav"), std::string("text.wav"),
                                  std::string("empty.aac"), std::string()}) {
    const auto reader = CreateMediaFileReader();
    // The empty name stands for a null path.
    EXPECT_FALSE(reader->Open(name.empty() ? nullptr : Path(name).c_str())) << name;
    int16_t block[960];
    // A reader that opened nothing must still answer these calls.
    EXPECT_FALSE(reader->Read10Ms(block));
    EXPECT_FALSE(reader->Rewind());
  }
  for (const auto& create : {CreateWavFileWriter, CreateMediaFileWriter, CreateCodedFileWriter}) {
    EXPECT_FALSE(create()->Open(nullptr, 32000, 1));
    EXPECT_FALSE(create()->Open(Path("no/such/folder.aac").c_str(), 32000, 1));
  }
  for (int bit_rate : {0, 64000, -1}) {
    const auto writer = CreateCodedFileWriter();
    writer->SetBitRate(bit_rate);
    EXPECT_FALSE(writer->Open(Path("a.g").c_str(), 32000, 1));
    const auto reader = CreateCodedFileReader();
    reader->SetBitRate(bit_rate);
    // The file exists, so only the bit rate can be the reason for the refusal.
    EXPECT_FALSE(reader->Open(Path("text.wav").c_str()));
  }
}

// Damage may cost sound but neither crash nor hang.
TEST_F(AudioFilesTest, DamagedFilesEnd) {
  const Samples speech = RecordedSpeech("en", 1);
  const auto writer = CreateMediaFileWriter();
  for (const char* name : {"a.aac", "a.mp4"}) {
    ASSERT_TRUE(writer->Open(Path(name).c_str(), 16000, 1));
    WriteAll(writer.get(), speech, 160);
    writer->Close();
  }
  SetBytes("a.wav", Tone(48000, 2));
  // A fixed seed, so that every run does the same damage and a failure can be repeated.
  std::mt19937 random(1);
  for (const char* name : {"a.aac", "a.mp4", "a.wav"}) {
    const std::vector<char> good = Bytes(name);
    for (int round = 0; round < 100; ++round) {
      std::vector<char> bad = good;
      // Heads are at the beginning, and in MP4 at the end.
      for (int n = random() % 20; n >= 0; --n) {
        // Half of the 1 to 20 changes fall within 60 bytes of one end of the file, the rest
        // anywhere.
        const size_t at = random() % (random() % 2 ? 60 : bad.size());
        bad[random() % 2 ? at : bad.size() - 1 - at] = static_cast<char>(random());
      }
      SetBytes(name, bad);
      const auto reader = CreateMediaFileReader();
      // A refusal is a good answer too.
      if (!reader->Open(Path(name).c_str())) continue;
      int16_t block[960];
      // The sound lasted one second, or 100 blocks. The limit ends the loop if damage makes a file
      // seem endless.
      for (int blocks = 0; blocks < 1000 && reader->Read10Ms(block); ++blocks) {
      }
      reader->Rewind();
      reader->Read10Ms(block);
    }
  }
}

// In place of the samples, or behind them. A search through the zeros takes over twenty times as
// long as reading them.
TEST_F(AudioFilesTest, ZerosHoldNobodyUp) {
  const Samples second(16000, 1000);
  const auto writer = CreateWavFileWriter();
  ASSERT_TRUE(writer->Open(Path("tail.wav").c_str(), 16000, 1));
  WriteAll(writer.get(), second, 160);
  writer->Close();
  const std::vector<char> bytes = Bytes("tail.wav");
  // The file grows by zeros, while its header still names 32000 bytes of samples. Length and sound
  // must follow the header.
  std::filesystem::resize_file(Path("tail.wav"), 50'000'000);
  const double plain_start_us = CpuMicroseconds();
  std::ifstream file(Path("tail.wav"), std::ios::binary);
  // Reading the same file in small parts gives the measure for the limit below, which so depends
  // little on the speed of the machine.
  for (char part[8]; file.read(part, sizeof(part));) {
  }
  const double start_us = CpuMicroseconds();
  const auto reader = CreateMediaFileReader();
  ASSERT_TRUE(reader->Open(Path("tail.wav").c_str()));
  EXPECT_EQ(1000, reader->LengthMs());
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(second, ReadAll(reader.get()));
    EXPECT_TRUE(reader->Rewind());
  }
  // 12 bytes end before the format and 36 before the head of the samples, so the zeros stand where
  // the next part should begin.
  for (const ptrdiff_t header_bytes : {12, 36}) {
    SetBytes("cut.wav", {bytes.begin(), bytes.begin() + header_bytes});
    std::filesystem::resize_file(Path("cut.wav"), 50'000'000);
    EXPECT_FALSE(reader->Open(Path("cut.wav").c_str())) << header_bytes;
  }
  // Covers everything since the plain reading: one file read twice and two files refused.
  EXPECT_LT(CpuMicroseconds() - start_us, 15 * (start_us - plain_start_us));
}

// /dev/full takes no byte; a file that may not grow stands for a disk that fills up.
TEST_F(AudioFilesTest, WritersTellOfAFullDisk) {
  const Samples second(32000, 1000);
  const std::string full = Path("full.aac"), before = Path("before.aac"), cut = Path("cut.aac");
  std::filesystem::create_symlink("/dev/full", full);
  for (const auto create : {CreateWavFileWriter, CreateMediaFileWriter}) {
    EXPECT_FALSE(create()->Open(full.c_str(), 32000, 1));

    const auto writer = create();
    ASSERT_TRUE(writer->Open(before.c_str(), 32000, 1));
    WriteAll(writer.get(), second, 320);
    EXPECT_TRUE(writer->Close());

    ASSERT_TRUE(writer->Open(cut.c_str(), 32000, 1));
    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Only the soft limit is lowered, so it can be raised again below. One second of WAV at this
    // rate needs 64000 bytes, far more than 6000.
    const rlimit small{6000, limit.rlim_max};
    // Writing beyond the limit would otherwise end the program with this signal; ignored, the
    // write merely fails.
    signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    for (size_t at = 0; at < second.size(); at += 320) writer->Write(&second[at]);
    // The answers of Write are not looked at, so Close has to tell of the loss. The limit stays
    // until then, as Close may still write.
    EXPECT_FALSE(writer->Close());
    setrlimit(RLIMIT_FSIZE, &limit);
  }
}

}  // namespace
}  // namespace OrvanRTC
