#include "session/social/MessageColumn.h"

#include <unordered_map>

namespace Hotfix {

using engine::RectangleTransform;
using engine::ui::ScrollView;

namespace {

using RowsByLine = std::unordered_map<const ChatLine*, engine::Ref<MessageLine>>;

/// A part of a conversation's lines: from the index `first` up to, but not including, `end`.
struct LineRange {
    size_t first, end;
};

/// Returns which of the `lines` have rows after the current update: those that have one of the `rows`
/// already, and at most 12 more next to them. Creating all rows in one frame would cause a noticeable delay.
LineRange ChooseLinesWithRows(const Conversation::Lines& lines, const RowsByLine& rows) {
    // Find the range of the lines that have rows already. If there are none, begin with an empty range behind
    // the newest line.
    size_t first = lines.size(), end = 0;
    for (size_t i = 0; i < lines.size(); ++i) {
        if (!rows.contains(lines[i].get())) continue;
        first = std::min(first, i);
        end = i + 1;
    }
    if (end == 0) end = lines.size();

    // Extend this range to the newest line, then towards the oldest one.
    constexpr int MaxNewRows = 12;
    for (int added = 0; added < MaxNewRows && end - first < lines.size(); ++added) {
        if (end < lines.size())
            ++end;
        else
            --first;
    }
    return {first, end};
}

/// Returns the rows that already show the lines in `range`, and null for each line without a row. Removes
/// these rows from `rows`: those that stay there are no longer needed.
std::vector<engine::Ref<MessageLine>> TakeRows(const Conversation::Lines& lines, LineRange range,
                                               RowsByLine& rows) {
    std::vector<engine::Ref<MessageLine>> taken;
    for (size_t i = range.first; i < range.end; ++i) {
        const auto row = rows.find(lines[i].get());
        if (row == rows.end()) {
            taken.emplace_back(nullptr);
        } else {
            taken.push_back(row->second);
            rows.erase(row);
        }
    }
    return taken;
}

}  // namespace

void MessageColumn::Show(std::shared_ptr<Conversation> conversation) {
    m_conversationSubscription.End();
    m_conversation = std::move(conversation);
    for (const Row& row : m_rows) ReleaseRow(row);
    m_rows.clear();
    // Hide the hint for an empty chat until the first page of lines has arrived.
    empty->Owner().SetActive(false);
    m_hasFirstPage = false;
    if (!m_conversation) return;

    // The conversation also raises onChanged when its first page has arrived, even if that page is empty.
    const auto onChanged = [this] {
        m_hasFirstPage = true;
        m_throttle.RequestUpdate();
    };
    m_conversationSubscription = m_conversation->onChanged.Subscribe({this, onChanged});
    ScrollToEnd();
}

void MessageColumn::ScrollToEnd() {
    m_mustScrollToEnd = true;
    // Refresh() scrolls after it has updated the rows.
    m_mustUpdateRows = true;
    // LoadMore() requests lines when the view comes near an end. After this jump, the view counts as coming
    // from elsewhere, even if it was near an end before.
    m_isNearTop = false;
    m_isNearEnd = false;
}

void MessageColumn::SetPlayingLine(std::shared_ptr<ChatLine> line) {
    m_playingLine = std::move(line);
    m_mustUpdateRows = true;
}

void MessageColumn::OnFrame() {
    if (!m_conversation) return;
    if (m_throttle.IsDue() || m_mustUpdateRows) Refresh();
    LoadMore();
}

// ---- Rows

/// Returns the y coordinate of the row's lower edge, relative to the top of the column.
float MessageColumn::RowBottom(const Row& row) {
    const RectangleTransform& rectangle = *RectangleTransform::Of(row->Owner());
    return rectangle.AnchoredPosition().y - rectangle.Pivot().y * rectangle.Size().y;
}

/// Returns whether the user has scrolled to the end, or almost. All lengths are in canvas units.
bool MessageColumn::IsAtEnd() const {
    constexpr float Tolerance = 40;
    const ScrollView& view = *GetComponent<ScrollView>();
    const float heightAbove = view.Content()->AnchoredPosition().y;
    return heightAbove >= view.Content()->Size().y - view.Viewport()->Size().y - Tolerance;
}

/// Updates the rows, and keeps the visible lines in place or follows the end.
void MessageColumn::Refresh() {
    ScrollView& view = *GetComponent<ScrollView>();
    const bool followsEnd = (m_mustScrollToEnd || IsAtEnd()) && m_conversation->IsAtNewest();
    const std::vector<RowPosition> oldPositions = PositionsInAndBelowView();

    UpdateRows();
    engine::ui::Layout::RebuildNow(*view.Content());
    empty->Owner().SetActive(m_rows.empty() && m_hasFirstPage);

    if (followsEnd) {
        constexpr float LowerEnd = 0;
        view.SetVerticalPosition(LowerEnd);
        // UpdateRows() may have added only some of the rows, and adds the others in the next frames. Then
        // scroll to the end again.
        m_mustScrollToEnd = m_mustUpdateRows;
    } else {
        KeepInPlace(oldPositions);
    }
}

/// Returns the positions of the rows that are visible or below the visible ones.
std::vector<MessageColumn::RowPosition> MessageColumn::PositionsInAndBelowView() const {
    const float heightAbove = GetComponent<ScrollView>()->Content()->AnchoredPosition().y;
    std::vector<RowPosition> positions;
    for (const Row& row : m_rows) {
        // The y axis points up. So a row whose lower edge is above the view's upper edge has a positive
        // value.
        const float bottomInView = RowBottom(row) + heightAbove;
        const bool isInOrBelowView = bottomInView < 0;
        if (isInOrBelowView) positions.push_back({row, row->ShownLine(), RowBottom(row)});
    }
    return positions;
}

/// Scrolls so that the first row in `oldPositions` that still shows its line is where it was.
void MessageColumn::KeepInPlace(const std::vector<RowPosition>& oldPositions) {
    for (const RowPosition& position : oldPositions) {
        // The row may have been reused for another line.
        if (position.row->ShownLine() != position.line) continue;
        // Scroll by the distance that this row has moved, so that it's back where it was.
        GetComponent<ScrollView>()->ShiftContent({0, position.bottom - RowBottom(position.row)});
        return;
    }
}

/// Updates the rows to match the conversation's lines. If many rows are missing, adds only some of them, and
/// leaves the others for the next frames.
void MessageColumn::UpdateRows() {
    const Conversation::Lines& lines = m_conversation->GetLines();
    RowsByLine oldRows;
    for (const Row& row : m_rows) oldRows.emplace(row->ShownLine().get(), row);
    const LineRange range = ChooseLinesWithRows(lines, oldRows);
    // If some lines get no row yet, go on in the next frame.
    m_mustUpdateRows = range.end - range.first < lines.size();

    // Keep the rows of the lines in `range`, and release the others, so that MakeRow() can use them again.
    m_rows.clear();
    std::vector<Row> rows = TakeRows(lines, range, oldRows);
    for (const auto& [line, row] : oldRows) ReleaseRow(row);

    // Make the missing rows, and bring all rows into the order of the lines.
    for (size_t i = 0; i < rows.size(); ++i) {
        const size_t lineIndex = range.first + i;
        const std::shared_ptr<ChatLine>& line = lines[lineIndex];
        const ChatLine* lineAbove = lineIndex > 0 ? lines[lineIndex - 1].get() : nullptr;
        if (!rows[i]) rows[i] = MakeRow(line->isOwn);
        if (rows[i]->Owner().SiblingIndex() != i) rows[i]->Owner().SetSiblingIndex(i);
        rows[i]->Show(line, lineAbove, m_conversation->partner.IsChannel(), line == m_playingLine);
    }
    m_rows = std::move(rows);
}

/// Returns a visible row: a spare one if possible, else a new one. `isOwn`: whether the row is for a line by
/// the user.
MessageColumn::Row MessageColumn::MakeRow(bool isOwn) {
    // There's one list of spare rows for each value of `isOwn`.
    std::vector<Row>& spareRows = m_spareRows[isOwn];
    if (!spareRows.empty()) {
        const Row row = spareRows.back();
        spareRows.pop_back();
        row->Owner().SetActive(true);
        return row;
    }

    const engine::Ref<MessageLine>& original = isOwn ? mine : theirs;
    engine::SceneObject* object =
        engine::Instantiate(original->Owner(), &GetComponent<ScrollView>()->Content()->Owner());
    object->SetActive(true);
    const Row row = object->GetComponent<MessageLine>();
    // The text and the note below it react alike.
    const auto onClick = [this, row] { onTapped.Raise(row->ShownLine()); };
    row->bubble->onClick += {this, onClick};
    row->note->GetComponent<engine::ui::Button>()->onClick += {this, onClick};
    return row;
}

/// Hides a row and keeps it for MakeRow().
void MessageColumn::ReleaseRow(const Row& row) {
    row->Owner().SetActive(false);
    m_spareRows[row->ShownLine()->isOwn].push_back(row);
}

// ---- Scrolling

/// Requests more lines when the user has scrolled near one end of the loaded ones.
void MessageColumn::LoadMore() {
    // Wait until all loaded lines have rows. Before that, the user may be near the end of the rows, but not
    // of the lines.
    if (m_mustUpdateRows) return;

    const ScrollView& view = *GetComponent<ScrollView>();
    const float viewHeight = view.Viewport()->Size().y;
    const float heightAbove = view.Content()->AnchoredPosition().y;
    const float heightBelow = view.Content()->Size().y - viewHeight - heightAbove;

    // Request more lines only once each time the view comes near an end, and not in every frame while it
    // stays there.
    const float nearDistance = viewHeight / 2;
    const bool wasNearTop = m_isNearTop;
    m_isNearTop = heightAbove < nearDistance;
    if (m_isNearTop && !wasNearTop) m_conversation->LoadOlder();

    const bool wasNearEnd = m_isNearEnd;
    m_isNearEnd = heightBelow < nearDistance;
    if (m_isNearEnd && !wasNearEnd && !m_conversation->IsAtNewest()) m_conversation->LoadNewer();
}

}  // namespace Hotfix
