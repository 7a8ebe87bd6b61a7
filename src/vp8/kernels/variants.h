// What fills the kernel table: plain forms, then one function for each file of better ones, which
// runs only on a processor that has the instructions.
//
// The files of better forms keep everything else in anonymous namespaces, also what they share
// through headers: of an inline function in several of them the linker would keep one, perhaps the
// one that an older processor cannot run.
#ifndef VP8_KERNELS_VARIANTS_H_
#define VP8_KERNELS_VARIANTS_H_

namespace OrvanRTC {

struct vp8_kernel_table;

void vp8_init_interpolation(vp8_kernel_table* table);
void vp8_init_intra_prediction(vp8_kernel_table* table);
void vp8_init_inverse_transforms(vp8_kernel_table* table);
void vp8_init_loop_filters(vp8_kernel_table* table);
void vp8_init_postproc(vp8_kernel_table* table);
void vp8_init_sad(vp8_kernel_table* table);
void vp8_init_variance(vp8_kernel_table* table);
void vp8_init_residual(vp8_kernel_table* table);

void vp8_init_interpolation_sse2(vp8_kernel_table* table);
void vp8_init_intra_prediction_sse2(vp8_kernel_table* table);
void vp8_init_inverse_transforms_sse2(vp8_kernel_table* table);
void vp8_init_loop_filters_sse2(vp8_kernel_table* table);
void vp8_init_postproc_sse2(vp8_kernel_table* table);
void vp8_init_residual_sse2(vp8_kernel_table* table);
void vp8_init_sad_sse2(vp8_kernel_table* table);
void vp8_init_variance_sse2(vp8_kernel_table* table);

void vp8_init_interpolation_ssse3(vp8_kernel_table* table);
void vp8_init_postproc_ssse3(vp8_kernel_table* table);

void vp8_init_sad_sse41(vp8_kernel_table* table);

}  // namespace OrvanRTC

#endif  // VP8_KERNELS_VARIANTS_H_
