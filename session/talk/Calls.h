#pragma once

#include "client/core/NetworkEvent.h"
#include "client/core/objects/NetworkPlayer.h"
#include "client/world/records/PhoneRecords.h"
#include "engine/audio/AudioSource.h"
#include "session/figure/Likeness.h"

namespace Hotfix {

/// Calls between two people, and the card with which they are made: it shows whoever was tapped, and then how
/// the call goes.
class Calls : public engine::Component {
public:
    enum class State { Closed, Person, Calling, Ringing, Connecting, Talking };
    State CurrentState() const { return m_state; }
    /// Calls somebody who may be anywhere. Does nothing during another call.
    void Reach(uint64_t other, const std::string& name);

    void OnCreated() override;
    void OnPause(bool paused) override;
    void OnDestroyed() override { HangUp(); }

    BOOST_DESCRIBE_CLASS(Calls, (engine::Component), (), (), ())

private:
    using PlayerRecord = std::shared_ptr<Telvo::Zuzi::QEL::MetaCore::NetworkPlayer>;
    using CallInfo = Telvo::Zuzi::QEL::World::Protocol::Defines::PhoneCallInfo;

    bool TakesTaps() const;
    /// Somebody's figure can be tapped, while that does something.
    void LetTap(const PlayerRecord& player);
    void Choose(uint64_t other);
    /// The other one's, also when they aren't near any more.
    std::string Name();
    void OnTapped(uint64_t id);
    /// Whoever was tapped isn't near any more. A call goes on.
    void Forget();

    void Call();
    void Accept();
    void HangUp();
    void Mute();
    void Befriend();
    void Write();
    void OnCalled(uint64_t from);
    void AskForName();
    void OnAnswered(const Telvo::Zuzi::QEL::World::Protocol::Defines::PhoneAnswerUpd& answer);
    void OnHungUp(uint64_t who);
    /// The user ends the call, or their patience. Who is still called gets the answer.
    void Leave(const char* why, Telvo::Zuzi::QEL::World::Protocol::Defines::PhoneAnswerStatus answer);
    /// With a reason for the user; whose call was missed is told that instead.
    void End(const char* why);
    bool TakeRoom(const std::shared_ptr<CallInfo>& room);

    void Show(State state);
    void Wire(engine::SceneObject& card);
    /// Among the views of the space, or during a call over everything.
    void Place();
    void Fill();
    /// What the user and the other one are to each other.
    void ShowFriendship();
    void ShowPortrait();
    engine::Task<> CountTime();
    engine::Task<> GiveUp();

    engine::Ref<engine::SceneObject> m_card;
    engine::Ref<engine::AudioSource> m_bell;
    State m_state = State::Closed;
    /// Of real time: when the card came, or last changed its buttons.
    double m_placed = 0;
    /// The other one.
    uint64_t m_other = 0;
    /// Its number: an earlier one may still be answered, and by the same person.
    uint32_t m_call = 0;
    std::string m_name;
    /// Whose portrait the card has.
    uint64_t m_shown = 0;
    Likeness m_portrait;
    engine::TaskHandle m_waiting;
};

}  // namespace Hotfix
