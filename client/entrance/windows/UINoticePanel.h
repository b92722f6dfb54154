#pragma once

#include <string>

#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Vask::Internal::UI {

/// Tells the user why the client can't continue. The button quits the client.
class UINoticePanel : public engine::Component {
public:
    engine::Ref<engine::ui::TextGraphic> title, content;
    engine::Ref<engine::ui::Button> closeBtn;

    void Init(const std::string& headline, const std::string& text);

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(UINoticePanel, (engine::Component), (title, content, closeBtn), (), ())
};

}  // namespace Telvo::Vask::Internal::UI
