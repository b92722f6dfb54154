#pragma once

#include <array>

#include "engine/ui/widgets/ScrollView.h"
#include "session/social/MessageLine.h"
#include "session/social/RowPage.h"

namespace Hotfix {

/// The lines of a conversation from top to bottom, in the ScrollView on the same object. When scrolled to the
/// end, the view follows new lines. Elsewhere, the visible lines stay in place while others are added above
/// or below them.
class MessageColumn : public engine::Component {
public:
    /// The objects that are copied to make the rows: `mine` for the user's own lines, `theirs` for lines of
    /// other players.
    engine::Ref<MessageLine> mine, theirs;
    engine::Ref<engine::ui::Label> empty;

    engine::Event<const std::shared_ptr<ChatLine>&> onTapped;

    /// Shows `conversation`, scrolled to its end. Null clears the column.
    void Show(std::shared_ptr<Conversation> conversation);
    void ScrollToEnd();
    /// Sets which voice message is playing; null when playback has ended.
    void SetPlayingLine(std::shared_ptr<ChatLine> line);
    const std::shared_ptr<ChatLine>& PlayingLine() const { return m_playingLine; }

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(MessageColumn, (engine::Component), (mine, theirs, empty), (), ())

private:
    using Row = engine::Ref<MessageLine>;
    /// Where a row was before an update, and which line it showed. `bottom`: see RowBottom().
    struct RowPosition {
        Row row;
        std::shared_ptr<ChatLine> line;
        float bottom;
    };

    void Refresh();
    std::vector<RowPosition> PositionsInAndBelowView() const;
    void KeepInPlace(const std::vector<RowPosition>& oldPositions);
    void UpdateRows();
    Row MakeRow(bool isOwn);
    void ReleaseRow(const Row& row);
    void LoadMore();
    bool IsAtEnd() const;
    static float RowBottom(const Row& row);

    std::shared_ptr<Conversation> m_conversation;
    engine::Subscription m_conversationSubscription;
    std::vector<Row> m_rows;
    /// Hidden rows that can be used again: [0] for lines of other players, [1] for the user's own lines.
    std::array<std::vector<Row>, 2> m_spareRows;
    /// Limits how often the rows are updated. The interval is so short that a reply appears at once, even if
    /// the user has just sent something.
    Throttle m_throttle{0.03};
    std::shared_ptr<ChatLine> m_playingLine;
    /// Whether to scroll to the end with the next update of the rows.
    bool m_mustScrollToEnd = false;
    /// Whether the conversation's first page has arrived. Until then, the `empty` label stays hidden.
    bool m_hasFirstPage = false;
    /// Whether the next frame updates the rows regardless of m_throttle, because some are missing or have to
    /// look different.
    bool m_mustUpdateRows = false;
    /// Whether the view was near the top, or near the end, in the last frame. More lines are requested only
    /// when one of these becomes true.
    bool m_isNearTop = false, m_isNearEnd = false;
};

}  // namespace Hotfix
