#pragma once

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::UI {
class CommonRemindWindow;
}

/// The menu in the scene "Windows", with a button for each kind of window. Windows open in front of it. In a
/// headset, no dimmed layer separates them from the menu, so the menu hides while a window is open.
class WindowPage : public engine::Component {
public:
    // Inactive templates. OpenSample() opens a copy of one of them.
    engine::Ref<engine::SceneObject> window, panel, floating;

    /// Opens a dialog: "wait", "tell", "ask", "choose", "time" or "long".
    void OpenDialog(const std::string& kind);
    /// Shows tips: "one", "three", "long" or "headset".
    void ShowTips(const std::string& kind);
    /// Opens a view: "window", "panel" or "floating".
    void OpenSample(const std::string& kind);
    /// Opens a window by its catalog key.
    void OpenPath(const std::string& key);

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(WindowPage, (engine::Component),
                         (window, panel, floating, OpenDialog, ShowTips, OpenSample, OpenPath), (), ())

private:
    void Fill(Telvo::Zuzi::QEL::UI::CommonRemindWindow& dialog, const std::string& kind);

    /// Number of views that OpenSample() has opened.
    int m_openedSamples = 0;
};
