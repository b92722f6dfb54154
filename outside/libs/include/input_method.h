#ifndef INPUT_METHOD_H
#define INPUT_METHOD_H

/*
 * libinput_method: turns pinyin into Chinese words. Texts are NUL-terminated UTF-8; those that come back
 * belong to the library and are good until its next call. One thread at a time.
 *
 * A session is opened, and then each round of commands is followed by get_result():
 *
 *     cmd_click_clear, cmd_change_mode("py26"), cmd_click_codes("nihao"), cmd_click_more
 *         {"status":"0","codes":"nihao","pinyin":"ni'hao","cand_count":2,"cands":["你好","拟好"]}
 *     cmd_click_cand_by_str("你好")
 *         {"status":"0","codes":"","pinyin":"","cand_count":1,"cands":["吗"]}
 *
 * "codes" are the letters that every candidate uses up.
 */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* 0, or another number when the folder's dictionary is incomplete or damaged. */
int32_t session_open(const char* folder);
void session_close(void);

void cmd_click_clear(void);
/* "py26": letters of a full keyboard. No other mode finds anything. */
void cmd_change_mode(const char* mode);
/* More letters behind those that are there. */
void cmd_click_codes(const char* letters);
void cmd_click_backspace(void);
/* All candidates instead of the first few. */
void cmd_click_more(void);
/* Chooses a word; the candidates are then those that may follow it. */
void cmd_click_cand(int32_t index);
void cmd_click_cand_by_str(const char* word);
/* Leaves the candidates that begin as this one does. */
void cmd_click_filter(int32_t index);
void cmd_click_filter_by_str(const char* beginning);

const char* get_result(void);
/* {"cmd":"cmd_click_more"}: what was called last. */
const char* get_last_cmd_json(void);

#ifdef __cplusplus
}
#endif

#endif
