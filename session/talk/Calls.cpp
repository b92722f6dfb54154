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
constexpr double CallTimeout = 30;

/// Position and widths of the card that shows a player or a call, in canvas units. `rightEnd` is relative to
/// the screen's right edge. During a call, the card lies over all windows. It fits between the back button
/// and the tabs at the top of the fitting room.
struct CardExtent {
    float rightEnd, cardWidth, textWidth;
};

CardExtent ExtentFor(Calls::State state) {
    if (state == Calls::State::ShowingPlayer) return {.rightEnd = -814, .cardWidth = 1044, .textWidth = 290};
    if (state == Calls::State::Ringing) return {.rightEnd = -1088, .cardWidth = 608, .textWidth = 190};
    return {.rightEnd = -1088, .cardWidth = 496, .textWidth = 190};
}

/// Returns the key of the toast that tells the caller why the other player didn't take the call.
const char* ReasonOf(PhoneAnswerStatus refusal) {
    if (refusal == PhoneAnswerStatus::Oncalling) return "call_busy";
    if (refusal == PhoneAnswerStatus::Timeout) return "call_unanswered";
    return "call_refused";
}

/// What the card shows about the friendship with a player: the icon on the button, and the key of the text.
struct FriendshipLook {
    const char *icon, *text;
};

FriendshipLook LookOf(Contacts::Relation relation) {
    switch (relation) {
        case Contacts::Relation::RequestSent:
            return {.icon = "clock", .text = "friend_asked"};
        case Contacts::Relation::RequestReceived:
            return {.icon = "person.plus", .text = "friend_asks"};
        case Contacts::Relation::Friend:
            return {.icon = "person.check", .text = "friend_is_one"};
        case Contacts::Relation::Stranger:
            break;
    }
    // This text says that the player is nearby.
    return {.icon = "person.plus", .text = "call_person"};
}

engine::ui::Label& LabelAt(const SceneObject& card, const char* path) {
    return *card.Find(path)->GetComponent<engine::ui::Label>();
}

/// Sets the width of the object at `path`, and returns its rectangle.
engine::RectangleTransform& SetWidth(const SceneObject& card, const char* path, float width) {
    engine::RectangleTransform& rectangle = *engine::RectangleTransform::Of(*card.Find(path));
    rectangle.SetSizeDelta({width, rectangle.SizeDelta().y});
    return rectangle;
}

}  // namespace

void Calls::OnCreated() {
    NetworkManager::Instance()->AddListener({this, &Calls::OnNetworkEvent});
    engine::MessageBus::Get().Subscribe(Topics::InternalCoreEvent, {this, &Calls::OnCoreEvent},
                                        engine::Immediately);

    const auto phone = PhoneSDK::Instance();
    phone->PhoneCallEvent() += {this, [this](const auto& call) { OnCalled(call->SrcId); }};
    phone->PhoneAnsweredEvent() += {this, [this](const auto& answer) { OnAnswered(*answer); }};
    phone->PhoneHangUpEvent() += {this, [this](const auto& ended) { OnHungUp(ended->HangUpId); }};
    // An abort means that the caller has hung up before the call was answered.
    phone->PhoneAbortEvent() += {this, [this](const auto& ended) { OnHungUp(ended->AbortId); }};
    // RtcClient also ends calls by itself, for example when the application is paused.
    RtcClient::Instance()->OnCallEnded += {this, [this] { EndLocally("call_ended"); }};

    const auto updateFriendship = [this] {
        if (m_state == State::ShowingPlayer) RefreshCard();
    };
    UserPart<Contacts>().onChanged += {this, updateFriendship};

    m_bell = Owner().AddComponent<engine::AudioSource>();
    m_bell->spatial = false;
    m_bell->loop = true;
    // The loading screen silences other sounds, but the user has to hear a call.
    m_bell->ignoresListenerVolume = true;
}

/// Follows the players who arrive nearby or leave.
void Calls::OnNetworkEvent(NetworkEvent event, const engine::Payload& data) {
    const bool hasArrived = event == NetworkEvent::PlayerAdd;
    const bool hasLeft = event == NetworkEvent::PlayerLeave;
    if (!hasArrived && !hasLeft) return;
    const auto player = data.GetShared<MetaCore::NetworkPlayer>();
    if (!player) return;

    if (hasArrived) UpdateTapCollider(player);
    if (player->NetworkId != m_otherPlayerId) return;
    if (hasLeft)
        CloseCard();
    else if (HasCall())
        // The other player has just arrived, so the name is known now.
        RefreshCard();
}

