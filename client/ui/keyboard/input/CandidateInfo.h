#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace Telvo::VR::IME {

/// One word that the letters typed so far may stand for, or that may follow the last one. Never changed once
/// built, so strip and pages share it.
struct CandidateInfo {
    class Builder;

    /// As it is typed into the text field when chosen.
    std::string Word;
    /// The letters as the engine parts them ("ni'hao"), or empty.
    std::string Pinyin;
    /// Where it stands: the page and the place there, both from 0.
    int32_t PageNumber = 0, IndexInPage = 0;
    /// How many of the typed letters choosing it uses up.
    int32_t MatchLength = 0;

    /// No candidate. Compare the pointers, never the fields.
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
