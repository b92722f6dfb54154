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
#include "session/social/PlainText.h"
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

/// Seconds that a call may ring or connect before it ends.
constexpr double Patience = 30;

/// Position and widths of the card that shows a player or a call, in canvas units. `end`: its right end,
/// relative to the screen's right edge. `card`: its width. `text`: the width of its texts. During a call, the
/// card lies over all windows. It fits between the back button and the tabs at the top of the fitting room.
struct Extent {
    float end, card, text;
};
constexpr Extent ForPerson{-814, 1044, 290}, ForRinging{-1088, 608, 190}, ForCall{-1088, 496, 190};

}  // namespace

void Calls::OnCreated() {
    const auto changed = [this](NetworkEvent event, const engine::Payload& data) {
        if (event != NetworkEvent::PlayerAdd && event != NetworkEvent::PlayerLeave) return;
        const auto player = data.GetShared<MetaCore::NetworkPlayer>();
        if (!player) return;
        if (event == NetworkEvent::PlayerAdd) UpdateTapCollider(player);
        if (player->NetworkId != m_other) return;
        if (event == NetworkEvent::PlayerLeave)
            CloseCard();
        else if (m_state > State::ShowingPlayer)
            // The other player has just arrived, so the name is known now.
            RefreshCard();
    };
    NetworkManager::Instance()->AddListener({this, changed});
    const auto moved = [this](const std::shared_ptr<CoreEvent>& event) {
        if (event->type == CoreEventType::EnterWorldSpaceSuccessed) CloseCard();
        // When the connection breaks, the server ends the call, but can't tell this client. So end it here,
        // too.
        if (event->type == CoreEventType::Reconnecting || event->type == CoreEventType::Disconnected)
            EndLocally(m_state == State::Talking ? "call_ended" : "call_fails");
    };
    engine::MessageBus::Get().Subscribe(Topics::InternalCoreEvent, {this, moved}, true);
    const auto phone = PhoneSDK::Instance();
    phone->PhoneCallEvent() += {this, [this](const auto& call) { OnCalled(call->SrcId); }};
    phone->PhoneAnsweredEvent() += {this, [this](const auto& answer) { OnAnswered(*answer); }};
    phone->PhoneHangUpEvent() += {this, [this](const auto& ended) { OnHungUp(ended->HangUpId); }};
    phone->PhoneAbortEvent() += {this, [this](const auto& ended) { OnHungUp(ended->AbortId); }};
    // RtcClient also ends calls by itself, for example when the application is paused.
    RtcClient::Instance()->OnCallEnded += {this, [this] { EndLocally("call_ended"); }};
    UserPart<Contacts>().onChanged += {this, [this] {
                                           if (m_state == State::ShowingPlayer) RefreshCard();
                                       }};
    m_bell = Owner().AddComponent<engine::AudioSource>();
    m_bell->spatial = false;
    m_bell->loop = true;
    m_bell->ignoresListenerVolume = true;
}

// ---- People

bool Calls::CanTapPlayers() const {
    const auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    return m_state <= State::ShowingPlayer && (!space || space->clickAvatar.enable);
}

void Calls::UpdateTapCollider(const PlayerRecord& player) {
    if (player->IsSelf || !player->Avatar) return;
    SceneObject& figure = player->Avatar->Owner();
    engine::Maybe<Tap> tap = figure.GetComponentBelow<Tap>(true);
    if (!tap) {
        tap = &MakeTappable(figure);
        tap->onTap += {this, [this, id = player->NetworkId] { OnTapped(id); }};
    }
    // Disable the collider while taps have no effect. Otherwise, it would catch taps that are meant for
    // objects behind the figure.
    tap->GetComponent<engine::Collider>()->SetEnabled(CanTapPlayers());
}

