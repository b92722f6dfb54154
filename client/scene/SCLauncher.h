#pragma once

#include "client/core/CoreEvent.h"
#include "client/framework/Singleton.h"
#include "client/scene/ISCSceneManagerService.h"

/// Downloads the description of a space from the server, and creates the components that the description
/// lists. Every space's scene contains a launcher. Each time the user enters the space, the launcher cancels
/// its earlier requests and starts again.
class SCLauncher : public engine::Component {
public:
    // Topics of the messages that the launcher posts. The messages have no payload.

    /// Posted if the load has updated a component to a newer version: the description has changed, and should
    /// be saved again. Posted before `sceneLoadCompleteMessage`.
    std::string uploadSceneConfigMessage = "uploadSceneConfigMessage";
    std::string sceneLoadCompleteMessage = "sceneLoadCompleteMessage";
    /// Posted if the description can't be read or a component can't be loaded. If the description can't be
    /// fetched from the server, nothing is posted at all.
    std::string sceneLoadCompleteWithErrorMessage = "sceneLoadCompleteWithErrorMessage";

    void OnCreated() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(SCLauncher, (engine::Component),
                         (uploadSceneConfigMessage, sceneLoadCompleteMessage,
                          sceneLoadCompleteWithErrorMessage),
                         (), ())

private:
    using Service = Telvo::Zuzi::QEL::SCSceneLoader::Protocol::ISCSceneManagerService;

    void OnCoreEvent(const std::shared_ptr<Telvo::Zuzi::QEL::MetaCore::Message::CoreEvent>& event);
    engine::Task<> QuerySceneConfig();
    // The next two functions return false if QuerySceneConfig() should try again, otherwise true.
    engine::Task<bool> TryToLoad(std::string url);
    engine::Task<bool> HandleQuerySceneConfig(std::string reply);
    void Load(const std::string& config);

    void OnSceneLoadStart();
    void OnSceneLoadProgress(float progress);
    void OnSceneLoadComplete(int32_t errorCode, const std::string& errorMessage);

    std::shared_ptr<Service> scSceneManagerService;
    /// The last QuerySceneConfig(), which may have ended.
    engine::TaskHandle m_query;
};

/// Sends the HTTP requests of scenes to the back end, with the user's login.
class SCHttpProxy : public Telvo::VR::Singleton2<SCHttpProxy> {
public:
    static void Http(const std::string& url, const std::string& method, const std::string& param,
                     const Telvo::VR::Vask::SCHttpManager::OnComplete& onComplete);

    BOOST_DESCRIBE_CLASS(SCHttpProxy, (Telvo::VR::Singleton2<SCHttpProxy>), (), (), ())
};
