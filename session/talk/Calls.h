#pragma once

#include "client/core/CoreEvent.h"
#include "client/core/NetworkEvent.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/world/records/PhoneRecords.h"
#include "engine/audio/AudioSource.h"
#include "session/figure/PortraitLoader.h"

namespace Hotfix {

/// Voice calls between two players, and the card from which the user makes them. The card shows the player
/// whom the user tapped, and later the state of the call.
class Calls : public engine::Component {
public:
    enum class State { Closed, ShowingPlayer, Calling, Ringing, Connecting, Talking };
    State CurrentState() const { return m_state; }
    /// Returns whether there is a call, even if it's still ringing or connecting.
    bool HasCall() const { return m_state > State::ShowingPlayer; }
    /// Calls a player, who may be in another space. Does nothing during another call.
    void CallPlayer(uint64_t playerId, const std::string& name);

    void OnCreated() override;
    void OnPause(bool paused) override;
    void OnDestroyed() override { HangUp(); }

    BOOST_DESCRIBE_CLASS(Calls, (engine::Component), (), (), ())

private:
    using PlayerRecord = std::shared_ptr<Telvo::Zuzi::QEL::MetaCore::NetworkPlayer>;
    using CallInfo = Telvo::Zuzi::QEL::World::Protocol::Defines::PhoneCallInfo;

    void OnNetworkEvent(Telvo::Zuzi::QEL::MetaCore::NetworkEvent event, const engine::Payload& data);
    void OnCoreEvent(const std::shared_ptr<Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent>& event);

    bool CanTapPlayers() const;
    void UpdateTapCollider(const PlayerRecord& player);
    void SelectPlayer(uint64_t playerId);
    std::string OtherPlayerName();
    void OnTapped(uint64_t id);
    void CloseCard();

    void Call();
    void Accept();
    void HangUp();
    void ToggleMute();
    void SendFriendRequest();
    void OpenTalk();
    void OnCalled(uint64_t callerId);
    void FetchName();
    void OnAnswered(const Telvo::Zuzi::QEL::World::Protocol::Defines::PhoneAnswerUpd& answer);
    void OnHungUp(uint64_t playerId);
    void EndCall(const char* toastKey, Telvo::Zuzi::QEL::World::Protocol::Defines::PhoneAnswerStatus answer);
    void EndLocally(const char* toastKey);
    bool StoreRoom(const std::shared_ptr<CallInfo>& room);

    void SetState(State state);
    void OnCardLoaded(engine::SceneObject& card);
    bool IsClickStale() const;
    void OpenCard();
    void RefreshCard();
    void ArrangeCard();
    void ShowButtons();
    void ShowFriendship();
    void ShowPortrait();
    engine::Task<> ShowDuration();
    engine::Task<> EndOnTimeout();

    engine::Ref<engine::SceneObject> m_card;
    engine::Ref<engine::AudioSource> m_bell;
    State m_state = State::Closed;
    /// When the player's card was opened or last changed its buttons, in seconds of real time. A click right
    /// after that may be meant for the previous buttons.
    double m_cardChangedAt = 0;
    /// Id of the player whom the user has tapped or is in a call with.
    uint64_t m_otherPlayerId = 0;
    /// Number of the current call. Used to ignore late responses to earlier calls, which may be with the same
    /// player.
    uint32_t m_callNumber = 0;
    /// Name of the player with the id m_otherPlayerId; empty if it's unknown.
    std::string m_otherPlayerName;
    /// Id of the player whose portrait is on the card.
    uint64_t m_portraitId = 0;
    PortraitLoader m_portraitLoader;
    /// EndOnTimeout() until the call has begun, then ShowDuration().
    engine::TaskHandle m_stateTask;
};

}  // namespace Hotfix
