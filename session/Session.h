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
    /// `failure`: the server's reason as JSON, or a text for the user; null if there is none.
    void OnLoginFailed(const std::string* failure);
    /// `reason`: why the connection has ended; null if that's unknown.
    void OnDisconnected(const std::string* reason);
    void OnSignedOut();
    /// Called while the user waits in the server's queue, each time that the server reports their place
    /// there.
    void OnQueued();
    /// Called when the server doesn't accept the account's invitation to the world. `reason` is a text for
    /// the user; null if there is none.
    void OnInvitationRefused(const std::string* reason);
    /// Called when the server has let the local player into a space.
    void OnLetIntoSpace();
    static void CompleteNpcRequest(const engine::Payload& request);

    /// Counts a login without a response. From the second one in a row on, tells the user about the delay.
    void CountTimeout();
    void ShowDelayToast();
    /// The next two functions start LogIn() as a new task: at once, or after the usual pause between two
    /// tries.
    void LogInNow();
    void LogInAfterPause();
    /// After `pause` seconds, signs the user in and logs in to the world server; tries again after errors.
    /// Then waits for the result of the login, which arrives as an event that ends this task. Tells the user
    /// if that takes long.
    engine::Task<> LogIn(double pause);
    /// Signs the user in if necessary, and then starts the login to the world server.
    engine::Task<> SignIn();
    /// Requests a token for the world server, unless there is one already. If the server refuses the request,
    /// returns its reason as JSON. Otherwise, returns an empty text, even if there was no response.
    engine::Task<std::string> FetchToken();
    /// Shows `refusal`, the server's reason for not sending a token. Then waits until the user wants to try
    /// again.
    engine::Task<> ShowRefusal(std::string refusal);
    /// Continues after the login: creates a role, the user's character, if there is none yet, and asks the
    /// server to let the player into a space. That's the space where the connection was lost, or else the
    /// first one in the server's list.
    engine::Task<> EnterWorld();
    /// Waits until the session with the world server ends, then logs in again.
    engine::Task<> AwaitSessionEnd();
    engine::Task<> ChooseRole();
    engine::Task<> CreateRole();
    engine::Task<std::string> ChooseName();
    engine::Task<> ChooseSpace();
    /// Sends a request and returns the text of the response. Throws if the server refuses the request or
    /// doesn't respond. `what` names the request in the error message.
    static engine::Task<std::string> SendRequest(std::string what,
                                                 std::function<void(NetworkManager::Answer)> request);

    // --- Arrival.cpp

    /// Called when the server has let the local player into a space. Loads the space and places the player
    /// there. If that fails, the user can try again or go back to the last space. If going back fails too,
    /// they can try again or quit.
    engine::Task<> EnterSpace();
    /// Cancels EnterSpace() at any point, so that the space doesn't appear later.
    void StopLoading();
    engine::Task<> LoadSpace();
    /// Downloads the space's package if necessary, and opens the space's scene.
    engine::Task<> OpenScene();
    /// Returns the id of the space that the user can go back to; 0 if there is none.
    uint64_t PreviousSpace() const;
    engine::Task<> EnterPreviousSpace();
    /// Loads and registers the templates for NPCs. Each space needs this again, because the registry is
    /// destroyed with the scene.
    engine::Task<> LoadNpcTemplates();
    engine::Task<> LoadTeleportTargets();
    engine::Task<> MakeOwnPlayer(engine::SceneObject& rig);
    /// Updates positions after a short loss of the connection: sends the local player's position, and ends
    /// jumps of other players.
    engine::Task<> SyncMoves();

    // --- ForwardedRequests.cpp
    void ForwardRequests();
    void OnMovePlayer(const std::shared_ptr<Message::MovePlayer>& move);
    void OnSyncPlayerPose(const std::shared_ptr<Message::SyncPlayerPose>& pose);
    void OnSyncObject(const std::shared_ptr<Message::SyncObject>& order);
    void OnDestroyObject(const std::shared_ptr<Message::DestroyObject>& order);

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
    /// Completed when SCLauncher has created the objects that the server describes for the space, or has
    /// failed to.
    engine::AwaitableCallback<> m_objectsLoaded;
    /// Whether the user wants to try again after the server has refused a token.
    bool m_wantsToRetry = false;
    /// `m_login`: the way from the sign-in into the world, then the wait for the session's end. `m_loading`:
    /// the way into a space. `m_tables`: loads the configuration tables.
    engine::TaskHandle m_login, m_loading, m_tables;
    std::shared_ptr<LoadingScreen> m_screen;
};

}  // namespace Hotfix
