#pragma once

#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"
#include "session/social/Conversation.h"

namespace Hotfix {

/// Something that was said, with all that belongs to it: when, by whom, and what became of it.
class MessageLine : public engine::Component {
public:
    engine::Ref<engine::ui::Label> time, name, text, note;
    engine::Ref<engine::ui::Button> bubble;
    /// Of voice messages.
    engine::Ref<engine::ui::Image> icon;

    /// `before` is the line above; none for the first one. `plays` only concerns voice messages.
    void Show(const std::shared_ptr<Line>& line, const Line* before, bool isChannel, bool plays);
    const std::shared_ptr<Line>& Shown() const { return m_line; }

    BOOST_DESCRIBE_CLASS(MessageLine, (engine::Component), (time, name, text, note, bubble, icon), (), ())

private:
    void ShowText(bool plays);
    void ShowState();
    engine::Task<> TellSlowness();

    std::shared_ptr<Line> m_line;
    std::optional<Line::State> m_state;
    engine::TaskHandle m_waiting;
};

}  // namespace Hotfix
