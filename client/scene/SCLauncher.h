#pragma once

#include "client/core/CoreEvent.h"
#include "client/framework/Singleton.h"
#include "client/scene/ISCSceneManagerService.h"

/// Lies in each space's scene, and builds what the server says stands there: once when the user enters, and
/// anew at every further entry. What an earlier entry asked for counts no more.
class SCLauncher : public engine::Component {
public:
    // The topics that it posts, without payload.

    /// A component was brought up to date: the description is worth saving. Comes before the next one.
    std::string uploadSceneConfigMessage = "uploadSceneConfigMessage";
    std::string sceneLoadCompleteMessage = "sceneLoadCompleteMessage";
    /// Something is missing. Nothing at all is posted while the server can't be reached.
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
    // False when another try may do.
    engine::Task<bool> TryToLoad(std::string url);
    engine::Task<bool> HandleQuerySceneConfig(std::string reply);
    void Load(const std::string& config);

    void OnSceneLoadStart();
    void OnSceneLoadProgress(float progress);
    void OnSceneLoadComplete(int32_t errorCode, const std::string& errorMessage);

    std::shared_ptr<Service> scSceneManagerService;
    engine::TaskHandle m_entry;
};

/// Sends what scenes ask of the back end, with the user's login.
class SCHttpProxy : public Telvo::VR::Singleton2<SCHttpProxy> {
public:
    static void Http(const std::string& url, const std::string& method, const std::string& param,
                     const Telvo::VR::Vask::SCHttpManager::OnComplete& onComplete);

    BOOST_DESCRIBE_CLASS(SCHttpProxy, (Telvo::VR::Singleton2<SCHttpProxy>), (), (), ())
};
