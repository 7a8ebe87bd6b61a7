// The fixed measures of the 14 kHz mode.
#ifndef G7221C_FRAME_LAYOUT_H_
#define G7221C_FRAME_LAYOUT_H_

namespace OrvanRTC {

constexpr int kFrameSize = 640;  // samples and transform coefficients
constexpr int kRegions = 28;     // bands of equal width, from the bottom up; the rest is not coded
constexpr int kRegionSize = 20;
constexpr int kCodedSize = kRegions * kRegionSize;
constexpr int kMaxWords = 60;

// The control value of a frame says how many steps of fewer bits its regions took.
constexpr int kControlBits = 5;
constexpr int kControlValues = 1 << kControlBits;

// A region's power index p stands for a standard deviation of 2^(p / 2), that is steps of 3 dB.
constexpr int kLowestPower = -15;
constexpr int kHighestPower = 24;
// The lowest region is sent as p + 7 in 5 bits, the others as differences to the one below.
constexpr int kFirstPowerBits = 5;
constexpr int kFirstPowerOffset = 7;
constexpr int kLowestDifference = -12;
constexpr int kDifferences = 24;

}  // namespace OrvanRTC

#endif  // G7221C_FRAME_LAYOUT_H_