void Calls::OnCoreEvent(const std::shared_ptr<CoreEvent>& event) {
    // Close the card of a player in the previous space.
    if (event->type == CoreEventType::EnterWorldSpaceSuccessed) CloseCard();

    // When the connection breaks, the server ends the call, but can't tell this client. So end it here, too.
    const bool isConnectionLost =
        event->type == CoreEventType::Reconnecting || event->type == CoreEventType::Disconnected;
    if (isConnectionLost) EndLocally(m_state == State::Talking ? "call_ended" : "call_fails");
}

// ---- People

/// Returns whether a tap on a player's figure shows the player's card.
bool Calls::CanTapPlayers() const {
    const auto& space = MetaCore::GlobalData::Instance().CurSpaceConfig;
    const bool isAllowedInSpace = !space || space->clickAvatar.enable;
    return isAllowedInSpace && !HasCall();
}

/// Lets the user tap a player's figure, but only while a tap has an effect.
void Calls::UpdateTapCollider(const PlayerRecord& player) {
    if (player->IsSelf || !player->Avatar) return;
    SceneObject& figure = player->Avatar->Owner();
    engine::Maybe<Tap> tap = figure.GetComponentBelow<Tap>(/*withInactive=*/true);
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
    NetworkManager::Instance()->SendInteractionRequest(id, "#greet", Player, /*answer=*/nullptr);
    SetState(State::ShowingPlayer);
}

/// Closes the card of a player whom the user has tapped, for example because that player has left. Does
/// nothing during a call, which the card then shows.
void Calls::CloseCard() {
    if (m_state == State::ShowingPlayer) SetState(State::Closed);
}

/// Mutes the other player, or lets the user hear them again.
void Calls::ToggleMute() {
    const bool muted = !RtcManager::Instance()->GetMuteUser(m_otherPlayerId);
    RtcClient::Instance()->SetMuteUser(static_cast<int64_t>(m_otherPlayerId), muted);
    RefreshCard();
}

/// Makes a player the one whom the card shows, and whom Call() calls.
void Calls::SelectPlayer(uint64_t playerId) {
    m_otherPlayerId = playerId;
    m_otherPlayerName = UserPart<Contacts>().DisplayName(playerId);
}

/// Returns the name of the player with the id m_otherPlayerId, even if that player is no longer nearby.
std::string Calls::OtherPlayerName() {
    // While the player is nearby, remember their latest name: it can't be looked up after they have left.
    const auto player = NetworkSetting::Instance()->GetPlayer(m_otherPlayerId);
    if (player) m_otherPlayerName = player->name().value_or("");
    // For a friend, use the same name as in the list of chats: the user's note, if there is one.
    const std::string friendName = UserPart<Contacts>().DisplayName(m_otherPlayerId);
    if (!friendName.empty()) m_otherPlayerName = friendName;
    return m_otherPlayerName.empty() ? Localization::Get("call_somebody") : m_otherPlayerName;
}

void Calls::SendFriendRequest() { UserPart<Contacts>().SendRequest(m_otherPlayerId, OtherPlayerName()); }

void Calls::OpenTalk() {
    SocialPanel::OpenTalk(m_otherPlayerId, OtherPlayerName());
    SetState(State::Closed);
}

// ---- Calls

/// Gives RtcClient the voice room in which the call takes place. Returns false if `room` is null.
bool Calls::StoreRoom(const std::shared_ptr<CallInfo>& room) {
    if (!room) return false;
    const auto client = RtcClient::Instance();
    client->phoneInfo = MetaCore::PhoneCallInfo{room->RoomName, room->Token};
    client->phoneCallID = room->RoomName;
    return true;
}

void Calls::CallPlayer(uint64_t playerId, const std::string& name) {
    if (HasCall()) return;
    SelectPlayer(playerId);
    // SelectPlayer() only knows the names of friends.
    if (m_otherPlayerName.empty()) m_otherPlayerName = name;
    Call();
}

void Calls::Call() {
    SetState(State::Calling);
    ++m_callNumber;
    const auto onResponse = [this, callNumber = m_callNumber](int32_t status,
                                                              const std::shared_ptr<CallInfo>& room) {
        // The user may have hung up meanwhile, and even begun another call.
        const bool isCurrent = m_state == State::Calling && callNumber == m_callNumber;
        if (!isCurrent) return;
        const bool hasRoom = status == 0 && StoreRoom(room);
        if (!hasRoom) EndLocally("call_fails");
    };
    PhoneSDK::Instance()->Call(m_otherPlayerId, {this, onResponse});
}

