#pragma once

#include <string>

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::UI {

/// A message for headsets, with a button that closes it. The label has to be in the first child object, the
/// button in the second.
class MessageTipsPanel : public engine::Component {
public:
    void ShowMsg(const std::string& msg);

    void OnStarted() override { SetUp(); }

    BOOST_DESCRIBE_CLASS(MessageTipsPanel, (engine::Component), (message), (), ())

private:
    void SetUp();
    void UpdateLabel();

    std::string message;
    bool _initialized = false;
};

}  // namespace Telvo::Zuzi::QEL::UI
