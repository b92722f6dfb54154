#pragma once

#include <functional>

#include "client/ui/keyboard/input/Page.h"

namespace Telvo::VR::IME {

/// Returns the words that have been found for the typed letters, one at a time.
class ICandidateSource {
public:
    using PageList = std::vector<std::shared_ptr<const Page>>;

    virtual ~ICandidateSource() = default;
    /// Returns the next candidate, or CandidateInfo::NONE if there are no more. If the added pages are used
    /// up, but the input method has more, calls `RequestMorePage` and returns its result.
    virtual std::shared_ptr<const CandidateInfo> GetNextCandidate(
        const std::function<std::shared_ptr<const CandidateInfo>()>& RequestMorePage) = 0;
    /// Adds a page. Returns false for Page::EMPTY. All pages except the last must have as many candidates as
    /// the first.
    virtual bool AddPage(std::shared_ptr<const Page> page) = 0;
    virtual void Clear() = 0;
    virtual const PageList& GetPages() const = 0;
};

class CandidateSource : public ICandidateSource {
public:
    std::shared_ptr<const CandidateInfo> GetNextCandidate(
        const std::function<std::shared_ptr<const CandidateInfo>()>& RequestMorePage) override;
    bool AddPage(std::shared_ptr<const Page> page) override;
    void Clear() override;
    const PageList& GetPages() const override { return _pages; }

private:
    /// Number of candidates that GetNextCandidate() has returned.
    size_t _globalIndex = 0;
    PageList _pages;
};

}  // namespace Telvo::VR::IME
