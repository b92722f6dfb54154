#pragma once

#include <functional>

#include "client/core/MessageNames.h"
#include "client/core/session/NetworkManager.h"
#include "client/entrance/checks/LoginErrorWindow.h"
#include "engine/scene/AwaitableCallback.h"
#include "session/LoadingScreen.h"

namespace Hotfix {

/// Brings the user from the sign-in into a space: logs in to the world server, chooses a role (a character of
/// the account) and a space, and enters the space. Does all of this again each time the connection was lost.
///
/// LogIn() is the first step. After that, core events start the next steps: "LoginSuccessed" starts
/// EnterWorld(), and "EnterWorldSpaceSuccessed" starts EnterSpace(). Session.cpp has the way into the world,
/// Arrival.cpp the way into a space. ForwardedRequests.cpp sends requests of other parts of the client to the
/// world server.
class Session : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(Session, (engine::Component), (), (), ())

private:
    using NetworkManager = Telvo::Zuzi::QEL::MetaCore::NetworkManager;
    static NetworkManager& Manager() { return *NetworkManager::Instance(); }

    void OnCoreEvent(const std::shared_ptr<Message::CoreEvent>& event);
    void OnLoggedIn();
    void OnLoginFailed(const std::string* failure);
    void OnDisconnected(const std::string* reason);
    void OnSignedOut();
    void OnQueued();
    void OnInvitationRefused(const std::string* reason);
    void OnLetIntoSpace();
    static void CompleteNpcRequest(const engine::Payload& request);

    void CountTimeout();
    void ShowDelayToast();
    /// The next two functions start LogIn() as a new task: at once, or after the usual pause between two
    /// tries.
    void LogInNow();
    void LogInAfterPause();
    engine::Task<> LogIn(double pauseSeconds);
    engine::Task<> SignIn();
    engine::Task<std::string> FetchToken();
    engine::Task<> ShowRefusal(std::string refusal);
    engine::Task<> EnterWorld();
    engine::Task<> AwaitSessionEnd();
    engine::Task<> ChooseRole();
    engine::Task<> CreateRole();
    engine::Task<std::string> ChooseName();
    engine::Task<> ChooseSpace();
    static engine::Task<std::string> SendRequest(std::string requestName,
                                                 std::function<void(NetworkManager::Answer)> request);

    // --- Arrival.cpp

    engine::Task<> EnterSpace();
    void StopLoading();
    engine::Task<> LoadSpace();
    engine::Task<> OpenScene();
    uint64_t PreviousSpace() const;
    engine::Task<> EnterPreviousSpace();
    engine::Task<> LoadNpcTemplates();
    engine::Task<> LoadTeleportTargets();
    engine::Task<> MakeOwnPlayer(engine::SceneObject& rig);
    engine::Task<> SyncMoves();

    // --- ForwardedRequests.cpp
    void ForwardRequestsToServer();
    void OnMovePlayer(const std::shared_ptr<Message::MovePlayer>& move);
    void OnSyncPlayerPose(const std::shared_ptr<Message::SyncPlayerPose>& pose);
    void OnSyncObject(const std::shared_ptr<Message::SyncObject>& request);
    void OnDestroyObject(const std::shared_ptr<Message::DestroyObject>& request);

    /// Ids of the world and of the space that EnterWorld() has chosen.
    uint64_t m_world = 0, m_space = 0;
    /// Id of the space where users arrive after the sign-in.
    uint64_t m_firstSpace = 0;
    /// `m_playerSpace`: id of the space where the local player is; 0 if there is none. `m_wasDisconnected`:
    /// whether the connection was lost while the player was in this space.
    uint64_t m_playerSpace = 0;
    bool m_wasDisconnected = false;
    /// Id of the space to enter again after a lost connection; 0 if there is none or if it has been tried.
    uint64_t m_returnSpace = 0;
    /// Whether the server has refused a login since the last successful one.
    bool m_wasRefused = false;
    /// Whether the user has signed out since the last successful login.
    bool m_signedOut = false;
    /// Number of logins in a row without a response.
    int m_timeouts = 0;
    Telvo::Zuzi::QEL::MetaEntrance::LoginErrorWindow m_loginError;
    /// Called when SCLauncher has created the objects that the server describes for the space, or has
    /// failed to.
    engine::AwaitableCallback<> m_onObjectsLoaded;
    /// Whether the user wants to try again after the server has refused a token.
    bool m_wantsToRetry = false;
    /// `m_login`: the way from the sign-in into the world, then the wait for the session's end. `m_loading`:
    /// the way into a space. `m_tables`: loads the configuration tables.
    engine::TaskHandle m_login, m_loading, m_tables;
    std::shared_ptr<LoadingScreen> m_screen;
};

}  // namespace Hotfix
