// The range coder of the SILK bitstream, in both directions.
#ifndef MODULES_AUDIO_CODING_CODECS_SILK_RANGE_CODER_H_
#define MODULES_AUDIO_CODING_CODECS_SILK_RANGE_CODER_H_

#include <cstdint>

namespace OrvanRTC {

inline constexpr int kSilkMaxPayload = 1024;

enum SilkRangeCoderError : int32_t {
  kSilkRcWriteBeyondBuffer = -1,
  kSilkRcValueOutsideTable = -2,
  kSilkRcNormalisationFailed = -3,
  kSilkRcZeroInterval = -4,
  kSilkRcBadEnd = -5,
  kSilkRcReadBeyondPayload = -6,
  kSilkRcIllegalSamplingRate = -7,
  kSilkRcPayloadTooLarge = -8,
};

struct SilkRangeCoder {
  int32_t buffer_length;  // encoder: capacity; decoder: payload bytes
  int32_t buffer_index;   // encoder: bytes written; decoder: bytes read beyond the first four
  uint32_t base;
  uint32_t range;
  int32_t error;  // sticky; 0 or a SilkRangeCoderError
  // The decoder looks four bytes ahead; they are zero behind the payload.
  uint8_t buffer[kSilkMaxPayload + 4];
};

// A probability table (cdf) rises from 0 to 65535; symbol s owns [cdf[s], cdf[s + 1]).

void SilkRc_EncInit(SilkRangeCoder* rc);
void SilkRc_Encode(SilkRangeCoder* rc, int symbol, const uint16_t* cdf);
void SilkRc_EncodeMulti(SilkRangeCoder* rc, const int32_t* symbols, const uint16_t* const* cdfs,
                        int count);
void SilkRc_EncFinish(SilkRangeCoder* rc);

void SilkRc_DecInit(SilkRangeCoder* rc, const uint8_t* payload, int length);
// start only tells where the search begins.
int SilkRc_Decode(SilkRangeCoder* rc, const uint16_t* cdf, int start);
void SilkRc_DecodeMulti(SilkRangeCoder* rc, int32_t* symbols, const uint16_t* const* cdfs,
                        const int* starts, int count);
void SilkRc_CheckEnd(SilkRangeCoder* rc);

// The bits used so far; *bytes is the same rounded up.
int SilkRc_Length(const SilkRangeCoder* rc, int32_t* bytes);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_CODECS_SILK_RANGE_CODER_H_
