#ifndef PLATFORM_SIM_CAMERA_H_
#define PLATFORM_SIM_CAMERA_H_

#include <stdint.h>

/* clang-format off */
#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* The far side of the simulated cameras: what they look at, and the hands on their plugs.
   A camera is a number above 0; at first there is number 1, which films 640x480, or
   1280x720 when larger pictures are sent. What it is shown is stretched to its format, and the
   engine cuts that to the shape that it sends: a picture of 640x360 loses an eighth above and
   below. For other shapes plug in a camera.
   int results: 0, or -1 for an unknown camera or a bad value, unless said. */
enum {                       /* faults; value 0 ends each */
  SIM_CAMERA_STILL = 1,      /* 1: it runs, but delivers nothing */
  SIM_CAMERA_SHORT = 2       /* its samples are value bytes short */
};
struct SimCameraFormat {
  const char* subtype;       /* "I420" "IYUV" "YUY2" "UYVY" "HDYC" "MJPG" "RGB24" "RGB565"
                                "dvsl" "dvsd" "dvhd"; anything else is an unknown one */
  int width, height, fps;
  int rate_list;             /* 1: tells its rates, and any rate up to fps can be set */
  int block;                 /* format block: 1 short, 2 long, 3 long and interlaced */
};
int SimCamera_Plug(const char* path, const char* description, const char* friendly_name,
                   const struct SimCameraFormat* formats, int count);  /* its number; a null
                                                            text is a property it lacks */
int SimCamera_Unplug(int camera);
int SimCamera_Show(int camera, const uint8_t* i420, int width, int height);
                                           /* stays until the next; null: the test scene */
int SimCamera_Fault(int camera, int kind, int value);
int SimCamera_Fail(const char* call, int times);  /* the next calls of that Windows name fail
                                      ("IMediaControl::Pause"); -1: there is no such name */
int SimCamera_Reset(void);                        /* start state; -1 while a camera is open */

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
/* clang-format on */

#endif /* PLATFORM_SIM_CAMERA_H_ */
