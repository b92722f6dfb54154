#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// A page that introduces the voice assistant. The assistant needs the microphone, so the page also asks for
/// that permission, unless the user has already granted it.
class BeginnerGuideNollo : public MetaCore::BaseXRBehaviour {
public:
    /// Raised when the user closes the page: OnAgreeOpenSysPermissions with PermitAndCloseButton, the other
    /// event with any other button.
    engine::Event<> OnAgreeOpenSysPermissions, OnNotAgreeOpenSysPermissions;

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(BeginnerGuideNollo, (MetaCore::BaseXRBehaviour),
                         (OnAgreeOpenSysPermissions, OnNotAgreeOpenSysPermissions), (), ())

private:
    /// Indices of the page's parts in ExtralDatas, a list of objects from the page's template file.
    enum Part {
        GuideTips,
        PermissionHint,
        AskForPermissionButton,
        GrantPermissionButton,
        ConfirmButton,
        AssistantPanel,
        PermissionPanel,
        PermitAndCloseButton,
        CancelAndCloseButton
    };

    void Show(Part part, bool shown);
    void showInnerWindowExclusive(Part part);
    void AskForPermission();
    void PermitAndRet2Guide();
    void permitClose() { OnAgreeOpenSysPermissions.Raise(); }
    void simpleClose();
};

}  // namespace Telvo::Zuzi::QEL::BeginnerGuide