/// Called when another player calls the user.
void Calls::OnCalled(uint64_t callerId) {
    // Ignore this call: when two players call each other at the same time, the server connects them without
    // an answer.
    const bool isMutualCall = m_state == State::Calling && callerId == m_otherPlayerId;
    if (isMutualCall) return;

    if (HasCall()) {
        PhoneSDK::Instance()->Answer(callerId, /*accept=*/false, PhoneAnswerStatus::Oncalling, {});
        return;
    }

    SelectPlayer(callerId);
    SetState(State::Ringing);
    // Fetch the name if the caller is a stranger in another space.
    if (m_otherPlayerName.empty() && !NetworkSetting::Instance()->GetPlayer(callerId)) FetchName();
}

/// Asks the server for the name of the player with the id m_otherPlayerId, and shows it on the card.
void Calls::FetchName() {
    using Response = World::Protocol::Defines::QueryUserInfoResponse;
    const auto onResponse = [this, id = m_otherPlayerId](int32_t, const std::shared_ptr<Response>& response) {
        const bool isFound = response && response->UserInfos && !response->UserInfos->empty();
        // The card may show another player meanwhile.
        if (id != m_otherPlayerId || !isFound) return;
        m_otherPlayerName = response->UserInfos->front()->Name;
        RefreshCard();
    };
    // Search by id, not by name.
    ServiceManager::Get<IFriendService>()->QueryUserInfo(m_otherPlayerId, "", {this, onResponse});
}

void Calls::Accept() {
    if (m_state != State::Ringing) return;
    SetState(State::Connecting);
    ++m_callNumber;
    const auto onResponse = [this, callNumber = m_callNumber](int32_t status,
                                                              const std::shared_ptr<CallInfo>& room) {
        // The call may have ended meanwhile, and another one may be connecting.
        const bool isCurrent = m_state == State::Connecting && callNumber == m_callNumber;
        if (!isCurrent) return;
        const bool hasRoom = status == 0 && StoreRoom(room);
        if (!hasRoom) {
            EndLocally("call_fails");
            return;
        }

        // Start the call here. RtcClient only does that by itself if it already knows the call's voice room
        // when the call is accepted.
        RtcClient::Instance()->StartPhone();
        SetState(State::Talking);
    };
    PhoneSDK::Instance()->Answer(m_otherPlayerId, /*accept=*/true, PhoneAnswerStatus::Accept,
                                 {this, onResponse});
}

/// Called when the player whom the user calls has accepted or refused.
void Calls::OnAnswered(const PhoneAnswerUpd& answer) {
    if (answer.AnswerStatus == PhoneAnswerStatus::Accept) {
        // The server sends the call's voice room before the acceptance. So if there is no room yet, the
        // acceptance belongs to an earlier call, which the user gave up.
        if (m_state == State::Calling && RtcClient::Instance()->phoneInfo) SetState(State::Talking);
    } else if (answer.DestId == m_otherPlayerId) {
        EndLocally(ReasonOf(answer.AnswerStatus));
    }
}

/// Called when the other player has hung up, even before the call was answered.
void Calls::OnHungUp(uint64_t playerId) {
    if (playerId != m_otherPlayerId) return;
    // If the called player hangs up instead of answering, the call counts as unanswered.
    EndLocally(m_state == State::Calling ? "call_unanswered" : "call_ended");
}

void Calls::HangUp() {
    // The user knows why the call ends, so show no toast.
    constexpr const char* NoToast = nullptr;
    EndCall(NoToast, PhoneAnswerStatus::Refuse);
}

void Calls::OnPause(bool paused) {
    // When the application is paused, end the call, even if it's still connecting: RtcClient only reports the
    // end of calls that had begun. But let a call ring on: the user may come back to answer it.
    if (paused && m_state != State::Ringing) EndCall("call_ended", PhoneAnswerStatus::Refuse);
}

/// Ends the call here and on the server. If the call is still ringing here, refuses it with `answer`;
/// otherwise, hangs up. `toastKey`: the text that tells the user why; null for none.
void Calls::EndCall(const char* toastKey, PhoneAnswerStatus answer) {
    // EndLocally() changes the state.
    const bool wasRinging = m_state == State::Ringing;
    const bool hadCall = HasCall();
    EndLocally(toastKey);
    if (wasRinging)
        PhoneSDK::Instance()->Answer(m_otherPlayerId, /*accept=*/false, answer, {});
    else if (hadCall)
        PhoneSDK::Instance()->HangUp();
}

