// Which of several requests for a lower rate really limit a sender, depending on how many packets
// it sends a second.
#ifndef MODULES_RTP_RTCP_RTCP_TMMBR_H_
#define MODULES_RTP_RTCP_RTCP_TMMBR_H_

#include <cstdint>
#include <span>

#include "modules/rtp_rtcp/rtcp_records.h"

namespace OrvanRTC {

// Requests without a rate or without overhead do not count.
TmmbrSet FindBoundingSet(std::span<const TmmbrEntry> candidates);

// In kbit/s, and never below 30. False without candidates.
bool MinimumBitRate(std::span<const TmmbrEntry> candidates, uint32_t* kbps);

// maximum_kbps: 0 for none.
TmmbrSet LimitBitRates(std::span<const TmmbrEntry> set, uint32_t maximum_kbps);

}  // namespace OrvanRTC

#endif  // MODULES_RTP_RTCP_RTCP_TMMBR_H_
