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
    bind(OpenPermissionButton, &BeginnerGuideNollo::PermitAndRet2Guide);
    bind(AskForPermissionButton, &BeginnerGuideNollo::AskForPermission);
    bind(ConfirmButton, &BeginnerGuideNollo::simpleClose);
    bind(CancelAndCloseButton, &BeginnerGuideNollo::simpleClose);
    bind(PermitAndCloseButton, &BeginnerGuideNollo::permitClose);
}

void BeginnerGuideNollo::OnStarted() {
    Show(NolloParts, true);
    Show(AskPermissionParts, false);

    const bool hasPermission =
        DeviceInterface::Instance()->HasUserAuthorizedPermission(PermissionType::Microphone);
    showInnerWindowExclusive(hasPermission ? GuideTips : Permission);
    if (hasPermission) engine::MessageBus::Get().Post(GuideMessages::StartNolloVoiceCheck);
}

void BeginnerGuideNollo::Show(Part part, bool shown) { MetaCore::Utils::Get(part, this)->SetActive(shown); }

/// Shows one of the two parts GuideTips and Permission, and hides the other.
void BeginnerGuideNollo::showInnerWindowExclusive(Part part) {
    Show(GuideTips, part == GuideTips);
    Show(Permission, part == Permission);
}

/// Hides the guide, and shows the parts that ask for access to the microphone.
void BeginnerGuideNollo::AskForPermission() {
    Show(NolloParts, false);
    Show(AskPermissionParts, true);
}

/// Asks for access to the microphone if needed, starts the voice check, and shows the tips.
void BeginnerGuideNollo::PermitAndRet2Guide() {
    DeviceInterface& device = *DeviceInterface::Instance();
    if (!device.HasUserAuthorizedPermission(PermissionType::Microphone))
        device.RequestPemission({PermissionType::Microphone});
    // Don't wait for the user's answer to the permission request: the voice check reports a missing
    // microphone by itself.
    engine::MessageBus::Get().Post(GuideMessages::StartNolloVoiceCheck);

    Show(NolloParts, true);
    Show(AskPermissionParts, false);
    showInnerWindowExclusive(GuideTips);
}

/// Closes the page. Called for all buttons that close it, except PermitAndCloseButton.
void BeginnerGuideNollo::simpleClose() {
    // Downloaded modules read the user's progress in the guide there.
    if (const auto manager = GuideManager::Instance()) manager->currStep = 1;
    OnNotAgreeOpenSysPermissions.Raise();
}

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
