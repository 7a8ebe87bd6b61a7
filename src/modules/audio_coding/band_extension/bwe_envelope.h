// Spectral envelopes of speech as the band extension describes them: prediction coefficients and
// their cepstra. The generator of the envelope network runs the same steps.
#ifndef MODULES_AUDIO_CODING_BAND_EXTENSION_BWE_ENVELOPE_H_
#define MODULES_AUDIO_CODING_BAND_EXTENSION_BWE_ENVELOPE_H_

#include <cstdint>

namespace OrvanRTC {

constexpr int kBweNarrowOrder = 12;
constexpr int kBweWideOrder = 20;
constexpr int kBweNumSamples = 320;  // an analysis frame: 20 ms at 16 kHz

// The tables of the two transform lengths in use.
struct BweTransforms {
  BweTransforms();
  void Forward64(float* data);
  void Inverse64(float* data);
  void Forward128(float* data);

 private:
  int ip64_[8];
  int ip128_[10];
  float w64_[32];
  float w128_[64];
};

// -1 to 1.
float BweToFloat(int16_t sample);
int16_t BweToInt16(float value);

// The square root of a Hamming window.
const float* BweWindow();

// frame: kBweNumSamples values. Writes order + 1 coefficients, the first is 1.
void BweLpc(const float* frame, int order, float* lpc);
// False where the coefficients are numerically worthless.
bool BwePlausible(const float* lpc, int order);
// correlation: order + 1 values.
void BweLevinsonDurbin(const float* correlation, int order, float* lpc);
// Writes order values, from the first on.
void BweLpcToCepstrum(const float* lpc, int order, float* cepstrum);
void BweWideCepstrumToLpc(const float* cepstrum, BweTransforms* transforms, float* lpc);

// The envelope of the whole band, as far as that of the lower half tells: the trained network.
void BwePredictEnvelope(const float* narrow_cepstrum, float* wide_cepstrum);

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_BAND_EXTENSION_BWE_ENVELOPE_H_
