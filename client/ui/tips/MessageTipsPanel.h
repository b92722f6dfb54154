#pragma once

#include <string>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::UI {

/// A message in a headset, with a button that takes it away. The first child has the label, the second is the
/// button.
class MessageTipsPanel : public engine::Component {
public:
    void ShowMsg(const std::string& msg);

    void OnStarted() override { Wire(); }

    BOOST_DESCRIBE_CLASS(MessageTipsPanel, (engine::Component), (message), (), ())

private:
    void Wire();

    std::string message;
    bool _initialized = false;
};

}  // namespace Telvo::Zuzi::QEL::UI
