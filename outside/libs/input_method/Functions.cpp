#include <algorithm>
#include <exception>
#include <fstream>
#include <iterator>
#include <memory>
#include <nlohmann/json.hpp>

#include "outside/libs/include/input_method.h"
#include "outside/libs/input_method/Pinyin.h"

// The words come from the system's own pinyin dictionary, not from the five files that session_open() looks
// for. Those are only placeholders: session_open() checks that each file contains its own name.

namespace {

using input_method::JoinWords;
using input_method::Words;

constexpr const char* DictionaryFiles[] = {"cz5down.bin", "en5.bin", "fanti3.bin", "iec3dict.bin",
                                           "py3transprob.bin"};
/// Number of candidates in a result, until cmd_click_more() asks for all of them.
constexpr size_t FirstFewCandidates = 8;

struct Session {
    input_method::Pinyin pinyin;
    /// `mode`: the keyboard, as passed to cmd_change_mode(). `letters`: what the user has typed so far.
    std::string mode, letters;
    /// The letters, split into syllables.
    std::string syllables;
    std::vector<Words> candidates;
    /// Whether results have all candidates, instead of the first few.
    bool showsAllCandidates = false;
};

std::unique_ptr<Session> g_session;
/// `g_result`: the text that get_result() has returned. `g_command`: name of the last command.
std::string g_result, g_command;

bool IsIntact(const std::string& folder, const std::string& name) {
    std::ifstream file(folder + "/" + name, std::ios::binary);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    return text == "dictionary " + name + "\n";
}

/// Runs `command` if a session is open. Clears the candidates if the command throws an exception, for example
/// because there is no candidate with the number that the client has passed.
template <typename Command>
void RunCommand(const char* name, Command&& command) {
    g_command = name;  // for get_last_cmd_json()
    if (!g_session) return;
    try {
        command(*g_session);
    } catch (const std::exception&) {
        g_session->candidates.clear();
    }
}

/// Converts the typed letters to words again. Without letters, there are no candidates.
void UpdateCandidates(Session& session) {
    session.candidates.clear();
    session.syllables.clear();
    constexpr const char* PinyinOnFullKeyboard = "py26";
    const bool isPinyin = session.mode == PinyinOnFullKeyboard;
    if (!isPinyin || session.letters.empty()) return;
    session.candidates = session.pinyin.Convert(session.letters);
    session.syllables = session.pinyin.Syllables();
}

/// Ends the input with these words, and offers words that may follow them.
void ChooseWords(Session& session, Words words) {
    session.letters.clear();
    session.syllables.clear();
    session.candidates = session.pinyin.PredictNext(words);
}

/// Keeps only the candidates that begin with `beginning`.
void FilterCandidates(Session& session, const std::string& beginning) {
    std::erase_if(session.candidates,
                  [&](const Words& words) { return !JoinWords(words).starts_with(beginning); });
}

std::string TextOrEmpty(const char* text) { return text ? text : ""; }

}  // namespace

extern "C" {

int32_t session_open(const char* folder) {
    constexpr int32_t Success = 0, FileDamaged = 1, LoadingFailed = 2;
    session_close();
    // Only check the client's dictionary files, which are placeholders: Session uses the system's dictionary.
    for (const char* name : DictionaryFiles) {
        if (!IsIntact(TextOrEmpty(folder), name)) return FileDamaged;
    }
    try {
        g_session = std::make_unique<Session>();
        return Success;
    } catch (const std::exception&) {
        return LoadingFailed;
    }
}

void session_close(void) { g_session = nullptr; }

void cmd_click_clear(void) {
    RunCommand("cmd_click_clear", [](Session& session) {
        session.letters.clear();
        session.showsAllCandidates = false;
        UpdateCandidates(session);
    });
}

void cmd_change_mode(const char* mode) {
    RunCommand("cmd_change_mode", [&](Session& session) {
        session.mode = TextOrEmpty(mode);
        UpdateCandidates(session);
    });
}

void cmd_click_codes(const char* letters) {
    RunCommand("cmd_click_codes", [&](Session& session) {
        session.letters += TextOrEmpty(letters);
        UpdateCandidates(session);
    });
}

void cmd_click_backspace(void) {
    RunCommand("cmd_click_backspace", [](Session& session) {
        if (!session.letters.empty()) session.letters.pop_back();
        UpdateCandidates(session);
    });
}

void cmd_click_more(void) {
    RunCommand("cmd_click_more", [](Session& session) { session.showsAllCandidates = true; });
}

void cmd_click_cand(int32_t index) {
    RunCommand("cmd_click_cand",
               [&](Session& session) { ChooseWords(session, session.candidates.at(index)); });
}

void cmd_click_cand_by_str(const char* word) {
    RunCommand("cmd_click_cand_by_str", [&](Session& session) {
        const std::string text = TextOrEmpty(word);
        const auto chosen = std::ranges::find(session.candidates, text, JoinWords);
        const bool isCandidate = chosen != session.candidates.end();
        // A candidate can consist of several words. Treat any other text as a single word.
        ChooseWords(session, isCandidate ? *chosen : Words{text});
    });
}

void cmd_click_filter(int32_t index) {
    RunCommand("cmd_click_filter",
               [&](Session& session) { FilterCandidates(session, JoinWords(session.candidates.at(index))); });
}

void cmd_click_filter_by_str(const char* beginning) {
    RunCommand("cmd_click_filter_by_str",
               [&](Session& session) { FilterCandidates(session, TextOrEmpty(beginning)); });
}

// Returns the letters and candidates as JSON. The text is valid until the next call.
const char* get_result(void) {
    g_result.clear();
    if (!g_session) return "";

    const size_t mostWords =
        g_session->showsAllCandidates ? g_session->candidates.size() : FirstFewCandidates;
    auto words = nlohmann::json::array();
    for (const Words& candidate : g_session->candidates) {
        if (words.size() == mostWords) break;
        words.push_back(JoinWords(candidate));
    }

    const nlohmann::ordered_json result = {{"status", "0"},
                                           {"codes", g_session->letters},
                                           {"pinyin", g_session->syllables},
                                           {"cand_count", words.size()},
                                           {"cands", words}};
    // The client may have passed letters that aren't valid UTF-8. They are replaced.
    constexpr int SingleLine = -1;
    g_result = result.dump(SingleLine, ' ', /*ensure_ascii=*/false, nlohmann::json::error_handler_t::replace);
    return g_result.c_str();
}

const char* get_last_cmd_json(void) {
    static std::string text;
    text = nlohmann::json{{"cmd", g_command}}.dump();
    return text.c_str();
}

}  // extern "C"
