// Decodes the first sound stream of a file into 16-bit PCM.
#include <cstdio>
#include <cstring>
#include <utility>
#include <vector>

#include "platform/com_object.h"
#include "platform/media/ffmpeg_handles.h"
#include "platform/media/media_foundation.h"

namespace OrvanRTC {
namespace {

// With the rates that broken files name, a few bytes become hours of sound, or the converter's
// filters fill the memory.
bool IsLikelyRate(int rate) { return rate >= 1000 && rate <= 768000; }

// ReadSample takes a frame from the decoder, lets FeedDecoder fetch packets while there is none,
// and has Convert turn the frame into a sample of the wanted format. Converter and input format
// belong together: the converter is rebuilt when either side changes.
class SourceReader final : public ComObject<IMFSourceReader> {
 public:
  ~SourceReader() override {
    avformat_close_input(&file_);
    // FFmpeg doesn't close an input that the caller supplied, so this is done separately, after
    // the container that reads from it is gone.
    avio_closep(&io_);
  }

  bool Open(const char* path) {
    if (!OpenContainer(path) || avformat_find_stream_info(file_, nullptr) < 0) return false;
    const AVCodec* codec = nullptr;
    // Where there are several sound streams, FFmpeg chooses.
    stream_ = av_find_best_stream(file_, AVMEDIA_TYPE_AUDIO, -1, -1, &codec, 0);
    if (stream_ < 0 || !codec) return false;
    decoder_.reset(avcodec_alloc_context3(codec));
    if (avcodec_parameters_to_context(decoder_.get(), file_->streams[stream_]->codecpar) < 0 ||
        avcodec_open2(decoder_.get(), codec, nullptr) != 0) {
      return false;
    }
    if (file_->duration_estimation_method == AVFMT_DURATION_FROM_BITRATE) MeasureDuration();
    // Until SetCurrentMediaType asks for something else, the output has the file's own rate and
    // channels.
    format_.samples_per_second = static_cast<UINT32>(decoder_->sample_rate);
    format_.channels = static_cast<UINT32>(decoder_->ch_layout.nb_channels);
    return IsLikelyRate(decoder_->sample_rate) && format_.channels > 0;
  }

  HRESULT SetStreamSelection(DWORD, BOOL) override { return S_OK; }

  HRESULT SetCurrentMediaType(DWORD, IMFMediaType* type) override {
    MediaFormat wanted;
    type->GetFormat(&wanted);
    if (wanted.subtype != MediaFormat::kPcm || wanted.bits_per_sample != 16) return E_INVALIDARG;
    if (wanted.samples_per_second != 0) format_.samples_per_second = wanted.samples_per_second;
    if (wanted.channels != 0) format_.channels = wanted.channels;
    // The next frame builds a new one. With the old one, Convert would size its buffer for other
    // channels than the converter writes.
    converter_.reset();
    return S_OK;
  }

  HRESULT GetCurrentMediaType(DWORD, IMFMediaType** type) override {
    const HRESULT result = MFCreateMediaType(type);
    if (FAILED(result)) return result;
    MediaFormat format = format_;
    // Two bytes a sample: 48000 Hz in stereo make 192000 bytes a second.
    format.average_bytes_per_second = format.samples_per_second * format.channels * 2;
    return (*type)->SetFormat(format);
  }

  HRESULT ReadSample(DWORD, DWORD* flags, IMFSample** sample) override {
    *flags = 0;
    *sample = nullptr;
    // Goes round until the decoder has a frame: some packets yield none, others several, which
    // later calls pick up before more is read.
    for (;;) {
      const int received = avcodec_receive_frame(decoder_.get(), frame_.get());
      if (received == 0) return Convert(frame_.get(), sample);
      if (received == AVERROR_EOF) {
        *flags = MF_SOURCE_READERF_ENDOFSTREAM;
        return S_OK;
      }
      // The decoder is fed just when it asks for input; other errors end the call.
      if (received != AVERROR(EAGAIN) || !FeedDecoder()) {
        *flags = MF_SOURCE_READERF_ERROR;
        return E_FAIL;
      }
    }
  }

