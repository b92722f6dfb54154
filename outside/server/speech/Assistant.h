#pragma once

#include "outside/server/LiveFile.h"

namespace outside::speech {

/// Answers questions with the rules in answers/assistant.json, in the language of the question.
///
/// A rule applies if the question is in its list `ask`. If there is no such rule, the rule with the longest
/// matching entry in `words` applies. Rules with `spaces`, a list of space ids, apply only to users in these
/// spaces.
class Assistant {
public:
    explicit Assistant(const ServerOptions& options) : m_rules(options, "assistant.json") {}

    struct Reply {
        /// The answer; empty if the assistant doesn't know one.
        std::string text;
        /// The place to point at, as three numbers in metres, such as "0 1.5 3"; empty if there is none.
        std::string place;
        /// Name of a file in answers/pictures, if the question asks for a drawing; otherwise empty.
        std::string picture;
    };
    /// Answers a question from a user in the space with the id `space`. Throws std::runtime_error if
    /// assistant.json has no rules, or a damaged one.
    Reply Ask(const std::string& question, uint64_t space = 0);

    /// Returns the English questions in assistant.json, so that speech recognition, which only understands
    /// English, can expect them.
    std::vector<std::string> Questions();

private:
    Reply FindAnswer(const std::string& question, uint64_t space);

    LiveFile m_rules;
};

}  // namespace outside::speech
