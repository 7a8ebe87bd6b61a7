// Encodes 16-bit PCM as AAC into a file.
#include <cstring>

#include "platform/com_object.h"
#include "platform/media/ffmpeg_handles.h"
#include "platform/media/media_foundation.h"

namespace OrvanRTC {
namespace {

bool EndsWith(const char* path, const char* ending) {
  const size_t length = strlen(path), tail = strlen(ending);
  // The length is compared first, as a path shorter than the ending would put the pointer before
  // its start. Case doesn't matter: .AAC counts too.
  return length >= tail && strcasecmp(path + length - tail, ending) == 0;
}

// The calls have an order: Open, AddStream, SetInputMediaType, BeginWriting, WriteSample for each
// block, Finalize. WriteSample turns the block into a frame, and Encode passes the finished
// packets to the file.
class SinkWriter final : public ComObject<IMFSinkWriter> {
 public:
  ~SinkWriter() override {
    if (!file_) return;
    // Finalize has already closed the output and set pb to null; otherwise it is closed here,
    // without a trailer.
    if (file_->pb) avio_closep(&file_->pb);
    avformat_free_context(file_);
  }

  bool Open(const char* path) {
    const char* container = EndsWith(path, ".aac") ? "adts" : "mp4";
    if (avformat_alloc_output_context2(&file_, nullptr, container, path) < 0) return false;
    file_->flush_packets = 1;  // each is there if the program ends without Finalize
    return avio_open(&file_->pb, path, AVIO_FLAG_WRITE) >= 0;
  }

  HRESULT AddStream(IMFMediaType* type, DWORD* stream) override {
    MediaFormat format;
    type->GetFormat(&format);
    // There is one stream, so a second call is refused.
    if (format.subtype != MediaFormat::kAac || encoder_) return E_INVALIDARG;
    const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_AAC);
    encoder_.reset(avcodec_alloc_context3(codec));
    encoder_->sample_fmt = AV_SAMPLE_FMT_FLTP;
    encoder_->sample_rate = static_cast<int>(format.samples_per_second);
    // FFmpeg counts in bits: 16000 bytes a second are 128000.
    encoder_->bit_rate = int64_t{format.average_bytes_per_second} * 8;
    // One unit is one sample, so written_ can serve as the time stamp.
    encoder_->time_base = {1, encoder_->sample_rate};
    av_channel_layout_default(&encoder_->ch_layout, static_cast<int>(format.channels));
    // MP4 keeps the encoder's setup in the file header instead of the packets. The encoder has to
    // know before it is opened.
    if (file_->oformat->flags & AVFMT_GLOBALHEADER) encoder_->flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    stream_ = avformat_new_stream(file_, nullptr);
    if (avcodec_open2(encoder_.get(), codec, nullptr) != 0 || !stream_ ||
        avcodec_parameters_from_context(stream_->codecpar, encoder_.get()) < 0) {
      return E_FAIL;
    }
    stream_->time_base = encoder_->time_base;
    *stream = 0;
    return S_OK;
  }

  HRESULT SetInputMediaType(DWORD, IMFMediaType* type) override {
    MediaFormat format;
    type->GetFormat(&format);
    // Nothing here resamples or mixes channels, so the input has to match the encoder. The encoder
    // is tested first, as the later terms read from it.
    const bool fits = encoder_ && format.subtype == MediaFormat::kPcm &&
                      format.bits_per_sample == 16 &&
                      static_cast<int>(format.samples_per_second) == encoder_->sample_rate &&
                      static_cast<int>(format.channels) == encoder_->ch_layout.nb_channels;
    return fits ? S_OK : E_INVALIDARG;
  }

  HRESULT BeginWriting() override {
    is_writing_ = stream_ && avformat_write_header(file_, nullptr) >= 0;
    return is_writing_ ? S_OK : E_FAIL;
  }

