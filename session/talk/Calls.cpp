#include "session/talk/Calls.h"

#include "client/core/CoreEvent.h"
#include "client/core/GlobalData.h"
#include "client/core/Localization.h"
#include "client/core/MessageNames.h"
#include "client/core/SpaceConfig.h"
#include "client/core/Utils.h"
#include "client/core/WorldSDK.h"
#include "client/core/objects/NetworkAvatar.h"
#include "client/core/objects/NetworkSetting.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/windows/VaskUI.h"
#include "client/framework/App.h"
#include "client/framework/ServiceManager.h"
#include "client/ui/UIManager.h"
#include "client/ui/Utils.h"
#include "client/voice/AudioEffectPlayer.h"
#include "client/voice/RtcClient.h"
#include "client/voice/RtcManager.h"
#include "client/world/PhoneService.h"
#include "client/world/protocol/IFriendService.h"
#include "engine/physics/Collider.h"
#include "engine/scene/Application.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Portrait.h"
#include "engine/ui/widgets/Selectable.h"
#include "session/User.h"
#include "session/figure/Figure.h"
#include "session/social/Contacts.h"
#include "session/social/Plain.h"
#include "session/social/SocialPanel.h"
#include "session/social/Wording.h"

namespace Hotfix {

using namespace Telvo::Zuzi::QEL;
using engine::SceneObject;
using MetaCore::AudioEffectPlayer;
using MetaCore::Localization;
using MetaCore::NetworkEvent;
using MetaCore::NetworkManager;
using MetaCore::NetworkSetting;
using MetaCore::Message::CoreEvent;
using MetaCore::Message::CoreEventType;
using QELBase::Plugin::PhoneSDK;
using Rtc::RtcClient;
using Rtc::RtcManager;
using Telvo::APPFramework::ServiceManager;
using Telvo::APPFramework::Utility::App;
using Telvo::Vask::Internal::UI::VaskUI;
using UI::UIManager;
using World::Protocol::IFriendService;
using World::Protocol::Defines::PhoneAnswerStatus;
using World::Protocol::Defines::PhoneAnswerUpd;
using Topics = MetaCore::Message::Type;

namespace {

/// Seconds until nobody waits for an answer any more.
constexpr double Patience = 30;

/// Where the card ends, from the screen's right edge, and the widths of it and of its texts. During a call it
/// lies over all windows, and fits between what the fitting room has at its top: the way out and the tabs.
struct Extent {
    float end, card, text;
};
constexpr Extent ForPerson{-814, 1044, 290}, ForRinging{-1088, 608, 190}, ForCall{-1088, 496, 190};

}  // namespace

void Calls::OnCreated() {
    const auto changed = [this](NetworkEvent event, const engine::Payload& data) {
        if (event != NetworkEvent::PlayerAdd && event != NetworkEvent::PlayerLeave) return;
        const auto player = data.Record<MetaCore::NetworkPlayer>();
        if (!player) return;
        if (event == NetworkEvent::PlayerAdd) LetTap(player);
        if (player->NetworkId != m_other) return;
        if (event == NetworkEvent::PlayerLeave)
            Forget();
        else if (m_state > State::Person)
            // Whoever called before the space was there has a name now.
            Fill();
    };
    NetworkManager::Instance()->AddListener({this, changed});
    const auto moved = [this](const std::shared_ptr<CoreEvent>& event) {
        if (event->type == CoreEventType::EnterWorldSpaceSuccessed) Forget();
        // The server ends the call, and can't say so.
        if (event->type == CoreEventType::Reconnecting || event->type == CoreEventType::Disconnected)
            End(m_state == State::Talking ? "call_ended" : "call_fails");
    };
    engine::MessageBus::Get().Subscribe(Topics::InternalCoreEvent, {this, moved}, true);
    const auto phone = PhoneSDK::Instance();
    phone->PhoneCallEvent() += {this, [this](const auto& call) { OnCalled(call->SrcId); }};
    phone->PhoneAnsweredEvent() += {this, [this](const auto& answer) { OnAnswered(*answer); }};
    phone->PhoneHangUpEvent() += {this, [this](const auto& ended) { OnHungUp(ended->HangUpId); }};
    phone->PhoneAbortEvent() += {this, [this](const auto& ended) { OnHungUp(ended->AbortId); }};
    // Also after a pause.
    RtcClient::Instance()->OnCallEnded += {this, [this] { End("call_ended"); }};
    Model<Contacts>().onChanged += {this, [this] {
                                        if (m_state == State::Person) Fill();
                                    }};
    m_bell = Owner().AddComponent<engine::AudioSource>();
    m_bell->spatial = false;
    m_bell->loop = true;
    m_bell->ignoresListener = true;
}

// ---- People

bool Calls::TakesTaps() const {
    const auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    return m_state <= State::Person && (!space || space->clickAvatar.enable);
}

void Calls::LetTap(const PlayerRecord& player) {
    if (player->IsSelf || !player->Avatar) return;
    SceneObject& figure = player->Avatar->Owner();
    engine::Maybe<Tap> tap = figure.GetComponentBelow<Tap>(true);
    if (!tap) {
        tap = &MakeTappable(figure);
        tap->onTap += {this, [this, id = player->NetworkId] { OnTapped(id); }};
    }
    // Or it would be lost for what is behind them.
    tap->GetComponent<engine::Collider>()->SetEnabled(TakesTaps());
}

void Calls::OnTapped(uint64_t id) {
    if (!TakesTaps()) return;
    Choose(id);
    // Who lives here turns to whoever wants to talk.
    constexpr auto Player = static_cast<int32_t>(MetaCore::EnumGameObjectType::Player);
    NetworkManager::Instance()->SendInteractionRequest(id, "#greet", Player, nullptr);
    Show(State::Person);
}

void Calls::Forget() {
    if (m_state == State::Person) Show(State::Closed);
}

void Calls::Mute() {
    const bool muted = !RtcManager::Instance()->GetMuteUser(m_other);
    RtcClient::Instance()->SetMuteUser(static_cast<int64_t>(m_other), muted);
    Fill();
}

void Calls::Choose(uint64_t other) {
    m_other = other;
    m_name = Model<Contacts>().NameOf(other);
}

std::string Calls::Name() {
    const auto player = NetworkSetting::Instance()->GetPlayer(m_other);
    if (player) m_name = player->name().value_or("");
    // Friends are called as in their talks.
    if (const std::string called = Model<Contacts>().NameOf(m_other); !called.empty()) m_name = called;
    return m_name.empty() ? Localization::Get("call_somebody") : m_name;
}

void Calls::Befriend() { Model<Contacts>().Ask(m_other, Name()); }

void Calls::Write() {
    SocialPanel::OpenTalk(m_other, Name());
    Show(State::Closed);
}

// ---- Calls

bool Calls::TakeRoom(const std::shared_ptr<CallInfo>& room) {
    if (!room) return false;
    const auto client = RtcClient::Instance();
    client->phoneInfo = MetaCore::PhoneCallInfo{room->RoomName, room->Token};
    client->phoneCallID = room->RoomName;
    return true;
}

void Calls::Reach(uint64_t other, const std::string& name) {
    if (m_state > State::Person) return;
    Choose(other);
    if (m_name.empty()) m_name = name;
    Call();
}

void Calls::Call() {
    Show(State::Calling);
    const auto taken = [this, call = ++m_call](int32_t status, const std::shared_ptr<CallInfo>& room) {
        if (m_state != State::Calling || call != m_call) return;
        if (status != 0 || !TakeRoom(room)) End("call_fails");
    };
    PhoneSDK::Instance()->Call(m_other, {this, taken});
}

void Calls::OnCalled(uint64_t from) {
    // When two call each other, the server takes that as the answer.
    if (m_state == State::Calling && from == m_other) return;
    if (m_state > State::Person) {
        PhoneSDK::Instance()->Answer(from, false, PhoneAnswerStatus::Oncalling, {});
        return;
    }
    Choose(from);
    Show(State::Ringing);
    // A stranger may call from another space.
    if (m_name.empty() && !NetworkSetting::Instance()->GetPlayer(from)) AskForName();
}

void Calls::AskForName() {
    using Answer = World::Protocol::Defines::QueryUserInfoResponse;
    const auto take = [this, other = m_other](int32_t, const std::shared_ptr<Answer>& found) {
        if (other != m_other || !found || !found->UserInfos || found->UserInfos->empty()) return;
        m_name = found->UserInfos->front()->Name;
        Fill();
    };
    ServiceManager::Get<IFriendService>()->QueryUserInfo(m_other, "", {this, take});
}

void Calls::Accept() {
    if (m_state != State::Ringing) return;
    Show(State::Connecting);
    const auto taken = [this, call = ++m_call](int32_t status, const std::shared_ptr<CallInfo>& room) {
        if (m_state != State::Connecting || call != m_call) return;
        if (status != 0 || !TakeRoom(room)) return End("call_fails");
        // The news that it was accepted may have come before the room.
        RtcClient::Instance()->StartPhone();
        Show(State::Talking);
    };
    PhoneSDK::Instance()->Answer(m_other, true, PhoneAnswerStatus::Accept, {this, taken});
}

void Calls::OnAnswered(const PhoneAnswerUpd& answer) {
    if (answer.AnswerStatus == PhoneAnswerStatus::Accept) {
        // The room comes first. Without it, this is the late answer to a call that was given up.
        if (m_state == State::Calling && RtcClient::Instance()->phoneInfo) Show(State::Talking);
    } else if (answer.DestId == m_other) {
        End(answer.AnswerStatus == PhoneAnswerStatus::Oncalling ? "call_busy"
            : answer.AnswerStatus == PhoneAnswerStatus::Timeout ? "call_unanswered"
                                                                : "call_refused");
    }
}

void Calls::OnHungUp(uint64_t who) {
    // Who is called and leaves doesn't answer.
    if (who == m_other) End(m_state == State::Calling ? "call_unanswered" : "call_ended");
}

void Calls::HangUp() { Leave(nullptr, PhoneAnswerStatus::Refuse); }

void Calls::OnPause(bool paused) {
    // The voice client tells only of calls that had begun. Who is called may come back to answer.
    if (paused && m_state != State::Ringing) Leave("call_ended", PhoneAnswerStatus::Refuse);
}

void Calls::Leave(const char* why, PhoneAnswerStatus answer) {
    const State before = m_state;
    End(why);
    if (before == State::Ringing)
        PhoneSDK::Instance()->Answer(m_other, false, answer, {});
    else if (before > State::Person)
        PhoneSDK::Instance()->HangUp();
}

void Calls::End(const char* why) {
    // It may have ended here before the news came.
    if (m_state <= State::Person) return;
    const bool missed = std::exchange(m_state, State::Closed) == State::Ringing;
    const auto client = RtcClient::Instance();
    client->StopPhone();
    // Also that of a call that never began.
    client->phoneInfo.reset();
    AudioEffectPlayer::Instance()->PlayEffect("Sounds/Voice/CallEnded.wav");
    if (why && missed)
        UI::Utils::ShowTips("call_missed", ForToast(Name()));
    else if (why)
        UI::Utils::ShowTips(why);
    Show(State::Closed);
}

engine::Task<> Calls::GiveUp() {
    co_await engine::Seconds(Patience);
    Leave(m_state == State::Calling ? "call_unanswered" : "call_fails", PhoneAnswerStatus::Timeout);
}

// ---- The card

void Calls::Show(State state) {
    m_state = state;
    for (const PlayerRecord& player : NetworkSetting::Instance()->GetAllPlayer()) LetTap(player);
    m_waiting.Stop();
    m_bell->Stop();
    if (state == State::Closed) return m_card ? UIManager::Instance()->Close(m_card.Get()) : void();
    if (state > State::Person && state < State::Talking) m_waiting = StartTask(GiveUp());
    if (state == State::Calling || state == State::Ringing)
        AudioEffectPlayer::Instance()->PlayEffect(m_bell.Get(), "Sounds/Voice/Ring.wav");
    if (state == State::Talking) {
        m_waiting = StartTask(CountTime());
        AudioEffectPlayer::Instance()->PlayEffect("Sounds/Voice/CallTaken.wav");
    }
    if (!m_card)
        return UIManager::Instance()->OpenPanel("UI/PersonCard.prefab",
                                                {this, [this](engine::Maybe<UI::BaseUI> card) {
                                                     if (card) Wire(card->Owner());
                                                 }});
    Place();
}

void Calls::Place() {
    UIManager::Instance()->Open(m_card.Get());
    m_placed = engine::Application::Get().clock.RealTime();
    // Whoever is heard must be able to end that, whatever else is open.
    if (m_state > State::Person) VaskUI::Instance()->Open(&m_card->Transform(), false);
    Fill();
}

void Calls::ShowPortrait() {
    const auto disc = m_card->Find("Card/Portrait")->GetComponent<engine::ui::Portrait>();
    disc->SetSprite(nullptr);
    m_portrait.Forget();
    m_portrait.Ask(*this, m_other, [disc = engine::Ref(&*disc)](const Likeness::Sprite& picture) {
        if (disc) disc->SetSprite(picture);
    });
}

void Calls::Wire(SceneObject& card) {
    m_card = &card;
    m_shown = 0;
    const auto wire = [&](const char* button, void (Calls::*action)()) {
        const auto press = [this, action] {
            // The press was for what stood there before a call came, or is the second of two clicks.
            constexpr double Reaction = 0.5;
            const bool isNew = engine::Application::Get().clock.RealTime() - m_placed < Reaction;
            if (isNew && (m_state == State::Ringing || m_state == State::Calling)) return;
            (this->*action)();
        };
        card.Find(std::string("Card/Buttons/") + button)->GetComponent<engine::ui::Button>()->onClick +=
            {this, press};
    };
    wire("Write", &Calls::Write);
    wire("Befriend", &Calls::Befriend);
    wire("Call", &Calls::Call);
    wire("Accept", &Calls::Accept);
    wire("Mute", &Calls::Mute);
    wire("HangUp", &Calls::HangUp);
    wire("Close", &Calls::Forget);
    if (m_state == State::Closed)
        UIManager::Instance()->Close(&card);
    else
        Place();
}

void Calls::Fill() {
    if (!m_card) return;
    const auto label = [this](const char* path) {
        return m_card->Find(path)->GetComponent<engine::ui::Label>();
    };
    constexpr const char* States[] = {"",           "call_person",   "call_calling",
                                      "call_rings", "call_connects", "call_talks"};
    label("Card/State")->SetText(Localization::Get(States[static_cast<size_t>(m_state)]));
    if (std::exchange(m_shown, m_other) != m_other) ShowPortrait();

    const bool person = m_state == State::Person;
    const bool rings = m_state == State::Ringing;
    const Extent extent = person ? ForPerson : rings ? ForRinging : ForCall;
    const auto widen = [this](const char* path, float width) -> engine::RectangleTransform& {
        engine::RectangleTransform& place = *engine::RectangleTransform::Of(*m_card->Find(path));
        place.SetSizeDelta({width, place.SizeDelta().y});
        return place;
    };
    engine::RectangleTransform& card = widen("Card", extent.card);
    card.SetAnchoredPosition({extent.end, card.AnchoredPosition().y});
    if (App::IsVR()) {
        // In the middle, above the windows and the menu.
        card.SetAnchors({0.5f, 1}, {0.5f, 1});
        card.SetPivot({0.5f, 0});
        card.SetAnchoredPosition({0, 0});
    }
    widen("Card/Name", extent.text);
    SetLine(*label("Card/Name"), Name());
    widen("Card/State", extent.text);
    const std::pair<const char*, bool> buttons[] = {{"Write", person},
                                                    {"Befriend", person},
                                                    {"Call", person},
                                                    {"Mute", person},
                                                    {"Close", person},
                                                    {"Accept", rings},
                                                    {"HangUp", !person}};
    const SceneObject& row = *m_card->Find("Card/Buttons");
    for (const auto& [button, shown] : buttons) row.Find(button)->SetActive(shown);
    const bool muted = RtcManager::Instance()->GetMuteUser(m_other);
    row.Find("Mute/Off")->SetActive(muted);
    if (person) ShowFriendship();
}

void Calls::ShowFriendship() {
    SceneObject& button = *m_card->Find("Card/Buttons/Befriend");
    button.SetActive(Contacts::AreOffered());
    using Relation = Contacts::Relation;
    const Relation relation = Model<Contacts>().RelationTo(m_other);
    const bool isDone = relation == Relation::Asked || relation == Relation::Friend;
    button.GetComponent<engine::ui::Button>()->SetInteractable(!isDone);
    button.Find("Icon")->GetComponent<engine::ui::Image>()->SetShape(
        relation == Relation::Asked    ? "clock"
        : relation == Relation::Friend ? "person.check"
                                       : "person.plus");
    constexpr const char* States[] = {"call_person", "friend_asked", "friend_asks", "friend_is_one"};
    m_card->Find("Card/State")
        ->GetComponent<engine::ui::Label>()
        ->SetText(Localization::Get(States[static_cast<size_t>(relation)]));
}

engine::Task<> Calls::CountTime() {
    const double start = engine::Application::Get().clock.RealTime();
    while (true) {
        co_await engine::Seconds(1);
        if (!m_card) continue;
        const auto seconds = static_cast<int64_t>(engine::Application::Get().clock.RealTime() - start);
        m_card->Find("Card/State")
            ->GetComponent<engine::ui::Label>()
            ->SetText(Localization::Get("call_talks") + " " + MetaCore::Utils::FormatTwoTime(seconds));
    }
}

}  // namespace Hotfix
