// Checks and conversions between the caller's codec records and the coding module's.
#include "chat_engine/audio/che_codec_impl.h"

#include <strings.h>

#include "engine_profile/engine_profile.h"

namespace OrvanRTC {
namespace {

// Checks the caller's codec requests, passes them to the coding module in the shared data and
// turns the records it returns into the caller's form. Codec names are compared without regard to
// case, over at most kPayloadNameSize characters. Records on their way out go through ToCaller,
// which changes only SILK packet sizes. The list calls and the redundancy switch work without
// asking whether the engine is initialized, while the other calls ask first. Failures are recorded
// in the shared reporter.
bool IsNamed(const CodecInst& codec, const char* name) {
  return strncasecmp(codec.plname, name, kPayloadNameSize) == 0;
}

// SILK's packet sizes at two rates have other numbers in the coding module. The codec list has
// neither rate so far, so a converted record is still the caller's.
struct PacketSize {
  // Sizes are in samples, and the module's is four thirds of the caller's in each row: 20 ms at
  // 12000 Hz is 240 for the caller and 320 for the module.
  int32_t frequency, coding_module, caller;
};
constexpr PacketSize kPacketSizes[] = {{12000, 320, 240}, {12000, 640, 480},  {12000, 960, 720},
                                       {24000, 640, 480}, {24000, 1280, 960}, {24000, 1920, 1440}};

// The two member pointers give the direction, so one table serves both ways. ToCaller turns SILK
// at 24000 Hz with 1280 samples into 960; a rate or size without a row stays as it is.
void Convert(CodecInst* codec, int32_t PacketSize::*from, int32_t PacketSize::*to) {
  if (!IsNamed(*codec, "SILK") && !IsNamed(*codec, "SILKWB")) return;
  for (const PacketSize& row : kPacketSizes) {
    if (row.frequency == codec->plfreq && row.*from == codec->pacsize) {
      codec->pacsize = row.*to;
      return;
    }
  }
}

void ToCaller(CodecInst* codec) { Convert(codec, &PacketSize::coding_module, &PacketSize::caller); }

}  // namespace

// Looks at the name alone. An unknown name therefore counts as speech, and SetSendCodec needs
// IsCodecValid to refuse it.
bool ChECodec::CarriesSpeech(const CodecInst& codec) {
  return !IsNamed(codec, "CN") && !IsNamed(codec, "TELEPHONE-EVENT") && !IsNamed(codec, "RED");
}

ChECodecImpl::ChECodecImpl(ChESharedData* shared) : shared_(*shared), report_(shared->report()) {
  report_.Memory("ChECodecImpl() - ctor");
}

ChECodecImpl::~ChECodecImpl() { report_.Memory("~ChECodecImpl() - dtor"); }

int32_t ChECodecImpl::NumOfCodecs() {
  report_.ApiCall("NumOfCodecs()");
  // The codec list comes from static functions of the coding module, so it can be read before
  // Init.
  const int32_t count = AudioCodingModule::NumberOfCodecs();
  report_.Info("NumOfCodecs() => %u", static_cast<unsigned>(count));
  return count;
}

int32_t ChECodecImpl::GetCodec(int32_t index, CodecInst* codec) {
  report_.ApiCall("GetCodec(index=%d, codec=?)", index);
  if (AudioCodingModule::Codec(index, codec) != 0) {
    return report_.Fail(kInvalidIndex, "GetCodec() invalid index");
  }
  ToCaller(codec);
  return 0;
}

int32_t ChECodecImpl::SetSendCodec(const CodecInst& codec) {
  CodecInst checked = codec;
  Convert(&checked, &PacketSize::caller, &PacketSize::coding_module);
  report_.ApiCall("SetSendCodec(codec)");
  if (!report_.Initialized()) return -1;
  // The limit itself is refused: 30 ms at 32000 Hz is 960 samples and fails, while 20 ms is 640
  // and passes.
  if (IsNamed(checked, "L16") && checked.pacsize >= 960) {
    return report_.Fail(kInvalidArgument, "SetSendCodec() invalid L16 packet size");
  }
  // Supplementary codecs are turned away by name before the general check. All four refusals give
  // kInvalidArgument, so only the text tells them apart.
  if (!CarriesSpeech(checked)) {
    return report_.Fail(kInvalidArgument, "SetSendCodec() invalid codec name");
  }
  if (checked.channels != 1 && checked.channels != 2) {
    return report_.Fail(kInvalidArgument, "SetSendCodec() invalid number of channels");
  }
  if (!AudioCodingModule::IsCodecValid(checked)) {
    return report_.Fail(kInvalidArgument, "SetSendCodec() invalid codec");
  }
  if (IsNamed(checked, "ZELK") || IsNamed(checked, "DRIM")) {
    // Under one app's profile, payload type 85 gets 24000 whatever the settings say. Other cases
    // take the rate from the profile, with 0 as the fallback.
    const bool fixed_rate = ProfileIsZuapp() && codec.pltype == 85;
    shared_.coding()->SetZelkBitRate(fixed_rate ? 24000 : ProfileInt("zelkBitRate", 0));
  }
  // Comes after the bit rate, so a failure here leaves the new rate set.
  if (shared_.coding()->RegisterSendCodec(codec) != 0) {
    report_.Error("SetSendCodec() failed to register codec to ACM");
    return -1;
  }
  return 0;
}

int32_t ChECodecImpl::GetSendCodec(CodecInst* codec) {
  report_.ApiCall("GetSendCodec(codec=?)");
  if (!report_.RequireInitialized("GetSendCodec")) return -1;
  if (shared_.coding()->SendCodec(codec) != 0) {
    return report_.Fail(kNoSendCodec, "GetSendCodec() failed to get send codec");
  }
  ToCaller(codec);
  report_.Info("GetSendCodec() => plname=%.32s, pacsize=%d, plfreq=%d, channels=%d, rate=%d",
               codec->plname, codec->pacsize, codec->plfreq, codec->channels, codec->rate);
  return 0;
}

int32_t ChECodecImpl::GetRecCodec(CodecInst* codec) {
  report_.ApiCall("GetRecCodec(codec=?)");
  if (!report_.RequireInitialized("GetRecCodec")) return -1;
  if (shared_.coding()->ReceiveCodec(codec) != 0) {
    return report_.Fail(kNoReceiveCodec, "GetRecCodec() failed to get received codec");
  }
  ToCaller(codec);
  report_.Info("GetRecCodec() => plname=%.32s, pacsize=%d, plfreq=%d, channels=%d, rate=%d",
               codec->plname, codec->pacsize, codec->plfreq, codec->channels, codec->rate);
  return 0;
}

int32_t ChECodecImpl::SetVADStatus(bool enable, int32_t mode, bool disable_dtx) {
  report_.ApiCall("SetVADStatus(enable=%i, mode=%i, disableDTX=%i)", enable, mode, disable_dtx);
  if (!report_.RequireInitialized("SetVADStatus")) return -1;
  // Modes 1 to 3 pass unchanged and anything else becomes 0, so a mode of 5 is no error.
  const int32_t vad_mode = mode >= 1 && mode <= 3 ? mode : 0;
  // Silence can be left out only while voice detection runs. With enable and disable_dtx both true
  // the module gets DTX off and VAD on; with enable false both are off.
  if (shared_.coding()->SetVAD(enable && !disable_dtx, enable, vad_mode) != 0) {
    return report_.Fail(kCodingFailed, "SetVADStatus() failed to set VAD");
  }
  return 0;
}

int32_t ChECodecImpl::GetVADStatus(bool* enabled, int32_t* mode, bool* disabled_dtx) {
  report_.ApiCall("GetVADStatus");
  if (!report_.RequireInitialized("GetVADStatus")) return -1;
  bool dtx = false;
  int32_t vad_mode = 0;
  if (shared_.coding()->VAD(&dtx, enabled, &vad_mode) != 0) {
    return report_.Fail(kCodingFailed, "GetVADStatus() failed to get VAD status");
  }
  *disabled_dtx = !dtx;
  // A mode outside the range leaves *mode untouched, so the caller should give it a value
  // beforehand.
  if (vad_mode >= 0 && vad_mode <= 3) *mode = vad_mode;
  return 0;
}

int32_t ChECodecImpl::SetDtxMode(int32_t mode) {
  report_.ApiCall("SetDtxMode(mode=%i)", mode);
  if (!report_.RequireInitialized("SetDtxMode")) return -1;
  if (shared_.coding()->SetDtxMode(mode) != 0) {
    return report_.Fail(kCodingFailed, "SetDtxMode() failed to set Dtx Mode");
  }
  return 0;
}

int32_t ChECodecImpl::SetREDStatus(bool enable) { return shared_.coding()->SetREDStatus(enable); }

// The return value is the status itself, equal to *enabled, so false means that redundancy is off
// and not that the call failed.
bool ChECodecImpl::GetREDStatus(bool* enabled) { return *enabled = shared_.coding()->REDStatus(); }

}  // namespace OrvanRTC