  HRESULT WriteSample(DWORD, IMFSample* sample) override {
    if (!is_writing_) return E_UNEXPECTED;
    ComPointer<IMFMediaBuffer> buffer;
    BYTE* data = nullptr;
    DWORD length = 0;
    if (FAILED(sample->ConvertToContiguousBuffer(buffer.Receive())) ||
        FAILED(buffer->Lock(&data, nullptr, &length))) {
      return E_FAIL;
    }
    const int channels = encoder_->ch_layout.nb_channels;
    // Samples per channel: 4096 bytes in stereo are 1024. A block may not exceed one encoder
    // frame, since it is sent as a single frame.
    const int count = static_cast<int>(length) / (2 * channels);
    if (count > encoder_->frame_size) return E_INVALIDARG;
    // The encoder may still hold the previous samples, so each block gets a new buffer instead of
    // overwriting the old one.
    av_frame_unref(frame_.get());
    frame_->format = encoder_->sample_fmt;
    frame_->nb_samples = count;
    frame_->sample_rate = encoder_->sample_rate;
    av_channel_layout_copy(&frame_->ch_layout, &encoder_->ch_layout);
    if (av_frame_get_buffer(frame_.get(), 0) < 0) return E_OUTOFMEMORY;
    frame_->pts = written_;
    written_ += count;
    // The input has the channels interleaved, the encoder wants a plane for each, as floats from
    // -1 to just below 1: 16384 becomes 0.5.
    for (int c = 0; c < channels; ++c) {
      float* out = reinterpret_cast<float*>(frame_->extended_data[c]);
      for (int i = 0; i < count; ++i) {
        int16_t value;
        memcpy(&value, data + 2 * (i * channels + c), sizeof(value));
        out[i] = static_cast<float>(value) / 32768;
      }
    }
    buffer->Unlock();
    return Encode(frame_.get());
  }

  HRESULT Finalize() override {
    if (!is_writing_) return E_UNEXPECTED;
    is_writing_ = false;
    // No frame means the end: the encoder gives out what it still holds, which has to be in the
    // file before the trailer.
    const HRESULT result = Encode(nullptr);
    const bool is_whole = av_write_trailer(file_) == 0;
    // Flushed first, so that a failed write shows in the error field; that has to be read before
    // closing, which sets pb to null. The file is closed even if an earlier step failed.
    avio_flush(file_->pb);
    const bool is_stored = file_->pb->error == 0;
    return avio_closep(&file_->pb) == 0 && is_whole && is_stored ? result : E_FAIL;
  }

 private:
  HRESULT Encode(const AVFrame* frame) {
    if (avcodec_send_frame(encoder_.get(), frame) != 0) return E_FAIL;
    // One frame may yield no packet or several. The loop ends when the encoder wants more input or
    // is drained.
    while (avcodec_receive_packet(encoder_.get(), packet_.get()) == 0) {
      // Writing the header may have changed the stream's time base, so the stamps are converted
      // from the encoder's.
      av_packet_rescale_ts(packet_.get(), encoder_->time_base, stream_->time_base);
      packet_->stream_index = 0;
      if (av_interleaved_write_frame(file_, packet_.get()) < 0) return E_FAIL;
    }
    return S_OK;
  }

  AVFormatContext* file_ = nullptr;
  AVStream* stream_ = nullptr;
  FfmpegPointer<AVCodecContext> encoder_;
  const FfmpegPointer<AVPacket> packet_{av_packet_alloc()};
  const FfmpegPointer<AVFrame> frame_{av_frame_alloc()};
  bool is_writing_ = false;
  int64_t written_ = 0;  // samples
};

}  // namespace

HRESULT MFCreateSinkWriterFromURL(const char* path, IMFSinkWriter** writer) {
  ComPointer<SinkWriter> sink(new SinkWriter);
  // On failure the pointer releases the writer, whose destructor tidies up what Open had begun.
  if (!path || !sink->Open(path)) return E_FAIL;
  sink->AddRef();
  *writer = sink.get();
  return S_OK;
}

}  // namespace OrvanRTC
