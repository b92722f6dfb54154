#pragma once

#include <functional>

#include "client/core/MessageNames.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/checks/LoginErrorWindow.h"
#include "engine/scene/Answer.h"
#include "session/Loading.h"

namespace Hotfix {

/// Drives the session: into the worlds, to a role, into a space, and again whenever the connection was lost.
///
/// LogIn() starts it; from there on core events lead on: "LoginSuccessed" to GoIn(),
/// "EnterWorldSpaceSuccessed" to EnterSpace(), which Arrival.cpp holds. Orders.cpp passes on what the client
/// asks of the world servers.
class Session : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Session, (engine::Component), (), (), ())

private:
    using NetworkManager = Telvo::Zuzi::QEL::MetaCore::NetworkManager;
    static NetworkManager& Manager() { return *NetworkManager::Instance(); }

    void OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event);
    /// Nobody has answered. Once may be chance; then the user has to hear of it.
    void CountSilence();
    void TellOfDelay();
    /// To the world login, and on until that has led to something.
    engine::Task<> LogIn(double pause);
    /// Only where nobody is signed in any more; then to the world login.
    engine::Task<> SignIn();
    /// Answers why the servers give none, as JSON; empty when there is one, and when nobody has answered.
    engine::Task<std::string> FetchToken();
    /// Until the user wants to try again.
    engine::Task<> TellRefusal(std::string refusal);
    /// After the login: a role, then the first space, or the one in which the connection was lost.
    engine::Task<> GoIn();
    /// Runs on for as long as the session lasts, then goes to the world login.
    engine::Task<> Stay();
    engine::Task<> ChooseRole();
    engine::Task<> CreateRole();
    engine::Task<std::string> ChooseName();
    engine::Task<> ChoosePlace();
    /// Sends a request and gives its answer. A refusal is thrown.
    static engine::Task<std::string> Ask(std::string what,
                                         std::function<void(NetworkManager::Answer)> request);

    // --- Arrival.cpp

    /// Once the server let the own player in: shows the space and stands there. When that fails, the user
    /// tries again or goes back; and when that fails too, tries again or leaves the program.
    engine::Task<> EnterSpace();
    /// Wherever the way to a space has come to: nothing of it appears any more.
    void StopLoading();
    engine::Task<> Arrive();
    /// With all that its package has to bring.
    engine::Task<> OpenScene();
    /// The space from which the user came; 0 when there is none.
    uint64_t WayBack() const;
    engine::Task<> GoBack();
    /// What NPCs are made from. The registries go with the scene.
    engine::Task<> ShowTemplates();
    engine::Task<> ShowTargets();
    engine::Task<> MakeOwnPlayer(engine::SceneObject& rig);
    /// After a lost line: what the user and the others have missed of each other's moves.
    engine::Task<> CatchUp();

    // --- Orders.cpp
    void TakeOrders();
    void OnMovePlayer(const std::shared_ptr<Message::MovePlayer>& move);
    void OnSyncPlayerPose(const std::shared_ptr<Message::SyncPlayerPose>& pose);
    void OnSyncObject(const std::shared_ptr<Message::SyncObject>& order);
    void OnDestroyObject(const std::shared_ptr<Message::DestroyObject>& order);

    uint64_t m_world = 0, m_space = 0;
    /// Where everybody arrives first.
    uint64_t m_first = 0;
    /// The one in which the rig stands, and whether the connection has been lost there.
    uint64_t m_stands = 0;
    bool m_lost = false;
    /// Where to go back to after a lost connection; 0 once that has been tried.
    uint64_t m_left = 0;
    /// A login was, and none has succeeded since.
    bool m_refused = false;
    bool m_signedOut = false;
    /// Logins in a row that nobody answered.
    int m_silences = 0;
    Telvo::Zuzi::QEL::MetaEntrance::LoginErrorWindow m_trouble;
    /// The space's description stands, or failed to.
    engine::Answer<> m_built;
    bool m_triesAgain = false;
    engine::TaskHandle m_login, m_loading, m_tables;
    std::shared_ptr<Loading> m_screen;
};

}  // namespace Hotfix
