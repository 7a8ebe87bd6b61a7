// Comfort noise as RFC 3389 describes it: a noise level and reflection coefficients in one short
// payload (SID) instead of many frames of silence.
#ifndef MODULES_AUDIO_CODING_CODECS_CNG_CNG_H_
#define MODULES_AUDIO_CODING_CODECS_CNG_CNG_H_

#include <cstdint>

namespace OrvanRTC {

constexpr int kCngMaxLpcOrder = 12;
constexpr int kCngMaxBlockSamples = 640;
constexpr int kCngMaxSidBytes = kCngMaxLpcOrder + 1;

// Kept in the record by the call that failed.
enum CngError : int16_t {
  kCngEncoderNotInitialized = 6120,
  kCngDisallowedLpcOrder = 6130,
  kCngDisallowedFrameSize = 6140,
  kCngDecoderNotInitialized = 6220,
};

struct CngEncoder;
struct CngDecoder;

// All functions return 0 (or a byte count) on success and -1 on failure.
int Cng_CreateEncoder(CngEncoder** instance);
int Cng_CreateDecoder(CngDecoder** instance);
int Cng_Free(CngEncoder* instance);
int Cng_Free(CngDecoder* instance);

// lpc_order: 1 to 12.
int Cng_InitEncoder(CngEncoder* instance, int sample_rate_hz, int sid_interval_ms, int lpc_order);
int Cng_InitDecoder(CngDecoder* instance);

// Takes a block of silence; returns the bytes written to sid (up to kCngMaxSidBytes), 0 while no
// SID is due.
int Cng_Encode(CngEncoder* instance, const int16_t* samples, int count, uint8_t* sid,
               int* sid_length, bool force_sid);

// Limits the level byte within the payload.
int Cng_UpdateSid(CngDecoder* instance, uint8_t* sid, int length);
int Cng_Generate(CngDecoder* instance, int16_t* output, int count, bool new_period);
int Cng_DecoderError(const CngDecoder* instance);
int Cng_EncoderError(const CngEncoder* instance);

// order + 1 values in Q12 from order values in Q15.
void Cng_ReflectionToLpc(const int16_t* reflection, int order, int16_t* lpc);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_CNG_CNG_H_
