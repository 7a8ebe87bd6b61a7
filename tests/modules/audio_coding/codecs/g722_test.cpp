/*
 * Compares the G.722 codec with FFmpeg's in both directions, with a fixed byte sequence, and
 * through the stereo payload format. The free functions Encode and Decode build a new codec
 * instance on every call, so a result depends on the argument alone and can be compared directly.
 * The Ffmpeg class does the same job with one context per object.
 */
#include "modules/audio_coding/codecs/g722/g722.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tools/recorded_speech.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace OrvanRTC {
namespace {

using Samples = std::vector<int16_t>;
using Bytes = std::vector<uint8_t>;

G722Handle NewInstance() {
  G722Instance* instance = nullptr;
  EXPECT_EQ(0, G722_Create(&instance));
  return G722Handle(instance);
}

// Two 16 kHz samples make one byte, so 320 samples give 160 bytes. The temporary handle lives
// until the end of the call's full expression, which is long enough for the raw pointer taken from
// it.
Bytes Encode(const Samples& samples) {
  Bytes bytes(samples.size() / 2);
  const int count = G722_Encode(NewInstance().get(), samples.data(),
                                static_cast<int>(samples.size()), bytes.data());
  EXPECT_EQ(bytes.size(), static_cast<size_t>(count));
  return bytes;
}

Samples Decode(const Bytes& bytes) {
  Samples samples(bytes.size() * 2);
  // Starts at 0 so that the check for 1 shows that the decoder wrote it.
  int16_t speech_type = 0;
  const int count = G722_Decode(NewInstance().get(), bytes.data(), static_cast<int>(bytes.size()),
                                samples.data(), &speech_type);
  EXPECT_EQ(samples.size(), static_cast<size_t>(count));
  EXPECT_EQ(1, speech_type);
  return samples;
}

// The other implementation, as one codec context.
class Ffmpeg {
 public:
  explicit Ffmpeg(const AVCodec* codec) : context_(avcodec_alloc_context3(codec)) {
    context_->sample_rate = 16000;
    context_->sample_fmt = AV_SAMPLE_FMT_S16;
    av_channel_layout_default(&context_->ch_layout, 1);
    EXPECT_EQ(0, avcodec_open2(context_, codec, nullptr));
  }
  ~Ffmpeg() {
    avcodec_free_context(&context_);
    av_packet_free(&packet_);
    av_frame_free(&frame_);
  }

  // Feeds frames of 320 samples and collects what comes out. A tail shorter than 320 would be
  // dropped here, so the input has to be a multiple of 320 for the lengths to match those of the
  // other encoder.
  Bytes Encode(const Samples& samples) {
    frame_->format = AV_SAMPLE_FMT_S16;
    frame_->nb_samples = 320;
    av_channel_layout_default(&frame_->ch_layout, 1);
    av_frame_get_buffer(frame_, 0);
    Bytes bytes;
    for (size_t i = 0; i + 320 <= samples.size(); i += 320) {
      // The encoder may still hold a reference to the frame's buffer from the last round. This
      // gives the frame a buffer of its own before the samples are overwritten.
      av_frame_make_writable(frame_);
      std::copy_n(&samples[i], 320, reinterpret_cast<int16_t*>(frame_->data[0]));
      EXPECT_EQ(0, avcodec_send_frame(context_, frame_));
      while (avcodec_receive_packet(context_, packet_) == 0) {
        bytes.insert(bytes.end(), packet_->data, packet_->data + packet_->size);
      }
    }
    return bytes;
  }

  Samples Decode(const Bytes& bytes) {
    // FFmpeg's readers may look beyond the end of the data, so the copy gets zeroed padding, while
    // the packet's size still names the real bytes only.
    Bytes padded = bytes;
    padded.resize(bytes.size() + AV_INPUT_BUFFER_PADDING_SIZE);
    // The packet gets a bare pointer without a buffer reference, so the vector keeps ownership and
    // freeing the packet leaves the memory alone.
    packet_->data = padded.data();
    packet_->size = static_cast<int>(bytes.size());
    EXPECT_EQ(0, avcodec_send_packet(context_, packet_));
    EXPECT_EQ(0, avcodec_receive_frame(context_, frame_));
    const auto* samples = reinterpret_cast<const int16_t*>(frame_->data[0]);
    return {samples, samples + frame_->nb_samples};
  }

