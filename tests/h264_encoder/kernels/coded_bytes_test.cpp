/*
 * Checks the two last steps that make a slice's bytes: arithmetic coding and the escaping of start
 * codes. For the first, random bins go through the encoder's fast forms, Flush ends the slice, and
 * a plain bit-by-bit decoder must read back the same bins. Both sides have to start from the same
 * context states and range, or they drift apart. For the second, known byte strings are compared
 * with their escaped forms, and then the fast form with the plain one at many addresses and
 * lengths.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "h264_encoder/kernels/cabac.h"
#include "h264_encoder/kernels/nal_escape.h"

namespace OrvanRTC {
namespace {

// The arithmetic decoder as the standard describes it, bit by bit.
class Decoder {
 public:
  // The first nine bits fill the offset, as many as a range of up to 510 needs. The bytes are held
  // by reference and must outlive the decoder.
  explicit Decoder(const std::vector<uint8_t>& bytes) : bytes_(bytes) {
    for (int i = 0; i < 9; ++i) offset_ = 2 * offset_ + ReadBit();
  }

  int Decision(uint8_t* state) {
    // The lowest bit of a state is its likelier value and the rest picks the table row. The range
    // lies between 256 and 510 here, so its two bits below the top one pick the column: 256 gives
    // 0 and 510 gives 3.
    const int lps_range = cabac_lps_range_table[*state >> 1][(range_ >> 6) & 3];
    int bin = *state & 1;
    range_ -= lps_range;
    // The unlikely value owns the upper part of the interval. An offset that lands there is moved
    // down by the likely part, and the bin turns over.
    if (offset_ >= range_) {
      offset_ -= range_;
      range_ = lps_range;
      bin ^= 1;
    }
    *state = cabac_state_transition_table[*state][bin];
    Renormalise();
    return bin;
  }

  // Both values are equally likely, so doubling the offset does the work of halving the range. The
  // range stays as it is and needs no renormalising.
  int Bypass() {
    offset_ = 2 * offset_ + ReadBit();
    if (offset_ < range_) return 0;
    offset_ -= range_;
    return 1;
  }

  int Terminal() {
    range_ -= 2;
    // A 1 ends the slice, so nothing is read after it and the state needn't be put in order.
    if (offset_ >= range_) return 1;
    Renormalise();
    return 0;
  }

 private:
  void Renormalise() {
    // A range of 100, for example, doubles twice to 400 and takes in two bits.
    for (; range_ < 256; range_ *= 2) offset_ = 2 * offset_ + ReadBit();
  }
  int ReadBit() {
    const size_t byte = position_ / 8;
    // Highest bit first. Past the end it reads zeros, since the decoder looks ahead of the last
    // bin.
    const int bit = byte < bytes_.size() ? bytes_[byte] >> (7 - position_ % 8) & 1 : 0;
    ++position_;
    return bit;
  }

  const std::vector<uint8_t>& bytes_;
  size_t position_ = 0;
  int range_ = 510;
  int offset_ = 0;
};

// Ends a slice: a terminating 1 bin, then all that is pending.
void Flush(h264_cabac_t* cb) {
  // The top two values of the interval stand for the terminating 1. The lowest bit is set as the
  // stop bit.
  cb->i_low = ((cb->i_low + cb->i_range - 2) | 1) << 9;
  cb->i_queue += 9;
  h264_cabac_putbyte(cb);
  h264_cabac_putbyte(cb);
  // Moves the bits that are left up to a byte's edge. i_queue must not be above zero here, or the
  // shift count would be negative.
  cb->i_low <<= -cb->i_queue;
  cb->i_queue = 0;
  h264_cabac_putbyte(cb);
  // No carry can come any more, so the bytes held back go out as the ones they are.
  for (; cb->i_bytes_outstanding > 0; --cb->i_bytes_outstanding) *cb->p++ = 0xff;
}

constexpr int kBypass = 1024;  // in place of a context
constexpr int kTerminal = 1025;
struct Bin {
  int context;
  int value;
};

// Mostly random. But while the interval lies across the place where a carry begins, bypass bins
// that keep it there hold back byte after byte of ones.
Bin NextBin(const h264_cabac_t& cb, std::mt19937& random) {
  // The bit of i_low that a carry would set; it moves up as i_queue grows.
  const int carry = 1 << (cb.i_queue + 18);
  if (cb.i_low < carry && cb.i_low + cb.i_range > carry && random() % 256 != 0) {
    // Picks the half of the doubled interval that still holds the place. With the place at 512, a
    // low of 300 and a range of 400, twice the place is 1024 and the halves meet at 1000, so the
    // bin is 1 and the interval becomes 1000 to 1400.
    return {kBypass, 2 * carry >= 2 * cb.i_low + cb.i_range};
  }
  const int kind = random() % 16;
  if (kind == 0) return {kTerminal, 0};
  // Of sixteen kinds, one is terminal, three are bypass and twelve use a context.
  return {kind < 4 ? kBypass : static_cast<int>(random() % 1024), static_cast<int>(random() & 1)};
}

void Encode(h264_cabac_t* cb, const Bin& bin) {
  if (bin.context == kTerminal) {
    h264_cabac_encode_terminal_fast(cb);
  } else if (bin.context == kBypass) {
    // The value goes in as a mask: 0 stays 0 and 1 becomes -1, with all bits set.
    h264_cabac_encode_bypass_fast(cb, -bin.value);
  } else {
    h264_cabac_encode_decision_fast(cb, bin.context, bin.value);
  }
}

TEST(CodedBytesTest, MillionsOfBinsComeBackThroughLongRunsOfOnes) {
  constexpr int kBins = 2'000'000;
  std::mt19937 random(1);
  std::vector<uint8_t> bytes(1 + kBins);
  h264_cabac_t cb = {};
  cb.i_range = 510;
  cb.i_queue = -9;
  cb.p_start = cb.p = bytes.data() + 1;  // a carry looks at the byte before
  for (uint8_t& state : cb.state) state = static_cast<uint8_t>(2 + random() % 126);
  // Copied before the encoder starts changing them; the decoder has to begin from the same states.
  std::vector<uint8_t> states(cb.state, cb.state + 1024);
  std::vector<Bin> bins;
  int longest_wait = 0;
  int runs_turned_to_zeros = 0;
  for (int i = 0; i < kBins; ++i) {
    bins.push_back(NextBin(cb, random));
    const int waiting = cb.i_bytes_outstanding;
    const uint8_t* const place = cb.p;
    Encode(&cb, bins.back());
    longest_wait = std::max(longest_wait, cb.i_bytes_outstanding);
    // Held bytes go out as 0xff, or as 0 if a carry ran through them. A zero where the first of
    // them was due therefore shows a carry.
    runs_turned_to_zeros += waiting > 1 && cb.p > place && *place == 0;
  }
  Flush(&cb);
  // Without long waits and carries in numbers, the bins would come back without having tested
  // either.
  EXPECT_GT(longest_wait, 100);
  EXPECT_GT(runs_turned_to_zeros, 100);
  // No carry may run out past the start of the slice.
  EXPECT_EQ(0, bytes[0]);

  const std::vector<uint8_t> slice(cb.p_start, cb.p);
  Decoder decoder(slice);
  for (int i = 0; i < kBins; ++i) {
    const int context = bins[i].context;
    const int value = context == kTerminal ? decoder.Terminal()
                      : context == kBypass ? decoder.Bypass()
                                           : decoder.Decision(&states[context]);
    ASSERT_EQ(bins[i].value, value) << "bin " << i;
  }
  // The terminating 1 that Flush wrote.
  EXPECT_EQ(1, decoder.Terminal());
}

TEST(CodedBytesTest, PayloadNeverLooksLikeAStartCode) {
  using Bytes = std::vector<uint8_t>;
  // After two zeros, a 3 is put before any byte up to 3, and the count of zeros starts again. Five
  // zeros and a 2 thus become 0 0 3 0 0 3 0 2. A 4 needs nothing, nor do two zeros at the end.
  const struct {
    Bytes payload;
    Bytes escaped;
  } cases[] = {{{}, {}},
               {{0, 0}, {0, 0}},
               {{0, 0, 0, 0}, {0, 0, 3, 0, 0}},
               {{0, 0, 3}, {0, 0, 3, 3}},
               {{0, 0, 1}, {0, 0, 3, 1}},
               {{0, 0, 4}, {0, 0, 4}},
               {{0, 0, 0, 0, 0, 2}, {0, 0, 3, 0, 0, 3, 0, 2}},
               {{9, 0, 0, 5, 0, 0}, {9, 0, 0, 5, 0, 0}}};
  for (const CpuFeatures features : {kCpuPlain, CpuInfo::Features()}) {
    h264_nal_escape_t escape;
    h264_nal_escape_init(&escape, features);
    for (const auto& c : cases) {
      // Also in the middle of a longer payload, where fast forms take whole blocks.
      for (const size_t before : {0, 1, 40, 63}) {
        // Sevens need no escaping, so they only shift the payload's place.
        Bytes source(before, 7);
        source.insert(source.end(), c.payload.begin(), c.payload.end());
        const size_t size = source.size();
        // Fast forms may read past the end. What they find are zeros, so a form that took them for
        // payload would add a 3 after an ending of two zeros.
        source.resize(size + 64);
        Bytes expected(before, 7);
        expected.insert(expected.end(), c.escaped.begin(), c.escaped.end());
        Bytes out(2 * size + 64);
        const uint8_t* const end = escape(out.data(), source.data(), source.data() + size);
        EXPECT_EQ(expected, Bytes(const_cast<const uint8_t*>(out.data()), end));
      }
    }
  }
}

TEST(CodedBytesTest, FastEscapingGivesTheSameBytesAtEveryAddress) {
  h264_nal_escape_t escape;
  h264_nal_escape_init(&escape, CpuInfo::Features());
  std::mt19937 random(5);
  alignas(64) uint8_t source[64 + 100 + 64];
  // At worst 100 zeros grow by 49 bytes to 149. The 64 before and after leave room for the shifted
  // start and for writing whole blocks.
  alignas(64) uint8_t out[64 + 150 + 64];
  uint8_t expected[150];
  for (int length = 0; length <= 100; ++length) {
    for (int address = 0; address < 64; ++address) {
      // About eleven bytes in fifteen are zero and none is above 4, so nearly every place tests
      // the rule or its limit.
      for (uint8_t& byte : source) byte = random() % 3 == 0 ? random() % 5 : 0;
      const uint8_t* const src = source + address;
      // 7 has no factor in common with 64, so for each length the 64 source addresses meet 64
      // different destination addresses.
      uint8_t* const dst = out + (7 * address + length) % 64;
      const int64_t size = h264_nal_escape(expected, src, src + length) - expected;
      ASSERT_EQ(size, escape(dst, src, src + length) - dst) << length << " at " << address;
      ASSERT_TRUE(std::equal(expected, expected + size, dst)) << length << " at " << address;
    }
  }
}

}  // namespace
}  // namespace OrvanRTC