/// Ends the call here, with a toast if `toastKey` isn't null. `toastKey` is a key of the language table;
/// after a missed call, the toast names the caller instead.
void Calls::EndLocally(const char* toastKey) {
    // The call may already have ended here when the server reports its end.
    if (!HasCall()) return;
    const bool isMissed = m_state == State::Ringing;
    // Mark the call as ended before StopPhone(), which raises OnCallEnded: the handler calls this function
    // again. SetState() does the rest below.
    m_state = State::Closed;

    const auto client = RtcClient::Instance();
    client->StopPhone();
    // StopPhone() forgets the call's voice room only if the call had begun.
    client->phoneInfo.reset();

    AudioEffectPlayer::Instance()->PlayEffect("Sounds/Voice/CallEnded.wav");
    if (toastKey && isMissed)
        UI::Utils::ShowTips("call_missed", ToastText(OtherPlayerName()));
    else if (toastKey)
        UI::Utils::ShowTips(toastKey);
    SetState(State::Closed);
}

/// Ends the call if it's still ringing or connecting after `CallTimeout`. Each SetState() stops this task.
engine::Task<> Calls::EndOnTimeout() {
    co_await engine::Seconds(CallTimeout);
    EndCall(m_state == State::Calling ? "call_unanswered" : "call_fails", PhoneAnswerStatus::Timeout);
}

// ---- The card

/// Changes the state, and adapts sounds, timeouts and the card to it.
void Calls::SetState(State state) {
    m_state = state;
    // Players can only be tapped while there's no call, and this may have changed.
    for (const PlayerRecord& player : NetworkSetting::Instance()->GetAllPlayer()) UpdateTapCollider(player);
    m_stateTask.Stop();
    m_bell->Stop();
    if (state == State::Closed) {
        if (m_card) UIManager::Instance()->Close(m_card.Get());
        return;
    }

    const bool isRinging = state == State::Calling || state == State::Ringing;
    if (isRinging || state == State::Connecting) m_stateTask = StartTask(EndOnTimeout());
    if (isRinging) AudioEffectPlayer::Instance()->PlayEffect(m_bell.Get(), "Sounds/Voice/Ring.wav");
    if (state == State::Talking) {
        m_stateTask = StartTask(ShowDuration());
        AudioEffectPlayer::Instance()->PlayEffect("Sounds/Voice/CallTaken.wav");
    }

    if (m_card) {
        OpenCard();
    } else {
        const auto onLoaded = [this](engine::Maybe<UI::BaseUI> card) {
            if (card) OnCardLoaded(card->Owner());
        };
        UIManager::Instance()->OpenPanel("UI/PersonCard.prefab", {this, onLoaded});
    }
}

/// Opens the card that shows a player or a call. During a call, it lies on top of all other views.
void Calls::OpenCard() {
    UIManager::Instance()->Open(m_card.Get());
    m_cardChangedAt = engine::Application::Get().clock.RealTime();
    // During a call, the card must stay above everything else, so that the user can always hang up. VaskUI
    // moves it there.
    if (HasCall()) VaskUI::Instance()->Open(&m_card->Transform(), /*isHideShowingUI=*/false);
    RefreshCard();
}

void Calls::ShowPortrait() {
    const auto portrait = m_card->Find("Card/Portrait")->GetComponent<engine::ui::Portrait>();
    // Hide the previous player's portrait while this one loads.
    portrait->SetSprite(nullptr);
    m_portraitLoader.Release();

    const auto onLoaded = [portrait = engine::Ref(&*portrait)](const PortraitLoader::Sprite& picture) {
        if (portrait) portrait->SetSprite(picture);
    };
    m_portraitLoader.Load(*this, m_otherPlayerId, onLoaded);
}

void Calls::OnCardLoaded(SceneObject& card) {
    m_card = &card;
    // The new card has no portrait yet.
    m_portraitId = 0;

    const auto connect = [&](const char* button, void (Calls::*action)()) {
        const auto onClick = [this, action] {
            // When a call changes the card's buttons, the user may still be clicking one of the old ones.
            if (!IsClickStale()) (this->*action)();
        };
        card.Find(std::string("Card/Buttons/") + button)->GetComponent<engine::ui::Button>()->onClick +=
            {this, onClick};
    };
    connect("Write", &Calls::OpenTalk);
    connect("Befriend", &Calls::SendFriendRequest);
    connect("Call", &Calls::Call);
    connect("Accept", &Calls::Accept);
    connect("Mute", &Calls::ToggleMute);
    connect("HangUp", &Calls::HangUp);
    connect("Close", &Calls::CloseCard);

    // The call may have ended while the card was loading.
    if (m_state == State::Closed)
        UIManager::Instance()->Close(&card);
    else
        OpenCard();
}

