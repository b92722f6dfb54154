#ifndef QELB_FRAME_H
#define QELB_FRAME_H

/*
 * libqelb_frame: the core of the qelb libraries. It has their networking, their common queue of callbacks,
 * and their memory functions. Start it before the other libraries, and shut it down after them.
 *
 * Threads: call all functions on one thread. The callbacks of all qelb libraries run on that thread, inside
 * frame_update(). The callback of frame_init() may also run inside frame_init(). Callbacks may call every
 * function. A callback never runs inside another one.
 *
 * Strings that you pass in are NUL-terminated UTF-8 or null, and are copied. You own the buffers that you
 * get.
 */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* `code`: 0 on success. After a failure, frame_init() may be called again. */
typedef void (*frame_init_cb)(int32_t code);
/* `data`: `len` bytes of UTF-8 without a terminator. The receiver releases them with frame_memory_free().
 * `level`: 0 debug, 1 info, 2 warning, 3 error. */
typedef void (*frame_log_cb)(int32_t level, void* data, int32_t len);

/* `options`: a JSON object with these strings, each of which may be null: platform, ak, sk, env, data_path,
 * device_id, device_name, client_version, client_channel, api_gateway_domain, business_domain, log, log_level
 * and meta_capability_domain. */
void frame_init(const char* options, frame_init_cb cb);
/* Runs all callbacks that are due. Call this once per frame, even before the callback of frame_init() has
 * run. */
void frame_update(void);
/* Drops all callbacks that haven't run yet. */
void frame_uninit(void);

/* Releases a buffer from any of the qelb libraries. Also works after frame_uninit(). */
void frame_memory_free(void* buffer);

/* `json`: the client's current data with which a server can detect fraud. */
void frame_set_risk(const char* json);
/* Sets the callback for log messages, in place of the previous one. */
void frame_set_log_callback(frame_log_cb cb);

#ifdef __cplusplus
}
#endif

#endif
