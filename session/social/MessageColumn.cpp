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
    // Find the lines that have rows already. If there are none, start at the newest line.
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

}  // namespace

void MessageColumn::Show(std::shared_ptr<Conversation> talk) {
    m_changes.End();
    m_talk = std::move(talk);
    for (const Row& row : m_rows) Release(row);
    m_rows.clear();
    empty->Owner().SetActive(false);
    m_hasLoaded = false;
    if (!m_talk) return;

    const auto onChanged = [this] {
        m_hasLoaded = true;
        m_throttle.RequestUpdate();
    };
    m_changes = m_talk->onChanged.Subscribe({this, onChanged});
    ScrollToEnd();
}

void MessageColumn::ScrollToEnd() {
    m_scrollsToEnd = true;
    m_mustUpdateRows = true;
    // Let LoadMore() request lines again if the view is near an end afterwards.
    m_nearTop = false;
    m_nearEnd = false;
}

void MessageColumn::SetPlayingLine(std::shared_ptr<ChatLine> line) {
    m_playingLine = std::move(line);
    m_mustUpdateRows = true;
}

void MessageColumn::OnFrame() {
    if (!m_talk) return;
    if (m_throttle.IsDue() || m_mustUpdateRows) Refresh();
    LoadMore();
}

// ---- Rows

float MessageColumn::RowBottom(const Row& row) {
    const RectangleTransform& rectangle = *RectangleTransform::Of(row->Owner());
    return rectangle.AnchoredPosition().y - rectangle.Pivot().y * rectangle.Size().y;
}

bool MessageColumn::IsAtEnd() const {
    constexpr float Tolerance = 40;
    const ScrollView& view = *GetComponent<ScrollView>();
    const float scrolled = view.Content()->AnchoredPosition().y;
    return scrolled >= view.Content()->Size().y - view.Viewport()->Size().y - Tolerance;
}

void MessageColumn::Refresh() {
    ScrollView& view = *GetComponent<ScrollView>();
    const bool followsEnd = (m_scrollsToEnd || IsAtEnd()) && m_talk->IsAtNewest();
    const std::vector<RowPosition> before = PositionsInAndBelowView();

    UpdateRows();
    engine::ui::Layout::RebuildNow(*view.Content());
    empty->Owner().SetActive(m_rows.empty() && m_hasLoaded);

    if (followsEnd) {
        view.SetVerticalPosition(0);
        // If UpdateRows() has left rows for the next frames, scroll to the end again after those.
        m_scrollsToEnd = m_mustUpdateRows;
    } else {
        KeepInPlace(before);
    }
}

std::vector<MessageColumn::RowPosition> MessageColumn::PositionsInAndBelowView() const {
    const float scrolled = GetComponent<ScrollView>()->Content()->AnchoredPosition().y;
    std::vector<RowPosition> positions;
    for (const Row& row : m_rows) {
        const bool isInOrBelowView = RowBottom(row) + scrolled < 0;
        if (isInOrBelowView) positions.push_back({row, row->ShownLine(), RowBottom(row)});
    }
    return positions;
}

void MessageColumn::KeepInPlace(const std::vector<RowPosition>& before) {
    for (const RowPosition& position : before) {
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
    const Conversation::Lines& lines = m_talk->GetLines();
    RowsByLine oldRows;
    for (const Row& row : m_rows) oldRows.emplace(row->ShownLine().get(), row);
    const auto [first, end] = ChooseLinesWithRows(lines, oldRows);
    m_mustUpdateRows = end - first < lines.size();

    // Keep the rows of these lines, and release the others, so that MakeRow() can use them again.
    m_rows.clear();
    std::vector<Row> rows;
    for (size_t i = first; i < end; ++i) {
        const auto oldRow = oldRows.find(lines[i].get());
        if (oldRow == oldRows.end()) {
            rows.emplace_back();
        } else {
            rows.push_back(oldRow->second);
            oldRows.erase(oldRow);
        }
    }
    for (const auto& [line, row] : oldRows) Release(row);

    // Make the missing rows, and bring all rows into the order of the lines.
    for (size_t i = 0; i < rows.size(); ++i) {
        const size_t lineIndex = first + i;
        const std::shared_ptr<ChatLine>& line = lines[lineIndex];
        const ChatLine* lineAbove = lineIndex > 0 ? lines[lineIndex - 1].get() : nullptr;
        if (!rows[i]) rows[i] = MakeRow(line->isOwn);
        if (rows[i]->Owner().SiblingIndex() != i) rows[i]->Owner().SetSiblingIndex(i);
        rows[i]->Show(line, lineAbove, m_talk->partner.IsChannel(), line == m_playingLine);
    }
    m_rows = std::move(rows);
}

/// Returns a visible row: a spare one if possible, else a new one.
MessageColumn::Row MessageColumn::MakeRow(bool isOwn) {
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
    const auto onClick = [this, row] { onTapped.Raise(row->ShownLine()); };
    row->bubble->onClick += {this, onClick};
    row->note->GetComponent<engine::ui::Button>()->onClick += {this, onClick};
    return row;
}

/// Hides a row and keeps it for MakeRow().
void MessageColumn::Release(const Row& row) {
    row->Owner().SetActive(false);
    m_spareRows[row->ShownLine()->isOwn].push_back(row);
}

// ---- Scrolling

void MessageColumn::LoadMore() {
    // Wait until all loaded lines have rows: before that, the ends of the content aren't those of the lines.
    if (m_mustUpdateRows) return;

    const ScrollView& view = *GetComponent<ScrollView>();
    const float viewHeight = view.Viewport()->Size().y;
    const float heightAbove = view.Content()->AnchoredPosition().y;
    const float heightBelow = view.Content()->Size().y - viewHeight - heightAbove;

    // Request more lines only once each time the view comes near an end, and not in every frame while it
    // stays there.
    const float nearDistance = viewHeight / 2;
    const bool wasNearTop = m_nearTop;
    m_nearTop = heightAbove < nearDistance;
    if (m_nearTop && !wasNearTop) m_talk->LoadOlder();

    const bool wasNearEnd = m_nearEnd;
    m_nearEnd = heightBelow < nearDistance;
    if (m_nearEnd && !wasNearEnd && !m_talk->IsAtNewest()) m_talk->LoadNewer();
}

}  // namespace Hotfix
