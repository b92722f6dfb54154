#pragma once

#include <array>

#include "engine/ui/widgets/ScrollView.h"
#include "session/social/MessageLine.h"
#include "session/social/RowPage.h"

namespace Hotfix {

/// What was said, from top to bottom, on the scroll view that it stands on. Whoever reads at its end goes on
/// doing so; else what is in sight stays where it is, whatever comes above or below.
class MessageColumn : public engine::Component {
public:
    /// Each line is a copy of one.
    engine::Ref<MessageLine> mine, theirs;
    engine::Ref<engine::ui::Label> empty;

    engine::Event<const std::shared_ptr<Line>&> onTapped;

    /// From the end on. None forgets the last one.
    void Show(std::shared_ptr<Conversation> talk);
    void ShowEnd();
    /// The voice message that is heard; none when it's over.
    void SetHeard(std::shared_ptr<Line> line);
    const std::shared_ptr<Line>& Heard() const { return m_heard; }

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(MessageColumn, (engine::Component), (mine, theirs, empty), (), ())

private:
    using Row = engine::Ref<MessageLine>;

    void Fill();
    void ChooseRows();
    Row MakeRow(bool isOwn);
    void Release(const Row& row);
    void LoadMore();
    bool IsAtEnd() const;
    /// Its lower edge, counted from the column's top.
    static float EdgeOf(const Row& row);

    std::shared_ptr<Conversation> m_talk;
    engine::Subscription m_changes;
    std::vector<Row> m_rows;
    /// To be used again: others' and own.
    std::array<std::vector<Row>, 2> m_spare;
    /// An answer may come while one is sending.
    Pace m_pace{0.03};
    std::shared_ptr<Line> m_heard;
    bool m_toEnd = false;
    /// The world has told what was said, if anything was.
    bool m_isKnown = false;
    /// The next frame fills it, whatever the pace: rows are still to be made, or look different.
    bool m_stale = false;
    /// Near an end for which more was asked.
    bool m_nearTop = false, m_nearEnd = false;
};

}  // namespace Hotfix
