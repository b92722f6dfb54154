#include "client/ui/keyboard/pager/CandidatePager.h"

#include <algorithm>
#include <cmath>

#include "client/ui/keyboard/input/InputMethod.h"
#include "engine/scene/Application.h"

namespace Telvo::VR::IME::Keyboard {

using engine::RectangleTransform;
using engine::SceneObject;

void CandidatePager::Prepare() {
    if (m_CandidateItemPool) return;
    m_CandidateItemPool.emplace(m_CandidateItemPrefab.Get());
    m_InitialRectWidth = m_ContentRect->Size().x;
    m_contentStart = m_ContentRect->AnchoredPosition().x;
    m_FoldedHeight = RectangleTransform::Of(Owner())->Size().y;
    engine::ui::GridLayout& grid = *m_ContentRect->GetComponent<engine::ui::GridLayout>();
    grid.constraintCount = m_RowCount;
    m_ExpandedHeight = m_FoldedHeight + grid.cellSize.y * static_cast<float>(m_RowCount - 1);
    if (m_RowCount == 1) {
        m_ExpandButton->Owner().SetActive(false);
        m_FoldButton->Owner().SetActive(false);
        m_IsExpanded = true;
    }
    m_PageDownButton->onClick += {this, &CandidatePager::HandlePageDown};
    m_PageUpButton->onClick += {this, &CandidatePager::HandlePageUp};
    m_ExpandButton->onClick += {this, [this] { ExpandPanel(true); }};
    m_FoldButton->onClick += {this, [this] { FoldPanel(true); }};
}

void CandidatePager::OnDestroyed() {
    if (!m_CandidateItemPool) return;
    for (const auto& button : {m_PageUpButton, m_PageDownButton, m_ExpandButton, m_FoldButton}) {
        if (button) button->onClick.Clear();
    }
    // Destroy the free cells, too. They aren't children of this object, so they wouldn't be destroyed with
    // it.
    m_CandidateItemPool->Clear();
}

void CandidatePager::Show() { Owner().SetActive(true); }

void CandidatePager::Hide() {
    Owner().SetActive(false);
    m_PageUpButton->Owner().SetActive(false);
    m_PageDownButton->Owner().SetActive(false);
}

void CandidatePager::UpdateWords() {
    if (!IsActive()) Show();
    Prepare();
    PopulateFirstPage();
}

void CandidatePager::UpdateDisplayPinyin(const std::string& text) {
    m_InputPinyinText->SetText(text);
    // Hide the background if there is no pinyin. That's the case for words that are suggested as the next
    // word.
    if (m_PinyinGround) m_PinyinGround->SetActive(!text.empty());
}

// --- Words

void CandidatePager::PopulateFirstPage() {
    UpdateDisplayPinyin(InputMethod::GetPinyinSep(0, 0));
    m_CurrentDisplayPage = m_TotalPage = 0;
    ClearContent();
    m_PagerScrolledOffset = 0;
    EndAnimations();
    m_ExpandButton->SetInteractable(true);
    m_HasMoreCandidates = true;
    PopulatePage();
    // Create the next page before the user turns to it.
    if (m_HasMoreCandidates) PopulatePage();
    UpdatePageButtons();
}

void CandidatePager::ClearContent() {
    if (m_lines.empty()) return;
    for (const engine::Ref<SceneObject>& line : m_lines) {
        if (!line) continue;
        while (line->ChildCount() > 0)
            m_CandidateItemPool->RecycleObject(line->Child(line->ChildCount() - 1));
        line->Destroy();
    }
    m_lines.clear();
    m_CandidateBindingQueue.clear();
    m_ExpandButton->SetInteractable(false);
    m_HasMoreCandidates = m_HasPreviousPage = false;
    if (m_RowCount > 1) FoldPanel(false);
}

void CandidatePager::PopulatePage() {
    for (int32_t row = 0; row < m_RowCount; ++row) {
        SceneObject* line = engine::Instantiate(*m_LinePrefab, &m_ContentRect->Owner());
        line->SetActive(true);
        if (!PopulateLine(*line)) {
            line->Destroy();
            // The new page is empty, so the previous one is the last.
            if (row == 0) m_TotalPage = std::max(m_TotalPage - 1, 0);
            break;
        }
        m_lines.push_back(line);
    }
    if (m_HasMoreCandidates) ++m_TotalPage;
}

bool CandidatePager::PopulateLine(SceneObject& line) {
    float remaining = m_LineWidth;
    const auto place = [&](const CandidateItem& item) {
        if (item.ItemWidth > remaining) return false;
        BindCandidateObject(item, line);
        remaining -= item.ItemWidth;
        return true;
    };
    while (remaining > 0) {
        // First place the words that didn't fit into an earlier line.
        std::erase_if(m_CandidateBindingQueue,
                      [&](const CandidateItem& item) { return remaining > 0 && place(item); });
        if (remaining <= 0) break;
        const auto info = InputMethod::GetCandidate();
        if (info == CandidateInfo::NONE) {
            m_HasMoreCandidates = !m_CandidateBindingQueue.empty();
            break;
        }
        const CandidateItem item{info, CalculateItemWidth(info->Word)};
        if (item.ItemWidth <= 0) engine::LogError("candidate item width <= 0.");
        if (place(item)) continue;
        m_CandidateBindingQueue.push_back(item);
        if (m_CandidateBindingQueue.size() == CANDIDATE_QUEUE_SIZE) break;
    }
    return line.ChildCount() > 0;
}

float CandidatePager::CalculateItemWidth(const std::string& word) const {
    const auto length = static_cast<int32_t>(engine::ToCodePoints(word).size());
    int32_t units = 1;
    while (UNIT_WORD_LENGTH * units < length) units *= 2;
    return std::min(static_cast<float>(units) * m_ItemMinWidth, m_LineWidth);
}

void CandidatePager::BindCandidateObject(const CandidateItem& item, SceneObject& line) {
    SceneObject& cell = *m_CandidateItemPool->GetPooledObject(line);
    cell.GetComponent<engine::ui::Image>()->SetEnabled(false);
    cell.GetComponent<engine::ui::Button>()->onClick =
        engine::Delegate<void()>(this, [this, info = item.Info] { m_onCandidateClick(info); });
    cell.SetName(item.Info->Word);
    cell.Child(0).GetComponent<engine::ui::Label>()->SetText(item.Info->Word);
    cell.GetComponent<engine::ui::LayoutElement>()->SetMinWidth(item.ItemWidth);
}

// --- Pages

void CandidatePager::HandlePageDown() {
    if (IsAnimating()) return;
    if (m_HasMoreCandidates) PopulatePage();
    ++m_CurrentDisplayPage;
    m_scrolling = StartTask(Scroll(-m_InitialRectWidth));
    m_HasPreviousPage = true;
    if (m_IsExpanded) m_PageUpButton->Owner().SetActive(true);
    if (!m_HasMoreCandidates && m_CurrentDisplayPage >= m_TotalPage)
        m_PageDownButton->Owner().SetActive(false);
}

void CandidatePager::HandlePageUp() {
    if (IsAnimating()) return;
    m_scrolling = StartTask(Scroll(m_InitialRectWidth));
    if (m_IsExpanded) m_PageDownButton->Owner().SetActive(true);
    if (std::abs(m_PagerScrolledOffset) < 0.1f) m_HasPreviousPage = false;
    if (!m_HasPreviousPage) m_PageUpButton->Owner().SetActive(false);
    --m_CurrentDisplayPage;
}

void CandidatePager::UpdatePageButtons() {
    const bool next = m_HasMoreCandidates || m_CurrentDisplayPage < m_TotalPage;
    m_PageDownButton->Owner().SetActive(next && m_IsExpanded);
    m_PageUpButton->Owner().SetActive(m_HasPreviousPage && m_IsExpanded);
}

engine::Task<> CandidatePager::Scroll(float offset) {
    const float start = m_PagerScrolledOffset, speed = offset / PAGING_DURATION;
    m_PagerScrolledOffset += offset;
    for (float moved = speed * engine::FrameTime(); std::abs(moved) < std::abs(offset);
         moved += speed * engine::FrameTime()) {
        PlaceContent(start + moved);
        co_await engine::NextFrame();
    }
    PlaceContent(m_PagerScrolledOffset);
}

void CandidatePager::PlaceContent(float offset) {
    m_ContentRect->SetAnchoredPosition({m_contentStart + offset, m_ContentRect->AnchoredPosition().y});
}

// --- Folding

void CandidatePager::ExpandPanel(bool animate) {
    if (!m_IsExpanded) SetExpanded(true, animate);
}

void CandidatePager::FoldPanel(bool animate) {
    if (m_IsExpanded) SetExpanded(false, animate);
}

void CandidatePager::SetExpanded(bool expanded, bool animate) {
    m_IsExpanded = expanded;
    m_resizing.Stop();
    if (animate)
        m_resizing = StartTask(Resize(RectangleTransform::Of(Owner())->Size().y, Height()));
    else
        SetHeight(Height());
    m_ExpandButton->Owner().SetActive(!expanded);
    m_FoldButton->Owner().SetActive(expanded);
    UpdatePageButtons();
}

engine::Task<> CandidatePager::Resize(float from, float to) {
    for (float part = 0; part < 1; part += engine::FrameTime() / ANIMATION_DURATION) {
        SetHeight(from + (to - from) * part);
        co_await engine::NextFrame();
    }
    SetHeight(to);
}

void CandidatePager::SetHeight(float height) {
    RectangleTransform::Of(Owner())->SetSize({m_InitialRectWidth, height});
}

void CandidatePager::EndAnimations() {
    if (!m_CandidateItemPool) return;
    m_scrolling.Stop();
    m_resizing.Stop();
    PlaceContent(m_PagerScrolledOffset);
    SetHeight(Height());
}

}  // namespace Telvo::VR::IME::Keyboard
