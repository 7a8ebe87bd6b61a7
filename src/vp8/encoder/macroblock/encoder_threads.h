// Threads that code rows of a frame, and the one that filters it.
#ifndef VP8_ENCODER_MACROBLOCK_ENCODER_THREADS_H_
#define VP8_ENCODER_MACROBLOCK_ENCODER_THREADS_H_

#include "vp8/encoder/vp8_comp.h"

namespace OrvanRTC {

// Sets cpi->threads, which stays null when the settings, the size or the machine allow none.
void vp8_create_encoder_threads(vp8_comp* cpi);
void vp8_remove_encoder_threads(vp8_comp* cpi);

// Codes all rows, the caller's thread among the others; their statistics are in cpi->mb afterwards.
void vp8_encode_rows_in_threads(vp8_comp* cpi);
// A row stays behind the one above it, whose samples, modes and contexts it needs. Both do nothing
// without threads.
void vp8_wait_for_row_above(const vp8_comp* cpi, int mb_row, int mb_col);
void vp8_report_progress(const vp8_comp* cpi, int mb_row, int finished_columns);

// Runs vp8_loopfilter_frame beside the caller. False without threads.
bool vp8_start_loop_filter(vp8_comp* cpi);
// vp8_loopfilter_frame says that the frame's level is known.
void vp8_release_filter_level(vp8_comp* cpi);
// Both return at once when no filter runs.
void vp8_wait_for_filter_level(vp8_comp* cpi);
void vp8_wait_for_loop_filter(vp8_comp* cpi);

}  // namespace OrvanRTC

#endif  // VP8_ENCODER_MACROBLOCK_ENCODER_THREADS_H_
