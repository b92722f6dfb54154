#pragma once

#include "outside/server/LiveFile.h"

namespace outside::speech {

/// Answers questions by the rules in answers/assistant.json, in the language of the question.
///
/// A rule counts when the question is one of those under `ask`, or else when it holds the longest of the
/// `words` in all rules. One with `spaces`, a list of ids, counts only for who stands in one of them.
class Assistant {
public:
    explicit Assistant(const ServerOptions& options) : m_rules(options, "assistant.json") {}

    struct Reply {
        /// Empty when no rule fits.
        std::string text;
        /// Where to point: three numbers, in metres.
        std::string place;
        /// A file in answers/pictures, when the question wants one drawn.
        std::string picture;
    };
    /// Throws std::runtime_error when the file has no rules, or a damaged one.
    Reply Ask(const std::string& question, uint64_t space = 0);

    /// The English questions as the file has them, for who wants to recognise them.
    std::vector<std::string> Questions();

private:
    Reply Apply(const std::string& question, uint64_t space);

    LiveFile m_rules;
};

}  // namespace outside::speech
