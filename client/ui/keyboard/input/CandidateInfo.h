#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace Telvo::VR::IME {

/// A word that the keyboard offers to the user: one that the typed letters can stand for, or one that may
/// come next. Never changes, so several objects can share it.
struct CandidateInfo {
    class Builder;

    /// The text that is typed into the text field when the user chooses the word.
    std::string Word;
    /// The typed letters, divided into syllables by the pinyin engine ("ni'hao"). May be empty.
    std::string Pinyin;
    /// The page that contains the word, and the word's index on that page. Both start at 0.
    int32_t PageNumber = 0, IndexInPage = 0;
    /// Number of typed letters that the word replaces.
    int32_t MatchLength = 0;

    /// Functions return this pointer if there is no candidate. Compare with the pointer, never with its
    /// fields.
    static const std::shared_ptr<const CandidateInfo> NONE;
};

class CandidateInfo::Builder {
public:
    Builder& Word(std::string value) {
        m_info.Word = std::move(value);
        return *this;
    }
    Builder& Pinyin(std::string value) {
        m_info.Pinyin = std::move(value);
        return *this;
    }
    Builder& PageNumber(int32_t value) {
        m_info.PageNumber = value;
        return *this;
    }
    Builder& IndexInPage(int32_t value) {
        m_info.IndexInPage = value;
        return *this;
    }
    Builder& MatchLength(int32_t value) {
        m_info.MatchLength = value;
        return *this;
    }
    std::shared_ptr<const CandidateInfo> Build() const {
        return std::make_shared<const CandidateInfo>(m_info);
    }

private:
    CandidateInfo m_info;
};

}  // namespace Telvo::VR::IME
