// Which of a stream's packets arrived, for the loss figures that its sender gets.
#ifndef MODULES_VBFEC_DECODER_LOSS_MAP_H_
#define MODULES_VBFEC_DECODER_LOSS_MAP_H_

#include <array>
#include <cstdint>

namespace OrvanRTC {

struct LossFigures {
  double loss_rate = 0;  // 0 to 1; a repaired packet counts as lost
  int max_burst = 0;     // packets in a row
  int most_often_burst = 0;
  int most_often_burst_count = 0;
};

class LossMap {
 public:
  // The next packet starts a new map.
  void Restart() { restart_ = true; }
  bool IsRestarting() const { return restart_; }

  // `index` and `packets_in_frame` count data and parity packets.
  void OnPacket(uint16_t sequence_number, int index, int packets_in_frame);

  // `first_sequence_number` is that of the frame's packet 0. What is missing of a frame with parity
  // counts as repaired.
  void OnFrameReleased(uint16_t first_sequence_number, int packets_in_frame, bool has_parity);

  // Over all frames but the newest one, which may still be on its way; restarts.
  LossFigures Report();

  // Smoothed over the reports, 0 to 1.
  double UnrepairedLoss() const { return unrepaired_loss_; }

 private:
  static constexpr uint32_t kEntries = 16384;
  enum Entry : uint8_t { kMissing, kReceived, kRepaired };

  uint32_t Unwrapped(uint16_t sequence_number, int index) const;

  std::array<Entry, kEntries> map_ = {};
  uint32_t start_ = 0;   // sequence number of the first entry; numbers go on after 65,535
  uint32_t newest_ = 0;  // of the newest frame's packet 0
  bool restart_ = true;
  double unrepaired_loss_ = 0;
};

}  // namespace OrvanRTC

#endif  // MODULES_VBFEC_DECODER_LOSS_MAP_H_
