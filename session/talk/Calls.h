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
    void CallPlayer(uint64_t other, const std::string& name);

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
    /// Lets the user tap a player's figure, but only while a tap has an effect.
    void UpdateTapCollider(const PlayerRecord& player);
    void SelectPlayer(uint64_t other);
    /// Returns the name of the player with the id m_otherId, even if that player is no longer nearby.
    std::string OtherPlayerName();
    void OnTapped(uint64_t id);
    /// Closes the card of a player whom the user has tapped, for example because that player has left. Does
    /// nothing during a call, which the card then shows.
    void CloseCard();

    void Call();
    void Accept();
    void HangUp();
    void ToggleMute();
    void SendFriendRequest();
    void OpenTalk();
    void OnCalled(uint64_t from);
    void FetchName();
    void OnAnswered(const Telvo::Zuzi::QEL::World::Protocol::Defines::PhoneAnswerUpd& answer);
    void OnHungUp(uint64_t who);
    /// Ends the call here and on the server. If the call is still ringing here, refuses it with `answer`;
    /// otherwise, hangs up. `why`: see EndLocally().
    void EndCall(const char* why, Telvo::Zuzi::QEL::World::Protocol::Defines::PhoneAnswerStatus answer);
    /// Ends the call here, with a toast if `why` isn't null. `why` is a key of the language table; after a
    /// missed call, the toast names the caller instead.
    void EndLocally(const char* why);
    /// Gives the call's voice room to RtcClient. Returns false if `room` is null.
    bool StoreRoom(const std::shared_ptr<CallInfo>& room);

    void SetState(State state);
    void OnCardLoaded(engine::SceneObject& card);
    /// Returns whether a click on the card was meant for buttons that have just been replaced, or is the
    /// second half of a double click.
    bool IsClickStale() const;
    /// Opens the card that shows a player or a call. During a call, it lies on top of all other views.
    void OpenCard();
    void RefreshCard();
    /// Adapts position and widths of the card to its state.
    void ArrangeCard();
    void ShowButtons();
    /// Shows on the card whether the player is a friend, or whether a friend request is waiting.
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
    uint64_t m_otherId = 0;
    /// Number of the current call. Used to ignore late responses to earlier calls, which may be with the same
    /// player.
    uint32_t m_callNumber = 0;
    /// Name of the player with the id m_otherId; empty if it's unknown.
    std::string m_otherName;
    /// Id of the player whose portrait is on the card.
    uint64_t m_portraitId = 0;
    PortraitLoader m_portrait;
    /// EndOnTimeout() until the call has begun, then ShowDuration().
    engine::TaskHandle m_stateTask;
};

}  // namespace Hotfix
