#include "session/social/TalksPage.h"

#include "client/core/Localization.h"
#include "session/User.h"
#include "session/social/Contacts.h"
#include "session/social/SocialPanel.h"
#include "session/social/Wording.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::Localization;

namespace {

/// Returns a preview of `line`. It names the author, except for the partner in a private chat.
std::string Summary(const ChatLine& line, bool isChannel) {
    const std::string text = line.voice.empty() ? line.text : Localization::Get("talk_voice");
    std::string author;
    if (line.isOwn)
        author = Localization::Get("talk_me");
    else if (isChannel)
        author = line.name;
    return author.empty() ? text : author + "：" + text;
}

}  // namespace

/// Shows the chat for which the list uses this row now.
void TalkRow::OnRenderer() {
    const Talk& talk = **GetData<std::shared_ptr<Talk>>();
    const Partner& partner = talk.partner;
    const auto friendInfo = UserPart<Contacts>().FindFriend(partner.playerId);
    if (partner.IsChannel())
        face->ShowChannel();
    else
        face->Show(partner.playerId, talk.name, friendInfo && friendInfo->IsOnline);
    SetTruncatedText(*name, talk.name);

    const std::string summary =
        talk.last ? Summary(*talk.last, partner.IsChannel()) : Localization::Get("talk_quiet");
    SetTruncatedText(*last, summary);
    const bool hasTime = talk.last && talk.last->time != 0;
    time->SetText(hasTime ? FormatMessageTime(talk.last->time, ServerMilliseconds()) : "");

    // The number is on a badge, which disappears with it.
    constexpr int MaxShownCount = 99;
    unread->Owner().Parent()->SetActive(talk.unread > 0);
    unread->SetText(talk.unread > MaxShownCount ? "99+" : engine::ToText(talk.unread));
}

void TalksPage::OnCreated() {
    UserPart<Talks>().onChanged += {this, &TalksPage::RefreshSoon};
    // Update the list when friends go online or offline.
    UserPart<Contacts>().onChanged += {this, &TalksPage::RefreshSoon};
    RowPage::OnCreated();
}

void TalksPage::OnEnabled() {
    RowPage::OnEnabled();
    StartTask(RefreshTimes());
}

/// Updates the list every minute, because it has times such as "just now".
engine::Task<> TalksPage::RefreshTimes() {
    while (true) {
        constexpr double Minute = 60;
        co_await engine::Seconds(Minute);
        RefreshSoon();
    }
}

TalksPage::Entries TalksPage::Collect() { return UserPart<Talks>().List(); }

/// Returns a hint on how to begin a private chat. Empty if the user has one already, and until the list of
/// chats has arrived.
std::string TalksPage::Hint(const Entries& entries) const {
    const bool hasPrivateChats =
        std::ranges::any_of(entries, [](const auto& talk) { return talk->partner.playerId != 0; });
    const bool needsHint = !hasPrivateChats && UserPart<Talks>().IsLoaded();
    return needsHint ? Localization::Get("talk_none") : "";
}

void TalksPage::OnEntryChosen(Talk& talk) {
    Owner().GetComponentAbove<SocialPanel>()->ShowTalk(talk.partner, talk.name);
}

}  // namespace Hotfix
