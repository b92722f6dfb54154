#pragma once

#include "engine/ui/layout/Layout.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"
#include "session/social/Conversation.h"

namespace Hotfix {

/// The view of one line in a conversation, with its time, its author and whether it was sent.
class MessageLine : public engine::Component {
public:
    /// `note` says below the text whether the line was sent.
    engine::Ref<engine::ui::Label> time, name, text, note;
    engine::Ref<engine::ui::Button> bubble;
    /// The play or stop icon of a voice message.
    engine::Ref<engine::ui::Image> icon;

    /// Shows `line`. `lineAbove` is null for the first line. `isPlaying` tells whether the line's voice
    /// message is playing.
    void Show(const std::shared_ptr<ChatLine>& line, const ChatLine* lineAbove, bool isChannel,
              bool isPlaying);
    const std::shared_ptr<ChatLine>& ShownLine() const { return m_line; }

    BOOST_DESCRIBE_CLASS(MessageLine, (engine::Component), (time, name, text, note, bubble, icon), (), ())

private:
    void ShowText(bool isPlaying);
    void ShowState();
    engine::Task<> ShowSending();

    std::shared_ptr<ChatLine> m_line;
    /// The state that `note` shows; std::nullopt until it shows the one of `m_line`.
    std::optional<ChatLine::State> m_shownState;
    engine::TaskHandle m_sendingTask;
};

}  // namespace Hotfix