void Calls::OnTapped(uint64_t id) {
    if (!CanTapPlayers()) return;
    SelectPlayer(id);
    // Greet the player. If it's one of the town's residents, whom the server controls, the resident then
    // turns to the user.
    constexpr auto Player = static_cast<int32_t>(MetaCore::EnumGameObjectType::Player);
    NetworkManager::Instance()->SendInteractionRequest(id, "#greet", Player, nullptr);
    SetState(State::ShowingPlayer);
}

void Calls::CloseCard() {
    if (m_state == State::ShowingPlayer) SetState(State::Closed);
}

void Calls::ToggleMute() {
    const bool muted = !RtcManager::Instance()->GetMuteUser(m_other);
    RtcClient::Instance()->SetMuteUser(static_cast<int64_t>(m_other), muted);
    RefreshCard();
}

void Calls::SelectPlayer(uint64_t other) {
    m_other = other;
    m_name = UserPart<Contacts>().DisplayName(other);
}

std::string Calls::OtherPlayerName() {
    const auto player = NetworkSetting::Instance()->GetPlayer(m_other);
    if (player) m_name = player->name().value_or("");
    // For a friend, use the same name as in the list of chats: the user's note, if there is one.
    if (const std::string called = UserPart<Contacts>().DisplayName(m_other); !called.empty())
        m_name = called;
    return m_name.empty() ? Localization::Get("call_somebody") : m_name;
}

void Calls::SendFriendRequest() { UserPart<Contacts>().SendRequest(m_other, OtherPlayerName()); }

void Calls::OpenTalk() {
    SocialPanel::OpenTalk(m_other, OtherPlayerName());
    SetState(State::Closed);
}

// ---- Calls

bool Calls::StoreRoom(const std::shared_ptr<CallInfo>& room) {
    if (!room) return false;
    const auto client = RtcClient::Instance();
    client->phoneInfo = MetaCore::PhoneCallInfo{room->RoomName, room->Token};
    client->phoneCallID = room->RoomName;
    return true;
}

void Calls::CallPlayer(uint64_t other, const std::string& name) {
    if (m_state > State::ShowingPlayer) return;
    SelectPlayer(other);
    if (m_name.empty()) m_name = name;
    Call();
}

void Calls::Call() {
    SetState(State::Calling);
    const auto taken = [this, call = ++m_call](int32_t status, const std::shared_ptr<CallInfo>& room) {
        if (m_state != State::Calling || call != m_call) return;
        if (status != 0 || !StoreRoom(room)) EndLocally("call_fails");
    };
    PhoneSDK::Instance()->Call(m_other, {this, taken});
}

void Calls::OnCalled(uint64_t from) {
    // Ignore this call: when two players call each other at the same time, the server connects them without
    // an answer.
    if (m_state == State::Calling && from == m_other) return;
    if (m_state > State::ShowingPlayer) {
        PhoneSDK::Instance()->Answer(from, false, PhoneAnswerStatus::Oncalling, {});
        return;
    }
    SelectPlayer(from);
    SetState(State::Ringing);
    // Fetch the name if the caller is a stranger in another space.
    if (m_name.empty() && !NetworkSetting::Instance()->GetPlayer(from)) FetchName();
}

void Calls::FetchName() {
    using Answer = World::Protocol::Defines::QueryUserInfoResponse;
    const auto take = [this, other = m_other](int32_t, const std::shared_ptr<Answer>& found) {
        if (other != m_other || !found || !found->UserInfos || found->UserInfos->empty()) return;
        m_name = found->UserInfos->front()->Name;
        RefreshCard();
    };
    ServiceManager::Get<IFriendService>()->QueryUserInfo(m_other, "", {this, take});
}

void Calls::Accept() {
    if (m_state != State::Ringing) return;
    SetState(State::Connecting);
    const auto taken = [this, call = ++m_call](int32_t status, const std::shared_ptr<CallInfo>& room) {
        if (m_state != State::Connecting || call != m_call) return;
        if (status != 0 || !StoreRoom(room)) return EndLocally("call_fails");
        // Start the call here. RtcClient only does that by itself if it already knows the call's voice room
        // when the call is accepted.
        RtcClient::Instance()->StartPhone();
        SetState(State::Talking);
    };
    PhoneSDK::Instance()->Answer(m_other, true, PhoneAnswerStatus::Accept, {this, taken});
}

