#pragma once

#include <functional>

#include "client/ui/keyboard/input/Page.h"

namespace Telvo::VR::IME {

/// Hands out the candidates of one conversion, one at a time.
class ICandidateSource {
public:
    using PageList = std::vector<std::shared_ptr<const Page>>;

    virtual ~ICandidateSource() = default;
    /// The next one, or NONE. `RequestMorePage` is asked behind the last page, when that one has a next.
    virtual std::shared_ptr<const CandidateInfo> GetNextCandidate(
        const std::function<std::shared_ptr<const CandidateInfo>()>& RequestMorePage) = 0;
    /// False for Page::EMPTY. Every page but the last has to hold as many candidates as the first.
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
    /// How many were handed out.
    size_t _globalIndex = 0;
    PageList _pages;
};

}  // namespace Telvo::VR::IME