/// Returns whether a click on the card was meant for buttons that have just been replaced, or is the
/// second half of a double click.
bool Calls::IsClickStale() const {
    constexpr double ReactionTime = 0.5;
    const bool hasJustChanged = engine::Application::Get().clock.RealTime() - m_cardChangedAt < ReactionTime;
    return hasJustChanged && (m_state == State::Ringing || m_state == State::Calling);
}

/// Updates everything on the card.
void Calls::RefreshCard() {
    if (!m_card) return;
    // The keys of the texts for all values of State, in the same order.
    constexpr const char* StateTexts[] = {"",           "call_person",   "call_calling",
                                          "call_rings", "call_connects", "call_talks"};
    LabelAt(*m_card, "Card/State").SetText(Localization::Get(StateTexts[static_cast<size_t>(m_state)]));
    if (m_portraitId != m_otherPlayerId) {
        m_portraitId = m_otherPlayerId;
        ShowPortrait();
    }

    ArrangeCard();
    SetTruncatedText(LabelAt(*m_card, "Card/Name"), OtherPlayerName());
    ShowButtons();
    // Outside calls, the text for the state gives way to one about the friendship.
    if (m_state == State::ShowingPlayer) ShowFriendship();
}

/// Adapts position and widths of the card to its state.
void Calls::ArrangeCard() {
    const CardExtent extent = ExtentFor(m_state);
    engine::RectangleTransform& card = SetWidth(*m_card, "Card", extent.cardWidth);
    card.SetAnchoredPosition({extent.rightEnd, card.AnchoredPosition().y});
    if (App::IsVR()) {
        // In a headset, place the card in the middle, above the windows and the menu.
        constexpr engine::Vector2 UpperMiddle{0.5f, 1}, LowerMiddle{0.5f, 0};
        card.SetAnchors(UpperMiddle, UpperMiddle);
        card.SetPivot(LowerMiddle);
        card.SetAnchoredPosition({0, 0});
    }
    SetWidth(*m_card, "Card/Name", extent.textWidth);
    SetWidth(*m_card, "Card/State", extent.textWidth);
}

/// Shows the buttons that have an effect in the current state.
void Calls::ShowButtons() {
    const bool showsPlayer = m_state == State::ShowingPlayer;
    const SceneObject& buttons = *m_card->Find("Card/Buttons");
    for (const char* button : {"Write", "Befriend", "Call", "Mute", "Close"})
        buttons.Find(button)->SetActive(showsPlayer);
    buttons.Find("Accept")->SetActive(m_state == State::Ringing);
    buttons.Find("HangUp")->SetActive(!showsPlayer);

    // Cross out the icon of a player who is muted.
    const bool isMuted = RtcManager::Instance()->GetMuteUser(m_otherPlayerId);
    buttons.Find("Mute/Off")->SetActive(isMuted);
}

/// Adapts the friend button to the user's relation to the player, and describes this relation below the name.
void Calls::ShowFriendship() {
    SceneObject& button = *m_card->Find("Card/Buttons/Befriend");
    button.SetActive(Contacts::AreShownInSpace());

    // The button sends a friend request, or accepts the other player's.
    using Relation = Contacts::Relation;
    const Relation relation = UserPart<Contacts>().RelationTo(m_otherPlayerId);
    const bool isUseful = relation == Relation::Stranger || relation == Relation::RequestReceived;
    button.GetComponent<engine::ui::Button>()->SetInteractable(isUseful);

    const FriendshipLook look = LookOf(relation);
    button.Find("Icon")->GetComponent<engine::ui::Image>()->SetShape(look.icon);
    LabelAt(*m_card, "Card/State").SetText(Localization::Get(look.text));
}

/// Shows on the card how long the user has been talking, until SetState() stops this task.
engine::Task<> Calls::ShowDuration() {
    const double start = engine::Application::Get().clock.RealTime();
    while (true) {
        co_await engine::Seconds(1);
        // The card may still be loading.
        if (!m_card) continue;
        const auto seconds = static_cast<int64_t>(engine::Application::Get().clock.RealTime() - start);
        const std::string duration = MetaCore::Utils::FormatTwoTime(seconds);
        LabelAt(*m_card, "Card/State").SetText(Localization::Get("call_talks") + " " + duration);
    }
}

}  // namespace Hotfix