  HRESULT SetCurrentPosition(int64_t position) override {
    if (position != 0 || av_seek_frame(file_, stream_, 0, AVSEEK_FLAG_BACKWARD) < 0) return E_FAIL;
    // Drops frames from the old position and lets the decoder accept packets again after it had
    // reached the end. The converter goes too, as it may hold samples from before the jump.
    avcodec_flush_buffers(decoder_.get());
    converter_.reset();
    return S_OK;
  }

  HRESULT GetDuration(int64_t* duration) override {
    if (file_->duration <= 0) return E_FAIL;
    *duration = file_->duration * 10;  // from microseconds
    return S_OK;
  }

 private:
  bool OpenContainer(const char* path) {
    if (avio_open(&io_, path, AVIO_FLAG_READ) < 0) return false;
    char head[12] = {};
    // A WAV file begins with RIFF, four bytes of size, then WAVE.
    const bool is_wav = avio_read(io_, reinterpret_cast<unsigned char*>(head), 12) == 12 &&
                        memcmp(head, "RIFF", 4) == 0 && memcmp(head + 8, "WAVE", 4) == 0;
    if (is_wav && HeaderHasNoEnd()) return false;
    // The format is detected from the first byte on, so what was read for the checks has to be
    // read again.
    avio_seek(io_, 0, SEEK_SET);
    file_ = avformat_alloc_context();
    if (!file_) return false;
    file_->pb = io_;
    // In a file that can be searched, all that follows the samples is taken for further parts of
    // the header: a tail of zeros holds up the caller for as long as it takes to read it.
    const int seekable = io_->seekable;
    if (is_wav) io_->seekable = 0;
    // On failure FFmpeg frees the container and sets file_ to null, so the destructor has just io_
    // left to close.
    const bool opened = avformat_open_input(&file_, path, nullptr, nullptr) == 0;
    // Put back because SetCurrentPosition needs to seek later.
    io_->seekable = seekable;
    return opened;
  }

  // Zeros in place of the samples are parts of length 0. The search for the samples would go
  // through all of them.
  bool HeaderHasNoEnd() {
    // Each part has at least 8 bytes of tag and size, so a run of zeros is given up after 32 KiB.
    constexpr int kMostParts = 4096;
    for (int part = 0; part < kMostParts; ++part) {
      const uint32_t tag = avio_rl32(io_);
      // Held in 64 bits, so that rounding up the largest 32-bit size can't overflow.
      const int64_t size = avio_rl32(io_);
      if (avio_feof(io_) || tag == MKTAG('d', 'a', 't', 'a')) return false;
      // Parts of odd size are followed by a padding byte: after 5 bytes, 6 are skipped.
      if (avio_skip(io_, size + size % 2) < 0) return false;
    }
    return true;
  }

  // Without an index the length is a guess, far off when the sound changes.
  void MeasureDuration() {
    int64_t duration = 0;
    while (av_read_frame(file_, packet_.get()) >= 0) {
      if (packet_->stream_index == stream_) duration += packet_->duration;
      av_packet_unref(packet_.get());
    }
    // Into microseconds: 88200 units of 1/44100 s become 2000000.
    file_->duration = av_rescale_q(duration, file_->streams[stream_]->time_base, {1, AV_TIME_BASE});
    // Counting has read the file to its end, so decoding needs it back at the start.
    av_seek_frame(file_, stream_, 0, AVSEEK_FLAG_BACKWARD);
  }

  // Broken packets are passed over, as a player would do.
  bool FeedDecoder() {
    for (;;) {
      av_packet_unref(packet_.get());
      const int read = av_read_frame(file_, packet_.get());
      // At the end, or when reading fails, an empty packet tells the decoder to give out its
      // remaining frames; after them ReadSample sees the end of the stream.
      if (read < 0) return avcodec_send_packet(decoder_.get(), nullptr) == 0;
      if (packet_->stream_index != stream_) continue;
      if (avcodec_send_packet(decoder_.get(), packet_.get()) == 0) return true;
    }
  }

