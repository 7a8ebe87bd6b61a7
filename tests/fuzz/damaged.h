// What a network, or somebody with a purpose, makes of a payload.
#ifndef TESTS_FUZZ_DAMAGED_H_
#define TESTS_FUZZ_DAMAGED_H_

#include <cstdint>
#include <random>
#include <vector>

namespace OrvanRTC {

using Payload = std::vector<uint8_t>;

inline Payload Damaged(Payload payload, std::mt19937& random) {
  switch (random() % 4) {
    case 0:  // a few flipped bits
      for (int n = 1 + random() % 4; n > 0; --n) {
        payload[random() % payload.size()] ^= 1 << random() % 8;
      }
      break;
    case 1:  // cut short, or with something behind it
      payload.resize(random() % (2 * payload.size()), static_cast<uint8_t>(random()));
      break;
    case 2:  // a good start
      for (size_t i = random() % payload.size(); i < payload.size(); ++i) {
        payload[i] = static_cast<uint8_t>(random());
      }
      break;
    default:
      payload.resize(random() % 8 == 0 ? random() % 3001 : random() % 130);
      for (uint8_t& byte : payload) byte = static_cast<uint8_t>(random());
  }
  return payload;
}

}  // namespace OrvanRTC

#endif  // TESTS_FUZZ_DAMAGED_H_
