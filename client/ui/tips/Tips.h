#pragma once

#include <string>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::UI {

/// A toast: a short text that appears for a moment and disappears by itself. Several toasts are shown one
/// above the other.
///
///     Tips::ShowTips("已复制");
class Tips : public engine::Component {
public:
    static void ShowTips(const std::string& content);
    /// Shows a toast with the text `left`, followed by `right`. `icon` has no effect.
    static void ShowPropTips(const std::string& left, const std::string& icon, const std::string& right);
    /// Removes all visible toasts and those that wait in the queue.
    static void DropAll();

    void SetText(const std::string& content);
    void Show();
    /// Called by the toast's animation when it ends. Destroys the toast.
    void SendAnimationMessage(const std::string& message);

    BOOST_DESCRIBE_CLASS(Tips, (engine::Component), (SendAnimationMessage), (), (_content, _ain, widest))

private:
    static void Create(const engine::Template& toast, const std::string& content);
    void MoveAboveOthers();
    /// The part of the layer's height that a toast covers, in canvas units.
    struct Span {
        float bottom, top;
    };
    std::vector<Span> FindOccupiedSpans(const engine::SceneObject& layer) const;

    engine::Ref<engine::ui::Label> _content;
    engine::Ref<engine::Animator> _ain;
    /// Maximum width of the text in canvas units. Longer texts get several lines.
    float widest = 1100;
};

}  // namespace Telvo::Zuzi::QEL::UI
