#pragma once

#include "client/core/BaseXRBehaviour.h"
#include "engine/base/Event.h"

namespace Telvo::Zuzi::QEL::BeginnerGuide {

/// Introduces the voice assistant, which needs the microphone, and asks for it where it isn't granted yet.
class BeginnerGuideNollo : public MetaCore::BaseXRBehaviour {
public:
    /// How the user closes it: with the assistant, or without.
    engine::Event<> OnAgreeOpenSysPermissions, OnNotAgreeOpenSysPermissions;

    void OnCreated() override;
    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(BeginnerGuideNollo, (MetaCore::BaseXRBehaviour),
                         (OnAgreeOpenSysPermissions, OnNotAgreeOpenSysPermissions), (), ())

private:
    /// Places in ExtralDatas.
    enum Part {
        GuideTips,
        Permission,
        AskForPermissionButton,
        OpenPermissionButton,
        ConfirmButton,
        NolloParts,
        AskPermissionParts,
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