void Calls::OnAnswered(const PhoneAnswerUpd& answer) {
    if (answer.AnswerStatus == PhoneAnswerStatus::Accept) {
        // The server sends the call's voice room before the acceptance. Without a room, this is a late answer
        // to an earlier call that the user gave up.
        if (m_state == State::Calling && RtcClient::Instance()->phoneInfo) SetState(State::Talking);
    } else if (answer.DestId == m_other) {
        EndLocally(answer.AnswerStatus == PhoneAnswerStatus::Oncalling ? "call_busy"
                   : answer.AnswerStatus == PhoneAnswerStatus::Timeout ? "call_unanswered"
                                                                       : "call_refused");
    }
}

void Calls::OnHungUp(uint64_t who) {
    // If the called player hangs up instead of answering, the call counts as unanswered.
    if (who == m_other) EndLocally(m_state == State::Calling ? "call_unanswered" : "call_ended");
}

void Calls::HangUp() { EndCall(nullptr, PhoneAnswerStatus::Refuse); }

void Calls::OnPause(bool paused) {
    // When the application is paused, end the call, even if it's still connecting: RtcClient only reports the
    // end of calls that had begun. But let a call ring on: the user may come back to answer it.
    if (paused && m_state != State::Ringing) EndCall("call_ended", PhoneAnswerStatus::Refuse);
}

void Calls::EndCall(const char* why, PhoneAnswerStatus answer) {
    const State before = m_state;
    EndLocally(why);
    if (before == State::Ringing)
        PhoneSDK::Instance()->Answer(m_other, false, answer, {});
    else if (before > State::ShowingPlayer)
        PhoneSDK::Instance()->HangUp();
}

void Calls::EndLocally(const char* why) {
    // The call may already have ended here when the server reports its end.
    if (m_state <= State::ShowingPlayer) return;
    const bool missed = std::exchange(m_state, State::Closed) == State::Ringing;
    const auto client = RtcClient::Instance();
    client->StopPhone();
    // StopPhone() forgets the call's voice room only if the call had begun.
    client->phoneInfo.reset();
    AudioEffectPlayer::Instance()->PlayEffect("Sounds/Voice/CallEnded.wav");
    if (why && missed)
        UI::Utils::ShowTips("call_missed", ToastText(OtherPlayerName()));
    else if (why)
        UI::Utils::ShowTips(why);
    SetState(State::Closed);
}

engine::Task<> Calls::EndOnTimeout() {
    co_await engine::Seconds(Patience);
    EndCall(m_state == State::Calling ? "call_unanswered" : "call_fails", PhoneAnswerStatus::Timeout);
}

// ---- The card

void Calls::SetState(State state) {
    m_state = state;
    for (const PlayerRecord& player : NetworkSetting::Instance()->GetAllPlayer()) UpdateTapCollider(player);
    m_waiting.Stop();
    m_bell->Stop();
    if (state == State::Closed) return m_card ? UIManager::Instance()->Close(m_card.Get()) : void();
    if (state > State::ShowingPlayer && state < State::Talking) m_waiting = StartTask(EndOnTimeout());
    if (state == State::Calling || state == State::Ringing)
        AudioEffectPlayer::Instance()->PlayEffect(m_bell.Get(), "Sounds/Voice/Ring.wav");
    if (state == State::Talking) {
        m_waiting = StartTask(ShowDuration());
        AudioEffectPlayer::Instance()->PlayEffect("Sounds/Voice/CallTaken.wav");
    }
    if (!m_card)
        return UIManager::Instance()->OpenPanel("UI/PersonCard.prefab",
                                                {this, [this](engine::Maybe<UI::BaseUI> card) {
                                                     if (card) OnCardLoaded(card->Owner());
                                                 }});
    OpenCard();
}

