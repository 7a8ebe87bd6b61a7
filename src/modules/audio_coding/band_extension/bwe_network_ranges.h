// Shape of the envelope network, and the ranges to which its cepstra are scaled.
#ifndef MODULES_AUDIO_CODING_BAND_EXTENSION_BWE_NETWORK_RANGES_H_
#define MODULES_AUDIO_CODING_BAND_EXTENSION_BWE_NETWORK_RANGES_H_

#include "modules/audio_coding/band_extension/bwe_envelope.h"

namespace OrvanRTC {

// Must agree with the dimensions of the weight and bias tables, since the loops over the hidden
// layer run to this number.
constexpr int kBweHiddenUnits = 20;

// Paired by index with the minima below. The weights expect inputs scaled by these ranges, so
// changing a number here changes what the network answers.
constexpr float kBweInputMaxima[kBweNarrowOrder] = {
    4.3066807f,  1.3413705f, 0.82718897f, 1.0536199f,  0.95478189f, 0.73999918f,
    0.57749623f, 0.5939576f, 0.45877209f, 0.38218674f, 0.41507229f, 0.38368738f};
// Each entry must lie below its maximum, or the scaling turns around or divides by almost nothing.
constexpr float kBweInputMinima[kBweNarrowOrder] = {
    0.42384464f,  -1.5395941f,  -1.3070723f,  -0.4078514f,  -0.42860693f, -0.66811162f,
    -0.57591295f, -0.33422986f, -0.34217805f, -0.36260414f, -0.25151575f, -0.2850773f};
// These bounds turn the network's outputs back into cepstral values, in the order in which
// BweWideCepstrumToLpc reads them.
constexpr float kBweOutputMaxima[kBweWideOrder] = {
    3.1991167f,  1.235458f,   1.5400305f,  1.1276317f,  0.87588125f, 0.86032051f, 0.85383415f,
    0.645886f,   0.71008718f, 0.42719045f, 0.53078914f, 0.45722854f, 0.44373047f, 0.24966194f,
    0.29417747f, 0.29619178f, 0.33424059f, 0.24858296f, 0.22986536f, 0.24186391f};
constexpr float kBweOutputMinima[kBweWideOrder] = {
    -1.7353194f,  -1.2842265f,  -0.66024095f, -0.83121955f, -0.76265979f,
    -0.7561323f,  -0.61341929f, -0.53980762f, -0.47918335f, -0.43239927f,
    -0.33296356f, -0.45863762f, -0.42271563f, -0.45551011f, -0.3588123f,
    -0.31657833f, -0.34914052f, -0.27507514f, -0.25861663f, -0.2495296f};

}  // namespace OrvanRTC

#endif  // MODULES_AUDIO_CODING_BAND_EXTENSION_BWE_NETWORK_RANGES_H_
