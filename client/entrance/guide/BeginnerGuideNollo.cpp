#include "client/entrance/guide/BeginnerGuideNollo.h"

#include "client/core/Utils.h"
#include "client/entrance/guide/GuideManager.h"
#include "client/entrance/guide/GuideMessages.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

using APPFramework::Native::DeviceInterface;
using APPFramework::Native::PermissionType;

void BeginnerGuideNollo::OnCreated() {
    const auto bind = [this](Part button, void (BeginnerGuideNollo::*action)()) {
        MetaCore::Utils::Get(button, this)->GetComponent<engine::ui::Button>()->onClick += {this, action};
    };
    bind(GrantPermissionButton, &BeginnerGuideNollo::PermitAndRet2Guide);
    bind(AskForPermissionButton, &BeginnerGuideNollo::AskForPermission);
    bind(ConfirmButton, &BeginnerGuideNollo::simpleClose);
    bind(CancelAndCloseButton, &BeginnerGuideNollo::simpleClose);
    bind(PermitAndCloseButton, &BeginnerGuideNollo::permitClose);
}

/// Shows the tips about the voice assistant. If the client may not use the microphone yet, shows a hint about
/// that instead.
void BeginnerGuideNollo::OnStarted() {
    Show(AssistantPanel, true);
    Show(PermissionPanel, false);

    const bool hasPermission =
        DeviceInterface::Instance()->HasUserAuthorizedPermission(PermissionType::Microphone);
    showInnerWindowExclusive(hasPermission ? GuideTips : PermissionHint);
    // Despite its name, this message only makes the session module show a tip about the assistant, Nollo.
    if (hasPermission) engine::MessageBus::Get().Post(GuideMessages::StartNolloVoiceCheck);
}

void BeginnerGuideNollo::Show(Part part, bool shown) { MetaCore::Utils::Get(part, this)->SetActive(shown); }

/// Shows one of the two parts GuideTips and PermissionHint, and hides the other.
void BeginnerGuideNollo::showInnerWindowExclusive(Part part) {
    Show(GuideTips, part == GuideTips);
    Show(PermissionHint, part == PermissionHint);
}

/// Hides the panel about the assistant, and shows the one that asks for access to the microphone.
void BeginnerGuideNollo::AskForPermission() {
    Show(AssistantPanel, false);
    Show(PermissionPanel, true);
}

/// Asks for access to the microphone if needed, and shows the tips about the assistant.
void BeginnerGuideNollo::PermitAndRet2Guide() {
    DeviceInterface& device = *DeviceInterface::Instance();
    if (!device.HasUserAuthorizedPermission(PermissionType::Microphone))
        device.RequestPemission({PermissionType::Microphone});
    // Despite its name, this message only makes the session module show a tip. That doesn't need the
    // microphone, so don't wait for the user's answer to the permission request.
    engine::MessageBus::Get().Post(GuideMessages::StartNolloVoiceCheck);

    Show(AssistantPanel, true);
    Show(PermissionPanel, false);
    showInnerWindowExclusive(GuideTips);
}

/// Closes the page. Called for all buttons that close it, except PermitAndCloseButton.
void BeginnerGuideNollo::simpleClose() {
    // Downloaded modules read the user's progress in the guide there.
    if (const auto manager = GuideManager::Instance()) manager->currStep = 1;
    OnNotAgreeOpenSysPermissions.Raise();
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
