#include "session/social/TalksPage.h"

#include "client/core/Localization.h"
#include "session/User.h"
#include "session/social/Contacts.h"
#include "session/social/SocialPanel.h"
#include "session/social/Wording.h"

namespace Hotfix {

using Telvo::Zuzi::QEL::MetaCore::Localization;

namespace {

/// What a line says in a list.
std::string Summary(const Line& line, bool isChannel) {
    const std::string text = line.voice.empty() ? line.text : Localization::Get("talk_voice");
    const std::string who = line.isOwn ? Localization::Get("talk_me") : isChannel ? line.name : "";
    return who.empty() ? text : who + "：" + text;
}

}  // namespace

void TalkRow::OnRenderer() {
    const Talk& talk = **GetData<std::shared_ptr<Talk>>();
    const Partner& partner = talk.partner;
    const auto known = Model<Contacts>().FindFriend(partner.role);
    if (partner.IsChannel())
        face->ShowChannel();
    else
        face->Show(partner.role, talk.name, known && known->IsOnline);
    SetLine(*name, talk.name);
    SetLine(*last, talk.last ? Summary(*talk.last, partner.IsChannel()) : Localization::Get("talk_quiet"));
    time->SetText(talk.last && talk.last->time ? TellTime(talk.last->time, UtcMilliseconds()) : "");
    constexpr int Most = 99;
    unread->Owner().Parent()->SetActive(talk.unread > 0);
    unread->SetText(talk.unread > Most ? "99+" : engine::ToText(talk.unread));
}

void TalksPage::OnCreated() {
    Model<Talks>().onChanged += {this, &TalksPage::Changed};
    // Somebody came or went.
    Model<Contacts>().onChanged += {this, &TalksPage::Changed};
    RowPage::OnCreated();
}

void TalksPage::OnEnabled() {
    RowPage::OnEnabled();
    StartTask(TellTimesAnew());
}

engine::Task<> TalksPage::TellTimesAnew() {
    while (true) {
        co_await engine::Seconds(60);
        Changed();
    }
}

TalksPage::Entries TalksPage::Collect() { return Model<Talks>().List(); }

std::string TalksPage::Hint(const Entries& entries) const {
    const bool isPrivate =
        std::ranges::any_of(entries, [](const auto& talk) { return talk->partner.role != 0; });
    return isPrivate || !Model<Talks>().IsKnown() ? "" : Localization::Get("talk_none");
}

void TalksPage::Choose(Talk& talk) {
    Owner().GetComponentAbove<SocialPanel>()->ShowTalk(talk.partner, talk.name);
}

}  // namespace Hotfix
