#include "outside/server/speech/Assistant.h"

#include <algorithm>
#include <cctype>
#include <ctime>
#include <stdexcept>

#include "outside/server/speech/Voice.h"

namespace outside::speech {

namespace {

/// Returns the text in lower case and without punctuation, with a space between words and at both ends.
std::string NormaliseText(std::string text) {
    for (const std::string_view mark : {"？", "。", "，", "！", "、", "：", "；", "“", "”", "…"}) {
        for (size_t at = 0; (at = text.find(mark, at)) != text.npos;) text.replace(at, mark.size(), " ");
    }
    std::string plain = " ";
    for (const unsigned char c : text) {
        if (c >= 0x80 || std::isalnum(c) || c == '\'')
            plain += static_cast<char>(std::tolower(c));
        else if (plain.back() != ' ')
            plain += ' ';
    }
    return plain.back() == ' ' ? plain : plain + ' ';
}

/// Returns whether a text from NormaliseText() contains `word`. An English word has to stand alone, a Chinese
/// one may be part of a longer word.
bool ContainsWord(const std::string& plain, const std::string& word) {
    return plain.find(IsChinese(word) ? word : " " + word + " ") != plain.npos;
}

std::string CurrentTimeText(bool chinese) {
    char text[32];
    const std::time_t now = std::time(nullptr);
    std::strftime(text, sizeof text, chinese ? "%-H点%-M分" : "%-I:%M %p", std::localtime(&now));
    return text;
}

bool AppliesIn(uint64_t space, const Json& rule) {
    const auto spaces = rule.find("spaces");
    return spaces == rule.end() || std::find(spaces->begin(), spaces->end(), space) != spaces->end();
}

const Json* Find(const Json& rules, const std::string& question, uint64_t space) {
    const std::string plain = NormaliseText(question);
    const Json* found = nullptr;
    size_t longest = 0;
    for (const Json& rule : rules) {
        if (!AppliesIn(space, rule)) continue;
        for (const Json& ask : rule.at("ask")) {
            if (NormaliseText(ask) == plain) return &rule;
        }
        for (const std::string word : rule.at("words")) {
            if (word.size() <= longest || !ContainsWord(plain, word)) continue;
            longest = word.size();
            found = &rule;
        }
    }
    return found;
}

/// Runs an action that reads the rules. If the rules are damaged, throws an error that names the file to
/// correct.
template <class Action>
auto NameFileInErrors(const Action& action) {
    try {
        return action();
    } catch (const Json::exception& error) {
        throw std::runtime_error(std::string("assistant.json: ") + error.what());
    }
}

}  // namespace

Assistant::Reply Assistant::Ask(const std::string& question, uint64_t space) {
    return NameFileInErrors([&] { return FindAnswer(question, space); });
}

Assistant::Reply Assistant::FindAnswer(const std::string& question, uint64_t space) {
    const Json& file = m_rules.Read();
    const Json* const rule = Find(file.at("rules"), question, space);
    if (!rule) return {};
    const bool chinese = IsChinese(question);
    Reply reply{.text = rule->at(chinese ? "chinese" : "english")};
    constexpr std::string_view Time = "{time}";
    if (const size_t at = reply.text.find(Time); at != reply.text.npos)
        reply.text.replace(at, Time.size(), CurrentTimeText(chinese));
    for (const Json& number : rule->value("place", Json::array()))
        reply.place += (reply.place.empty() ? "" : " ") + number.dump();
    const Json& draw = file.at("draw");
    const std::string plain = NormaliseText(question);
    if (std::any_of(draw.begin(), draw.end(), [&](const Json& word) { return ContainsWord(plain, word); }))
        reply.picture = rule->value("picture", "");
    return reply;
}

std::vector<std::string> Assistant::Questions() {
    return NameFileInErrors([this] {
        std::vector<std::string> questions;
        for (const Json& rule : m_rules.Read().at("rules")) {
            for (const std::string ask : rule.at("ask")) {
                if (!IsChinese(ask)) questions.push_back(ask);
            }
        }
        return questions;
    });
}

}  // namespace outside::speech
