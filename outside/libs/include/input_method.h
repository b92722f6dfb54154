#ifndef INPUT_METHOD_H
#define INPUT_METHOD_H

/*
 * libinput_method: converts pinyin to Chinese words. Strings are NUL-terminated UTF-8. Returned strings
 * belong to the library and are valid until its next call. Call the library from one thread at a time.
 *
 * Open a session first. Then send some commands, and call get_result() to see their effect:
 *
 *     cmd_click_clear, cmd_change_mode("py26"), cmd_click_codes("nihao"), cmd_click_more
 *         {"status":"0","codes":"nihao","pinyin":"ni'hao","cand_count":2,"cands":["你好","拟好"]}
 *     cmd_click_cand_by_str("你好")
 *         {"status":"0","codes":"","pinyin":"","cand_count":1,"cands":["吗"]}
 *
 * "codes" are the letters typed so far. Every candidate stands for all of them.
 */

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Returns 0 on success, or another number if the dictionary in `folder` is incomplete or damaged. */
int32_t session_open(const char* folder);
void session_close(void);

void cmd_click_clear(void);
/* Sets the keyboard. "py26" is pinyin on a full keyboard; other modes find no words. */
void cmd_change_mode(const char* mode);
/* Adds letters after those typed so far. */
void cmd_click_codes(const char* letters);
void cmd_click_backspace(void);
/* Makes get_result() return all candidates instead of the first few. */
void cmd_click_more(void);
/* The next two functions choose a word. After that, the candidates are words that may follow it. */
void cmd_click_cand(int32_t index);
void cmd_click_cand_by_str(const char* word);
/* The next two functions keep only the candidates that begin with the given one, or with `beginning`. */
void cmd_click_filter(int32_t index);
void cmd_click_filter_by_str(const char* beginning);

const char* get_result(void);
/* Returns the last command, for example {"cmd":"cmd_click_more"}. */
const char* get_last_cmd_json(void);

#ifdef __cplusplus
}
#endif

#endif
