#pragma once

#include <vector>

#include "client/ui/keyboard/input/CandidateInfo.h"

namespace Telvo::VR::IME {

/// A page of words that the user can choose from. Never changes.
struct Page {
    class Builder;
    using CandidateList = std::vector<std::shared_ptr<const CandidateInfo>>;

    int32_t PageSize = 0;
    bool HasNextPage = false, HasPrevPage = false;
    /// The typed letters that the words stand for. Only set on the first page of a result, empty on all
    /// others.
    std::string Input;
    int32_t PageNumber = 0;
    CandidateList Candidates;

    /// Functions return this pointer if there is no page. Compare with the pointer, never with its fields.
    static const std::shared_ptr<const Page> EMPTY;
};

class Page::Builder {
public:
    Builder& PageSize(int32_t value) {
        m_page.PageSize = value;
        return *this;
    }
    Builder& Candidates(CandidateList value) {
        m_page.Candidates = std::move(value);
        return *this;
    }
    Builder& HasNextPage(bool value) {
        m_page.HasNextPage = value;
        return *this;
    }
    Builder& HasPrevPage(bool value) {
        m_page.HasPrevPage = value;
        return *this;
    }
    Builder& Input(std::string value) {
        m_page.Input = std::move(value);
        return *this;
    }
    Builder& PageNumber(int32_t value) {
        m_page.PageNumber = value;
        return *this;
    }
    std::shared_ptr<const Page> Build() const { return std::make_shared<const Page>(m_page); }

private:
    Page m_page;
};

}  // namespace Telvo::VR::IME
