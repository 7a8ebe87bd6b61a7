#ifndef PLATFORM_SIM_DESKTOP_H_
#define PLATFORM_SIM_DESKTOP_H_

#include <stdint.h>

/* clang-format off */
#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* The far side of the simulated desktop: screen, windows, mouse cursor.
   A window is a number above 0; the same number as a pointer is its handle. Pixels have
   blue in the lowest byte, rows run from the top. int results: 0, or -1 for an unknown
   window or a bad value, unless said. */
enum { SIM_HIDDEN = 0, SIM_SHOWN = 1, SIM_MINIMISED = 2 };
int SimScreen_Set(int left, int top, int width, int height, int dpi); /* all monitors together */
int SimScreen_Read(int left, int top, int width, int height, uint32_t* pixels);
int SimWindow_Open(const char* title, int left, int top, int width, int height); /* its number */
int SimWindow_Close(int window);
int SimWindow_Place(int window, int left, int top, int width, int height);  /* and to the front */
int SimWindow_Show(int window, int state);
int SimWindow_Dress(int window, const char* class_name, int owner, int app_window);
int SimWindow_Paint(int window, int x, int y, int width, int height,
                    const uint32_t* pixels);                       /* window 0: the wallpaper */
int SimWindow_Read(int window, int x, int y, int width, int height, uint32_t* pixels);
intptr_t SimWindow_Send(int window, uint32_t message, uintptr_t word, void* data);
                                                              /* what its procedure answers */
int SimCursor_Set(int width, int height, int hot_x, int hot_y, const uint32_t* mask,
                  const uint32_t* colour);  /* no colour: the mask has twice the height */
int SimDesktop_SetInput(const char* name);  /* another input desktop; "Default" at first */
int SimDesktop_SetComposition(int state);   /* 0 off, 1 on, -1: the system has none */
int SimDesktop_Composition(void);
int SimDesktop_Fail(const char* call, int times);               /* as SimCamera_Fail */
int SimDesktop_Reset(void);                 /* start state: windows close, contexts stay valid */

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
/* clang-format on */

#endif /* PLATFORM_SIM_DESKTOP_H_ */
