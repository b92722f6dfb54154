#pragma once

#include "client/backend/Deployment.h"
#include "client/core/IMetaLogic.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// This application's part in the start and in the session. Stands beside MetaEntrance on the boot object.
class MetaLogic : public MetaCore::IMetaLogic {
public:
    /// The one made last.
    static inline engine::Ref<MetaLogic> Instance;

    std::string AppId() const override { return m_deployment.accessKey; }
    std::string AppSecretId() const override { return m_deployment.secretKey; }
    std::string AppTenantId() const override { return "ostrel"; }
    std::string InternalResDir() const override { return "telvo"; }
    std::string ClientKey() const override { return "bigworld"; }
    std::string VoiceAppId() const override { return m_deployment.voiceAppId; }
    std::string UnitServiceId() const override { return m_deployment.unitServiceId; }
    std::string SmartChatSkillID() const override { return m_deployment.smartChatSkillId; }

    // Pages for the system's browser. The first two may be read before agreeing to anything.
    static const std::string& USERAGREEMENT() { return Page("/xr/#/ostrel/s/agreement"); }
    static const std::string& PRIVACYGREEMENT() { return Page("/xr/#/ostrel/s/privacy"); }
    static const std::string& SDKDESCRIPTION() { return Page("/ostrel/policies/sdkdescription.html"); }
    static const std::string& FEEDBACK() { return Page("/feedback"); }
    // The blank at its end is part of the address.
    static const std::string& HOUSEKEEPERAGREEMENT_TEXT() { return Page("/xr/#/ostrel/ai/rule "); }
    static const std::string& HOUSEKEEPERPRIVACYAGREEMENT_TEXT() { return Page("/xr/#/ostrel/ai/privacy"); }

    /// Set by whoever finishes a step of the start that the client stage waits for.
    bool StepFinished = false;
    engine::Task<> WaitStepFinished();

    engine::Task<> OnComponentsInit(std::function<void()> InitClient) override;
    void OnInitQELBase(QELBase::Plugin::MainEntry& _qelb) override;
    engine::Task<> OnInitQELBaseError() override;
    engine::Task<> OnInitClient() override;
    engine::Task<> OnSDKInit() override;
    void OnComponentsUnInit() override;
    void OnAddListener() override;
    void OnRemoveListener() override;

    void OnCreatePlayer() override;
    void OnRefreshPlayer() override;
    void OnLoginStatusChanged() override;
    /// To the application around this one.
    static void PostFlutterUserID(uint64_t userId);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(MetaLogic, (MetaCore::IMetaLogic), (), (), ())

private:
    static const std::string& Page(std::string_view path);

    Deployment m_deployment;
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
