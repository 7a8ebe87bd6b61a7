// Reads the recorded voices with FFmpeg's G.722 decoder.
#include "tools/recorded_speech.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace OrvanRTC {
namespace {

constexpr char kFolder[] = "/usr/share/asterisk/sounds";

[[noreturn]] void Fail(const std::string& what) {
  fprintf(stderr, "%s: start ./run setup, which installs the recorded speech\n", what.c_str());
  exit(1);
}

}  // namespace

std::vector<std::string> RecordingPaths(const std::string& language) {
  namespace fs = std::filesystem;
  std::vector<std::string> paths;
  std::error_code error;
  // With the error argument a missing folder gives an empty loop instead of an exception, so the
  // Fail below reports it together with an unknown language.
  for (const fs::directory_entry& voice : fs::directory_iterator(kFolder, error)) {
    // The voices' folders are named like en_US_f_...; links such as "en" lead to the same files.
    if (voice.is_symlink() || voice.path().filename().string().rfind(language + "_", 0) != 0) {
      continue;
    }
    for (const fs::directory_entry& file : fs::recursive_directory_iterator(voice.path())) {
      // One of the Russian files is empty.
      if (file.path().extension() == ".g722" && file.file_size() > 0 &&
          file.path().parent_path().filename() != "silence") {
        paths.push_back(file.path().string());
      }
    }
  }
  if (paths.empty()) Fail("no recordings for '" + language + "' in " + kFolder);
  // The file system lists entries in no fixed order. Sorting makes the first seconds of
  // RecordedSpeech, and any split by position in the list, the same on every run.
  std::sort(paths.begin(), paths.end());
  return paths;
}

std::vector<int16_t> ReadRecording(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  std::vector<uint8_t> bytes((std::istreambuf_iterator<char>(file)), {});
  if (bytes.empty()) Fail("cannot read " + path);
  // The true size is kept before the buffer grows. FFmpeg's readers may run past the end of a
  // packet, so zeros follow the data, and the packet must not count them as speech.
  const size_t size = bytes.size();
  bytes.resize(size + AV_INPUT_BUFFER_PADDING_SIZE);

  AVCodecContext* decoder = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_ADPCM_G722));
  decoder->sample_rate = kRecordedSpeechRateHz;
  decoder->ch_layout.nb_channels = 1;
  AVPacket* packet = av_packet_alloc();
  AVFrame* frame = av_frame_alloc();
  // The packet only borrows the vector's memory, so bytes has to live until decoding is over.
  packet->data = bytes.data();
  packet->size = static_cast<int>(size);
  std::vector<int16_t> samples;
  if (avcodec_open2(decoder, nullptr, nullptr) == 0 && avcodec_send_packet(decoder, packet) == 0) {
    // The null packet marks the end of the stream. The decoder then hands out what it still holds,
    // and avcodec_receive_frame ends the loop with an error code.
    avcodec_send_packet(decoder, nullptr);
    while (avcodec_receive_frame(decoder, frame) == 0) {
      const int16_t* data = reinterpret_cast<const int16_t*>(frame->data[0]);
      samples.insert(samples.end(), data, data + frame->nb_samples);
    }
  }
  av_frame_free(&frame);
  av_packet_free(&packet);
  avcodec_free_context(&decoder);
  if (samples.empty()) Fail("cannot decode " + path);
  return samples;
}

std::vector<int16_t> RecordedSpeech(const std::string& language, double seconds) {
  const size_t wanted = static_cast<size_t>(seconds * kRecordedSpeechRateHz);
  std::vector<int16_t> samples;
  for (const std::string& path : RecordingPaths(language)) {
    // Whole recordings are joined until there is enough, then the last one is cut to length. If
    // the language has too little speech, the result is simply shorter than asked for.
    if (samples.size() >= wanted) break;
    std::vector<int16_t> recording = ReadRecording(path);
    samples.insert(samples.end(), recording.begin(), recording.end());
  }
  if (samples.size() > wanted) samples.resize(wanted);
  return samples;
}

}  // namespace OrvanRTC
