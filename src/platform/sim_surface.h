#ifndef PLATFORM_SIM_SURFACE_H_
#define PLATFORM_SIM_SURFACE_H_

#include <stdint.h>

/* clang-format off */
#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* The far side of the simulated display adapter. Windows come from sim_desktop.h, and
   SimWindow_Read shows what has been drawn into them. int results: 0, or -1 for an
   unknown window or a bad value, unless said. */
int SimSurface_Await(int window, int pictures, int timeout_ms);
      /* waits until so many pictures have been drawn into the window since it was opened;
         how many have been */
int SimSurface_Lose(int ms);             /* all devices are lost for so long, then want a reset */
int SimSurface_SetHardware(int level);   /* 2 with transform and lighting (at first), 1 without,
                                            0 reference device only, -1 no device at all */
int SimSurface_SetFrequency(int hertz);  /* 60 at first; 0: unknown; -1: the question fails */
int SimSurface_Fail(const char* call, int times);  /* the next calls of that Windows name fail
                                 ("IDirect3DDevice9::CreateTexture"); -1: no such name */
int SimSurface_Reset(void);              /* start state; -1 while a device exists */

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
/* clang-format on */

#endif /* PLATFORM_SIM_SURFACE_H_ */
