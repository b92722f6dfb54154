#pragma once

#include "client/config/application/VersionData.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Vask::Internal::UI {

BOOST_DEFINE_ENUM_CLASS(UpdateModel, Mandatory, NoneMandatory)

/// Offers an update of the application. If the update is mandatory, the cancel button quits the client.
class VersionWindow : public engine::Component {
public:
    engine::Ref<engine::ui::TextGraphic> title, versionTitle;
    engine::Ref<engine::ui::Button> cancleBtn, updataBtn, closeBtn;
    bool isConstraint = false;
    UpdateModel model = UpdateModel::Mandatory;
    engine::Event<> onConfirmClick, onCancelClick;

    void InitWindow(const Zuzi::QEL::Config::Define::VersionData& vd);
    void UpdateButtonClick();
    void CancelButtonClick();

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(VersionWindow, (engine::Component),
                         (title, versionTitle, cancleBtn, updataBtn, closeBtn, isConstraint, model), (), ())
};

}  // namespace Telvo::Vask::Internal::UI
