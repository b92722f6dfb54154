#include "outside/server/speech/Assistant.h"

#include <algorithm>
#include <cctype>
#include <ctime>
#include <stdexcept>

#include "outside/server/speech/Voice.h"

namespace outside::speech {

namespace {

/// Returns the text in lower case and without punctuation. It has a space between words and at both ends, so
/// that ContainsWord() can find whole words.
std::string NormaliseText(std::string text) {
    for (const std::string_view mark : {"？", "。", "，", "！", "、", "：", "；", "“", "”", "…"}) {
        size_t position = text.find(mark);
        while (position != text.npos) {
            text.replace(position, mark.size(), " ");
            position = text.find(mark, position);
        }
    }

    std::string plain = " ";
    for (const unsigned char c : text) {
        const bool isAscii = c < 0x80;
        if (!isAscii || std::isalnum(c) || c == '\'')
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

/// Returns the time as the assistant says it, such as "15点4分" or "3:04 PM".
std::string CurrentTimeText(bool chinese) {
    char text[32];
    const std::time_t now = std::time(nullptr);
    std::strftime(text, sizeof text, chinese ? "%-H点%-M分" : "%-I:%M %p", std::localtime(&now));
    return text;
}

/// Returns whether a rule applies to users in this space. Rules without the list `spaces` apply everywhere.
bool AppliesIn(uint64_t space, const Json& rule) {
    const auto spaces = rule.find("spaces");
    return spaces == rule.end() || std::find(spaces->begin(), spaces->end(), space) != spaces->end();
}

/// Returns the rule that answers a question (see Assistant), or null if there is none.
const Json* FindRule(const Json& rules, const std::string& question, uint64_t space) {
    const std::string plain = NormaliseText(question);
    // The rule with the longest matching entry in `words` so far, and the size of this entry.
    const Json* found = nullptr;
    size_t longest = 0;
    for (const Json& rule : rules) {
        if (!AppliesIn(space, rule)) continue;

        // If the whole question is in the list, no other rule can be better.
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
auto AddFileNameToErrors(const Action& action) {
    try {
        return action();
    } catch (const Json::exception& error) {
        throw std::runtime_error(std::string("assistant.json: ") + error.what());
    }
}

}  // namespace

Assistant::Reply Assistant::Ask(const std::string& question, uint64_t space) {
    return AddFileNameToErrors([&] { return FindAnswer(question, space); });
}

/// Answers a question with the rule that fits best. The answer is empty if no rule fits.
Assistant::Reply Assistant::FindAnswer(const std::string& question, uint64_t space) {
    const Json& file = m_rules.Read();
    const Json* const rule = FindRule(file.at("rules"), question, space);
    if (!rule) return {};

    const bool isChinese = IsChinese(question);
    Reply reply{.text = rule->at(isChinese ? "chinese" : "english")};
    constexpr std::string_view TimePlaceholder = "{time}";
    const size_t placeholder = reply.text.find(TimePlaceholder);
    if (placeholder != reply.text.npos)
        reply.text.replace(placeholder, TimePlaceholder.size(), CurrentTimeText(isChinese));

    // The place to point at, as a text such as "0 1.5 3".
    for (const Json& number : rule->value("place", Json::array()))
        reply.place += (reply.place.empty() ? "" : " ") + number.dump();

    // The list `draw` has the words with which users ask for a drawing.
    const Json& drawWords = file.at("draw");
    const std::string plain = NormaliseText(question);
    const bool asksForDrawing = std::any_of(drawWords.begin(), drawWords.end(),
                                            [&](const Json& word) { return ContainsWord(plain, word); });
    if (asksForDrawing) reply.picture = rule->value("picture", "");
    return reply;
}

std::vector<std::string> Assistant::Questions() {
    return AddFileNameToErrors([this] {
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
