#pragma once

#include "client/backend/Deployment.h"
#include "client/core/IMetaLogic.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Implements IMetaLogic for this application: returns the application's ids and keys, and handles the
/// callbacks for the start, the sign-in, the player and the shutdown. In the boot scene, this component is on
/// the same object as MetaEntrance.
class MetaLogic : public MetaCore::IMetaLogic {
public:
    /// The instance that was created last.
    static inline engine::Ref<MetaLogic> Instance;

    std::string AppId() const override { return m_deployment.accessKey; }
    std::string AppSecretId() const override { return m_deployment.secretKey; }
    std::string AppTenantId() const override { return "ostrel"; }
    std::string InternalResDir() const override { return "telvo"; }
    std::string ClientKey() const override { return "bigworld"; }
    std::string VoiceAppId() const override { return m_deployment.voiceAppId; }
    std::string UnitServiceId() const override { return m_deployment.unitServiceId; }
    std::string SmartChatSkillID() const override { return m_deployment.smartChatSkillId; }

    // The next functions return addresses of web pages for the system's browser. The user can open the first
    // two pages before accepting the terms.
    static const std::string& USERAGREEMENT() { return PageAddress("/xr/#/ostrel/s/agreement"); }
    static const std::string& PRIVACYGREEMENT() { return PageAddress("/xr/#/ostrel/s/privacy"); }
    static const std::string& SDKDESCRIPTION() { return PageAddress("/ostrel/policies/sdkdescription.html"); }
    static const std::string& FEEDBACK() { return PageAddress("/feedback"); }
    // The space character at the end is part of the address.
    static const std::string& HOUSEKEEPERAGREEMENT_TEXT() { return PageAddress("/xr/#/ostrel/ai/rule "); }
    static const std::string& HOUSEKEEPERPRIVACYAGREEMENT_TEXT() {
        return PageAddress("/xr/#/ostrel/ai/privacy");
    }

    /// Whether the current scene of the start has done its work. The scene's component, Welcome or
    /// MainProcess, sets this to true, and OnInitClient() waits for it.
    bool StepFinished = false;
    engine::Task<> WaitStepFinished();

    engine::Task<> OnComponentsInit(std::function<void()> startClient) override;
    void OnInitQELBase(QELBase::Plugin::MainEntry& core) override;
    engine::Task<> OnInitQELBaseError() override;
    engine::Task<> OnInitClient() override;
    engine::Task<> OnSDKInit() override;
    void OnComponentsUnInit() override;
    void OnAddListener() override;
    void OnRemoveListener() override;

    void OnCreatePlayer() override;
    void OnRefreshPlayer() override;
    void OnLoginStatusChanged() override;
    /// Sends the user's id to the host application.
    static void PostFlutterUserID(uint64_t userId);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(MetaLogic, (MetaCore::IMetaLogic), (), (), ())

private:
    static const std::string& PageAddress(std::string_view path);

    Deployment m_deployment;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
