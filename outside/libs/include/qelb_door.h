#ifndef QELB_DOOR_H
#define QELB_DOOR_H

/*
 * A door into the stand-in libraries for tests; the client never includes it. All of it is used on the
 * pumping thread.
 */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* The next `times` calls of frame_init answer `code`. The environment variable QELB_FAIL_STARTS does the same
 * from the start, with code 1. */
void qelb_fail_starts(int32_t times, int32_t code);

/* Buffers that were handed out and not released. */
int32_t qelb_live_buffers(void);
/* Requests without an answer. */
int32_t qelb_open_requests(void);

/* Delivers an event with the next pump. `kind`: "world", "friend", "message" or "phone"; null data: no
 * message. */
void qelb_push_event(const char* kind, int32_t type, int32_t errorCode, int32_t detailErrorCode,
                     const void* data, int32_t length);
/* The next request `function` ("world_get_role_list") gets this answer and never reaches the server. */
void qelb_answer_next(const char* function, int32_t status, const void* data, int32_t length);

/* ---- Rooms (libqelb_rtc) ------------------------------------------------------------------------------- */

/* A grey frame, which reaches the callback with the next pump, whether the live room is joined or not. */
void qelb_push_frame(uint64_t userID, int32_t width, int32_t height);
/* Frames that were handed out and not released. */
int32_t qelb_live_frames(void);
/* The calls since it was last asked, one a line: "rtc_nearroom_start near-1 42 1", without tokens and contexts.
 * The first time begins the record. Valid until the next time. */
const char* qelb_room_calls(void);

#ifdef __cplusplus
}
#endif

#endif