void Calls::OpenCard() {
    UIManager::Instance()->Open(m_card.Get());
    m_placed = engine::Application::Get().clock.RealTime();
    // During a call, the card must stay above everything else, so that the user can always hang up.
    if (m_state > State::ShowingPlayer) VaskUI::Instance()->Open(&m_card->Transform(), false);
    RefreshCard();
}

void Calls::ShowPortrait() {
    const auto disc = m_card->Find("Card/Portrait")->GetComponent<engine::ui::Portrait>();
    disc->SetSprite(nullptr);
    m_portrait.Release();
    m_portrait.Load(*this, m_other, [disc = engine::Ref(&*disc)](const PortraitLoader::Sprite& picture) {
        if (disc) disc->SetSprite(picture);
    });
}

void Calls::OnCardLoaded(SceneObject& card) {
    m_card = &card;
    m_shown = 0;
    const auto wire = [&](const char* button, void (Calls::*action)()) {
        const auto press = [this, action] {
            // Ignore clicks right after the card has changed: they were meant for the previous buttons, or
            // are the second half of a double click.
            constexpr double Reaction = 0.5;
            const bool isNew = engine::Application::Get().clock.RealTime() - m_placed < Reaction;
            if (isNew && (m_state == State::Ringing || m_state == State::Calling)) return;
            (this->*action)();
        };
        card.Find(std::string("Card/Buttons/") + button)->GetComponent<engine::ui::Button>()->onClick +=
            {this, press};
    };
    wire("Write", &Calls::OpenTalk);
    wire("Befriend", &Calls::SendFriendRequest);
    wire("Call", &Calls::Call);
    wire("Accept", &Calls::Accept);
    wire("Mute", &Calls::ToggleMute);
    wire("HangUp", &Calls::HangUp);
    wire("Close", &Calls::CloseCard);
    if (m_state == State::Closed)
        UIManager::Instance()->Close(&card);
    else
        OpenCard();
}

void Calls::RefreshCard() {
    if (!m_card) return;
    const auto label = [this](const char* path) {
        return m_card->Find(path)->GetComponent<engine::ui::Label>();
    };
    constexpr const char* States[] = {"",           "call_person",   "call_calling",
                                      "call_rings", "call_connects", "call_talks"};
    label("Card/State")->SetText(Localization::Get(States[static_cast<size_t>(m_state)]));
    if (std::exchange(m_shown, m_other) != m_other) ShowPortrait();

    const bool person = m_state == State::ShowingPlayer;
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
        // In a headset, place the card in the middle, above the windows and the menu.
        card.SetAnchors({0.5f, 1}, {0.5f, 1});
        card.SetPivot({0.5f, 0});
        card.SetAnchoredPosition({0, 0});
    }
    widen("Card/Name", extent.text);
    SetTruncatedText(*label("Card/Name"), OtherPlayerName());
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
    button.SetActive(Contacts::AreShownInSpace());
    using Relation = Contacts::Relation;
    const Relation relation = UserPart<Contacts>().RelationTo(m_other);
    const bool isDone = relation == Relation::RequestSent || relation == Relation::Friend;
    button.GetComponent<engine::ui::Button>()->SetInteractable(!isDone);
    button.Find("Icon")->GetComponent<engine::ui::Image>()->SetShape(
        relation == Relation::RequestSent ? "clock"
        : relation == Relation::Friend    ? "person.check"
                                          : "person.plus");
    constexpr const char* States[] = {"call_person", "friend_asked", "friend_asks", "friend_is_one"};
    m_card->Find("Card/State")
        ->GetComponent<engine::ui::Label>()
        ->SetText(Localization::Get(States[static_cast<size_t>(relation)]));
}

engine::Task<> Calls::ShowDuration() {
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
