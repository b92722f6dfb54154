#include "session/social/MessageColumn.h"

#include <unordered_map>

namespace Hotfix {

using engine::RectangleTransform;
using engine::ui::ScrollView;

void MessageColumn::Show(std::shared_ptr<Conversation> talk) {
    m_changes.End();
    m_talk = std::move(talk);
    for (const Row& row : m_rows) Release(row);
    m_rows.clear();
    empty->Owner().SetActive(false);
    m_isKnown = false;
    if (!m_talk) return;
    m_changes = m_talk->onChanged.Subscribe({this, [this] {
                                                 m_isKnown = true;
                                                 m_throttle.RequestUpdate();
                                             }});
    ScrollToEnd();
}

void MessageColumn::ScrollToEnd() {
    m_toEnd = m_stale = true;
    m_nearTop = m_nearEnd = false;
}

void MessageColumn::SetPlayingLine(std::shared_ptr<ChatLine> line) {
    m_playing = std::move(line);
    m_stale = true;
}

void MessageColumn::OnFrame() {
    if (!m_talk) return;
    if (m_throttle.IsDue() || m_stale) Refresh();
    LoadMore();
}

// ---- Rows

float MessageColumn::RowBottom(const Row& row) {
    const RectangleTransform& place = *RectangleTransform::Of(row->Owner());
    return place.AnchoredPosition().y - place.Pivot().y * place.Size().y;
}

bool MessageColumn::IsAtEnd() const {
    constexpr float Near = 40;
    const ScrollView& view = *GetComponent<ScrollView>();
    return view.Content()->AnchoredPosition().y >=
           view.Content()->Size().y - view.Viewport()->Size().y - Near;
}

void MessageColumn::Refresh() {
    ScrollView& view = *GetComponent<ScrollView>();
    RectangleTransform& content = *view.Content();
    const bool toEnd = (m_toEnd || IsAtEnd()) && m_talk->IsAtNewest();
    struct Place {
        Row row;
        std::shared_ptr<ChatLine> line;
        float edge;
    };
    std::vector<Place> seen;
    for (const Row& row : m_rows)
        if (RowBottom(row) + content.AnchoredPosition().y < 0)
            seen.push_back({row, row->ShownLine(), RowBottom(row)});

    UpdateRows();
    engine::ui::Layout::RebuildNow(content);
    empty->Owner().SetActive(m_rows.empty() && m_isKnown);

    if (toEnd) {
        view.SetVerticalPosition(0);
        m_toEnd = m_stale;
        return;
    }
    for (const Place& place : seen) {
        if (place.row->ShownLine() != place.line) continue;
        return view.ShiftContent({0, place.edge - RowBottom(place.row)});
    }
}

/// Updates the rows to match the conversation's lines. Adds at most 12 rows at a time, next to the existing
/// ones, because creating all rows in one frame would cause a noticeable delay.
void MessageColumn::UpdateRows() {
    const Conversation::Lines& lines = m_talk->GetLines();
    std::unordered_map<const ChatLine*, Row> known;
    for (const Row& row : m_rows) known.emplace(row->ShownLine().get(), row);
    size_t first = lines.size(), last = 0;
    for (size_t i = 0; i < lines.size(); ++i) {
        if (!known.contains(lines[i].get())) continue;
        first = std::min(first, i);
        last = i + 1;
    }
    if (last == 0) last = lines.size();
    for (int more = 12; more > 0 && last - first < lines.size(); --more)
        last < lines.size() ? ++last : --first;
    m_stale = last - first < lines.size();

    m_rows.clear();
    std::vector<Row> rows;
    for (size_t i = first; i < last; ++i) {
        const auto found = known.find(lines[i].get());
        rows.push_back(found == known.end() ? Row() : found->second);
        if (found != known.end()) known.erase(found);
    }
    for (const auto& [line, row] : known) Release(row);
    for (size_t i = 0; i < rows.size(); ++i) {
        const std::shared_ptr<ChatLine>& line = lines[first + i];
        if (!rows[i]) rows[i] = MakeRow(line->isOwn);
        if (rows[i]->Owner().SiblingIndex() != i) rows[i]->Owner().SetSiblingIndex(i);
        rows[i]->Show(line, first + i > 0 ? lines[first + i - 1].get() : nullptr, m_talk->partner.IsChannel(),
                      line == m_playing);
    }
    m_rows = std::move(rows);
}

MessageColumn::Row MessageColumn::MakeRow(bool isOwn) {
    std::vector<Row>& spare = m_spare[isOwn];
    if (!spare.empty()) {
        const Row row = spare.back();
        spare.pop_back();
        row->Owner().SetActive(true);
        return row;
    }
    engine::SceneObject* object = engine::Instantiate((isOwn ? mine : theirs)->Owner(),
                                                      &GetComponent<ScrollView>()->Content()->Owner());
    object->SetActive(true);
    const Row row = object->GetComponent<MessageLine>();
    const auto tap = [this, row] { onTapped.Raise(row->ShownLine()); };
    row->bubble->onClick += {this, tap};
    row->note->GetComponent<engine::ui::Button>()->onClick += {this, tap};
    return row;
}

void MessageColumn::Release(const Row& row) {
    row->Owner().SetActive(false);
    m_spare[row->ShownLine()->isOwn].push_back(row);
}

// ---- Scrolling

void MessageColumn::LoadMore() {
    if (m_stale) return;
    const ScrollView& view = *GetComponent<ScrollView>();
    const float above = view.Content()->AnchoredPosition().y, height = view.Viewport()->Size().y;
    const float below = view.Content()->Size().y - height - above;
    // Request more lines only once each time the view comes near an end, and not in every frame while it
    // stays there.
    const float near = height / 2;
    if (std::exchange(m_nearTop, above < near) != m_nearTop && m_nearTop) m_talk->LoadOlder();
    if (std::exchange(m_nearEnd, below < near) != m_nearEnd && m_nearEnd && !m_talk->IsAtNewest())
        m_talk->LoadNewer();
}

}  // namespace Hotfix
