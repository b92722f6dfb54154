#ifndef QELB_TEST_H
#define QELB_TEST_H

/*
 * Functions with which tests control the stand-ins for the qelb libraries. The client never includes this
 * file. Call them on the thread that calls frame_update().
 */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Lets the next `times` calls of frame_init() fail with `code`. The environment variable QELB_FAIL_STARTS
 * sets `times` for a new process, with code 1. */
void qelb_fail_starts(int32_t times, int32_t code);

/* Returns the number of buffers that were handed out and not released yet. */
int32_t qelb_live_buffers(void);
/* Returns the number of requests that have no response yet. */
int32_t qelb_open_requests(void);

/* Delivers an event in the next frame_update(). `kind`: "world", "friend", "message" or "phone". If `data` is
 * null, the event has no message. */
void qelb_push_event(const char* kind, int32_t type, int32_t errorCode, int32_t detailErrorCode,
                     const void* data, int32_t length);
/* Sets the response to the next call of `function`, for example "world_get_role_list". That request isn't
 * sent to the server. */
void qelb_answer_next(const char* function, int32_t status, const void* data, int32_t length);

/* ---- Rooms (libqelb_rtc) ------------------------------------------------------------------------------- */

/* Passes a grey video frame to the live room's callback in the next frame_update(), even if the room isn't
 * joined. */
void qelb_push_frame(uint64_t userID, int32_t width, int32_t height);
/* Returns the number of video frames that were handed out and not released yet. */
int32_t qelb_live_frames(void);
/* Returns the calls of rtc functions since the previous qelb_room_calls(), one per line, for example
 * "rtc_nearroom_start near-1 42 1". Tokens and contexts are left out. The first call only starts the
 * recording. The string is valid until the next call. */
const char* qelb_room_calls(void);

#ifdef __cplusplus
}
#endif

#endif
