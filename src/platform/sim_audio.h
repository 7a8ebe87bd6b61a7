#ifndef PLATFORM_SIM_AUDIO_H_
#define PLATFORM_SIM_AUDIO_H_

#include <stdint.h>

/* clang-format off */
#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

/* The far side of the simulated sound machine: mouths, ears, hands and cables.
   int results: 0, or -1 for an unknown id or a bad value, unless said. Where a
   microphone or a speaker is asked for, a null id is the default one (console).
   At first there are "sim-microphone" with one channel and "sim-speakers" with two,
   both at 48000 frames a second. A frame is one sample for each channel, so a buffer for
   n frames of the speakers holds 2 * n samples, left and right in turn.
   What is written to a microphone waits until it is recorded, and speakers keep some
   seconds for their listener: write in real time, from the start of the call on, and
   read away what is old, or voices seem late.
   Nobody is told of a new default device: set it before the state of the device that
   is plugged in or out with it. */
enum { SIM_ACTIVE = 1, SIM_DISABLED = 2, SIM_NOT_PRESENT = 4, SIM_UNPLUGGED = 8 };
enum { SIM_ROLE_CONSOLE = 0, SIM_ROLE_COMMUNICATIONS = 2 };
enum {                     /* faults; value 0 ends each */
  SIM_FAIL_CALL = 1,       /* the value-th Windows-named call on the endpoint from now on fails, once */
  SIM_NO_EVENTS = 2,       /* 1: its streams stand still, no events and no data */
  SIM_PACKET_FRAMES = 3,   /* frames per capture packet instead of 10 ms */
  SIM_POSITION_BITS = 4,   /* wave positions wrap at 2^value, 16..32 */
  SIM_START_DELAY = 5,     /* starting a stream takes value ms */
  SIM_CLOCK_PPM = 6,       /* its clock is value millionths fast; negative: slow */
  SIM_NO_VOLUME = 7,       /* 1: every volume and mute call fails */
  SIM_FLAT_VOLUME = 8      /* 1: least and greatest volume are equal */
};
struct SimMixerLine {      /* one control of one line; several controls, several entries */
  int mixer, destination;
  int source;              /* -1: the destination line itself */
  int kind;                /* 0 other, 1 speakers, 2 headphones, 3 wave-in, 4 microphone */
  int state;               /* 0 inactive, 1 active, 2 active but disconnected */
  int control;             /* 0 none, 1 volume, 2 mute, 3 on/off, 4 loudness, 5 boolean, 6 mux */
  int minimum, maximum, value;  /* mux: maximum = number of items, value = the selected one */
};
int   SimAudio_Add(const char* id, const char* name, int capture, int rate, int channels);
int   SimAudio_SetState(const char* id, int state);
int   SimAudio_SetDefault(int capture, int role, const char* id);
int   SimAudio_WriteMic(const char* id, const int16_t* frames, int count);   /* frames taken */
int   SimAudio_ReadSpeaker(const char* id, int16_t* frames, int count,       /* frames read; */
                           int timeout_ms);         /* room for count * channels samples */
int   SimAudio_SetEcho(const char* mic, const char* speaker, int delay_ms, float gain);
int   SimAudio_SetVolume(const char* id, float db, int mute);
float SimAudio_Volume(const char* id);                                       /* dB */
int   SimAudio_Gaps(const char* id);                     /* 10 ms blocks lost since the last call */
int   SimAudio_Fault(const char* id, int kind, int value);
int   SimAudio_SetMixer(const struct SimMixerLine* lines, int count);        /* 0: own table again */
void  SimSystem_SetVersion(int major, int minor, int service_pack);
void  SimKeys_Press(int virtual_key);
int   SimAudio_Reset(void);                     /* -1 while a stream or a listener is open */

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
/* clang-format on */

#endif /* PLATFORM_SIM_AUDIO_H_ */
