#pragma once

#include "session/social/Face.h"
#include "session/social/RowPage.h"
#include "session/social/Talks.h"

namespace Hotfix {

/// A row that shows a chat: the partner, the newest message and the number of unread ones.
class TalkRow : public Telvo::Zuzi::QEL::UI::DynamicInfinityItem, public engine::ui::ClickHandler {
public:
    engine::Ref<Face> face;
    engine::Ref<engine::ui::Label> name, last, time, unread;

    void OnRenderer() override;
    void OnPointerClick(engine::ui::PointerData&) override { OnSelectHandler(*this); }

    BOOST_DESCRIBE_CLASS(TalkRow, (DynamicInfinityItem), (face, name, last, time, unread), (), ())
};

/// The list of chats: first the channels, then the private chats.
class TalksPage : public RowPage<Talk> {
public:
    void OnCreated() override;
    void OnEnabled() override;

    BOOST_DESCRIBE_CLASS(TalksPage, (RowPage), (), (), ())

protected:
    Entries Collect() override;
    std::string Hint(const Entries& entries) const override;
    void OnEntryChosen(Talk& talk) override;

private:
    engine::Task<> RefreshTimes();
};

}  // namespace Hotfix