  // A stream may change its format on the way.
  bool PrepareConverter(AVFrame* frame) {
    const SoundFormat input{frame->format, frame->sample_rate, frame->ch_layout.nb_channels};
    if (converter_ && input == converter_input_) return true;
    converter_.reset();
    // Open tested just the rate that the decoder named at the start; a later frame can have
    // another.
    if (!IsLikelyRate(frame->sample_rate)) return false;
    AVChannelLayout layout;
    av_channel_layout_default(&layout, static_cast<int>(format_.channels));
    SwrContext* converter = nullptr;
    swr_alloc_set_opts2(&converter, &layout, AV_SAMPLE_FMT_S16,
                        static_cast<int>(format_.samples_per_second), &frame->ch_layout,
                        static_cast<AVSampleFormat>(frame->format), frame->sample_rate, 0, nullptr);
    // Owned from here on, so the early return below frees it.
    FfmpegPointer<SwrContext> owner(converter);
    // One channel keeps its level on both sides.
    const std::vector<double> ones(format_.channels, 1.0);
    // The matrix has one gain for each output channel, 1 and 1 for stereo, and has to be set
    // before swr_init.
    if (!converter || (input.channels == 1 && swr_set_matrix(converter, ones.data(), 1) != 0) ||
        swr_init(converter) != 0) {
      return false;
    }
    converter_ = std::move(owner);
    converter_input_ = input;
    return true;
  }

  HRESULT Convert(AVFrame* frame, IMFSample** sample) {
    if (!PrepareConverter(frame)) return E_FAIL;
    const int channels = static_cast<int>(format_.channels);
    // An upper limit that includes samples the converter kept from earlier frames. For 1024 in
    // stereo the buffer gets 4096 bytes.
    const int room = swr_get_out_samples(converter_.get(), frame->nb_samples);
    if (room < 0) return E_FAIL;
    ComPointer<IMFMediaBuffer> buffer;
    MFCreateMemoryBuffer(static_cast<DWORD>(room * channels * 2), buffer.Receive());
    BYTE* data = nullptr;
    buffer->Lock(&data, nullptr, nullptr);
    const int converted =
        swr_convert(converter_.get(), &data, room,
                    const_cast<const uint8_t**>(frame->extended_data), frame->nb_samples);
    buffer->Unlock();
    if (converted < 0) return E_FAIL;
    // The converter may deliver less than there is room for; the length tells the caller where the
    // sound ends.
    buffer->SetCurrentLength(static_cast<DWORD>(converted * channels * 2));
    MFCreateSample(sample);
    // The sample keeps its own reference, so the buffer outlives the local pointer.
    return (*sample)->AddBuffer(buffer.get());
  }

  // What the converter was built for, compared with each frame to notice a change.
  struct SoundFormat {
    int sample_format, rate, channels;
    bool operator==(const SoundFormat&) const = default;
  };

  // Opened here and lent to file_, which doesn't own it.
  AVIOContext* io_ = nullptr;
  AVFormatContext* file_ = nullptr;
  int stream_ = -1;
  MediaFormat format_;
  FfmpegPointer<AVCodecContext> decoder_;
  FfmpegPointer<SwrContext> converter_;
  SoundFormat converter_input_{};
  const FfmpegPointer<AVPacket> packet_{av_packet_alloc()};
  const FfmpegPointer<AVFrame> frame_{av_frame_alloc()};
};

}  // namespace

HRESULT MFCreateSourceReaderFromURL(const char* path, IMFSourceReader** reader) {
  ComPointer<SourceReader> source(new SourceReader);
  // A failed Open leaves a half-built reader, which the local pointer releases.
  if (!path || !source->Open(path)) return E_FAIL;
  source->AddRef();
  *reader = source.get();
  return S_OK;
}

}  // namespace OrvanRTC
