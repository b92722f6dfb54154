#ifndef QELB_FRAME_H
#define QELB_FRAME_H

/*
 * libqelb_frame: the core of the qelb libraries. It carries their networking, their one queue of callbacks
 * and their memory. It is started first and shut down last.
 *
 * Threads: call everything from one thread. Callbacks of all qelb libraries arrive on that thread, from
 * inside frame_update; frame_init's callback may also come during frame_init. Every function may be called
 * from inside a callback; callbacks never nest.
 *
 * Texts that go in are NUL-terminated UTF-8 or null, and are copied.
 * Buffers that come out belong to the caller.
 */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* 0 is success; after a failure frame_init may be called again. */
typedef void (*frame_init_cb)(int32_t code);
/* `data`: `len` bytes of UTF-8 without a terminator, released by the receiver with frame_memory_free.
 * `level`: 0 debug, 1 info, 2 warning, 3 error. */
typedef void (*frame_log_cb)(int32_t level, void* data, int32_t len);

/* `options`: a JSON object with the texts (or nulls) platform, ak, sk, env, data_path, device_id,
 * device_name, client_version, client_channel, api_gateway_domain, business_domain, log, log_level and
 * meta_capability_domain. */
void frame_init(const char* options, frame_init_cb cb);
/* Delivers everything that is queued. Once per frame, also before frame_init has answered. */
void frame_update(void);
/* Drops what is queued. */
void frame_uninit(void);

/* Releases a buffer that any of the qelb libraries handed out; also works after frame_uninit. */
void frame_memory_free(void* buffer);

/* `json`: the host's current risk facts. */
void frame_set_risk(const char* json);
/* The last callback counts. */
void frame_set_log_callback(frame_log_cb cb);

#ifdef __cplusplus
}
#endif

#endif
