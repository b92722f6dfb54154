#pragma once

#include <string>

#include "engine/base/Asset.h"
#include "engine/render/animation/Animator.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Label.h"

namespace Telvo::Zuzi::QEL::UI {

/// A toast: a short text that comes, stays a moment and goes by itself. Several stand one above the other.
///
///     Tips::ShowTips("已复制");
class Tips : public engine::Component {
public:
    static void ShowTips(const std::string& content);
    /// The one text right after the other; the icon isn't shown.
    static void ShowPropTips(const std::string& left, const std::string& icon, const std::string& right);
    /// All that are up, and those that wait for their turn.
    static void DropAll();

    void SetText(const std::string& content);
    void Show();
    /// Its animation ends with this call.
    void SendAnimationMessage(const std::string& message);

    BOOST_DESCRIBE_CLASS(Tips, (engine::Component), (SendAnimationMessage), (), (_content, _ain, widest))

private:
    static void Create(const engine::Template& toast, const std::string& content);
    /// Above those that are up.
    void FindPlace();

    engine::Ref<engine::ui::Label> _content;
    engine::Ref<engine::Animator> _ain;
    /// A longer text goes on in another line.
    float widest = 1100;
};

}  // namespace Telvo::Zuzi::QEL::UI