 private:
  AVCodecContext* context_;
  AVPacket* packet_ = av_packet_alloc();
  AVFrame* frame_ = av_frame_alloc();
};

// Speech and, at full scale, what drives every table to its ends.
Samples TestSound() {
  Samples sound = RecordedSpeech("it", 20);
  // The fixed seed gives the same noise in each run.
  std::mt19937 random(1);
  for (int i = 0; i < 32000; ++i) sound.push_back(static_cast<int16_t>(random()));
  // A square wave that changes sign every 40 samples, which is 200 Hz at 16 kHz.
  for (int i = 0; i < 32000; ++i) sound.push_back(i / 40 % 2 ? 32767 : -32768);
  // Cuts the sound to whole frames of 320, as Ffmpeg::Encode needs.
  sound.resize(sound.size() / 320 * 320);
  return sound;
}

TEST(G722Test, SpeaksTheSameLanguageAsFfmpeg) {
  const Samples sound = TestSound();
  const Bytes bytes = Encode(sound);
  EXPECT_EQ(Ffmpeg(avcodec_find_decoder(AV_CODEC_ID_ADPCM_G722)).Decode(bytes), Decode(bytes));

  // The two encoders have to agree in length only. What counts is that both decoders read the
  // foreign bytes alike.
  const Bytes others = Ffmpeg(avcodec_find_encoder(AV_CODEC_ID_ADPCM_G722)).Encode(sound);
  ASSERT_EQ(bytes.size(), others.size());
  EXPECT_EQ(Ffmpeg(avcodec_find_decoder(AV_CODEC_ID_ADPCM_G722)).Decode(others), Decode(others));

  // No encoder sends some of these codes, a peer may.
  Bytes noise(100000);
  std::mt19937 random(2);
  for (uint8_t& byte : noise) byte = static_cast<uint8_t>(random());
  EXPECT_EQ(Ffmpeg(avcodec_find_decoder(AV_CODEC_ID_ADPCM_G722)).Decode(noise), Decode(noise));
}

TEST(G722Test, EncodesTheReferenceExample) {
  Samples samples(320);
  // A parabola that wraps within -8192 to 8191: n = 73 gives 15987 - 8192 = 7795, and n = 74 wraps
  // to 44 - 8192 = -8148.
  for (int n = 0; n < 320; ++n) samples[n] = static_cast<int16_t>(3 * n * n % 16384 - 8192);
  const Bytes bytes = Encode(samples);
  const Bytes first = {48, 134, 34, 135, 35, 132, 4, 141, 15, 143, 208, 209, 210, 211, 212, 213};
  const Bytes last = {183, 255, 244, 52,  12,  245, 251, 245, 51, 12,
                      115, 223, 110, 146, 149, 241, 248, 51,  11, 111};
  EXPECT_TRUE(std::equal(first.begin(), first.end(), bytes.begin()));
  EXPECT_TRUE(std::equal(last.begin(), last.end(), bytes.end() - last.size()));
  int sum = 0;
  for (int16_t sample : Decode(bytes)) sum += sample;
  EXPECT_EQ(-260440, sum);
}

TEST(G722Test, StereoPayloadHoldsBothChannelsByNibbles) {
  const Samples left = RecordedSpeech("en", 1);
  const Samples right = RecordedSpeech("ru", 1);
  const Bytes left_bytes = Encode(left);
  const Bytes right_bytes = Encode(right);
  Bytes payload(left_bytes.size() * 2);
  G722_JoinStereo(left_bytes.data(), right_bytes.data(), static_cast<int>(left_bytes.size()),
                  payload.data());
  // Byte 50 of each channel lands in payload bytes 100 and 101: first both high nibbles, then both
  // low ones, with the left channel in the upper half each time.
  EXPECT_EQ(payload[100], (left_bytes[50] & 0xF0) | right_bytes[50] >> 4);
  EXPECT_EQ(payload[101], (left_bytes[50] & 0x0F) << 4 | (right_bytes[50] & 0x0F));

  const auto decoder = CreateAudioDecoder(kDecoderG722_2ch);
  ASSERT_EQ(0, decoder->Init());
  const int size = static_cast<int>(payload.size());
  EXPECT_EQ(size, decoder->PacketDuration(payload.data(), size));
  // Each channel has size / 2 bytes and so decodes to size samples, interleaved to 2 * size. With
  // 50 bytes per channel the payload has 100 bytes and gives 200 samples.
  Samples decoded(2 * size);
  AudioDecoder::SpeechType type;
  ASSERT_EQ(2 * size, decoder->Decode(payload.data(), size, decoded.data(), &type));
  const Samples expected_left = Decode(left_bytes);
  const Samples expected_right = Decode(right_bytes);
  for (int i = 0; i < size; ++i) {
    ASSERT_EQ(expected_left[i], decoded[2 * i]);
    ASSERT_EQ(expected_right[i], decoded[2 * i + 1]);
  }
}

}  // namespace
}  // namespace OrvanRTC
