#pragma once

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::UI {
class CommonRemindWindow;
}

/// The menu of the scene "Windows": lies on the UI root's back, and opens each kind of window there is. Its
/// buttons say what. In a headset it makes room for windows, since no veil lies between.
class WindowPage : public engine::Component {
public:
    // A copy of each is opened.
    engine::Ref<engine::SceneObject> window, panel, floating;

    /// "wait", "tell", "ask", "choose", "time" or "long".
    void OpenDialog(const std::string& kind);
    /// "one", "three", "long" or "headset".
    void ShowTips(const std::string& kind);
    /// "window", "panel" or "floating".
    void OpenSample(const std::string& kind);
    /// A window by its catalog key.
    void OpenPath(const std::string& key);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(WindowPage, (engine::Component),
                         (window, panel, floating, OpenDialog, ShowTips, OpenSample, OpenPath), (), ())

private:
    void Fill(Telvo::Zuzi::QEL::UI::CommonRemindWindow& dialog, const std::string& kind);
    int m_samples = 0;
};
