#include "client/ui/keyboard/pager/CandidatePager.h"

#include <algorithm>
#include <cmath>

#include "client/ui/keyboard/input/InputMethod.h"
#include "engine/scene/Application.h"

namespace Telvo::VR::IME::Keyboard {

using engine::RectangleTransform;
using engine::SceneObject;

/// Sets up the strip of words to choose from. Further calls do nothing. UpdateWords() calls this, too, since
/// words may arrive before OnStarted().
void CandidatePager::Prepare() {
    if (IsPrepared()) return;
    m_cells.emplace(m_CandidateItemPrefab.Get());

    m_pageWidth = m_ContentRect->Size().x;
    m_contentStart = m_ContentRect->AnchoredPosition().x;
    m_FoldedHeight = RectangleTransform::Of(Owner())->Size().y;
    engine::ui::GridLayout& grid = *m_ContentRect->GetComponent<engine::ui::GridLayout>();
    grid.constraintCount = m_RowCount;
    m_ExpandedHeight = m_FoldedHeight + grid.cellSize.y * static_cast<float>(m_RowCount - 1);

    // A strip with a single line can't be folded. It counts as expanded, so that it has page buttons.
    if (m_RowCount == 1) {
        m_ExpandButton->Owner().SetActive(false);
        m_FoldButton->Owner().SetActive(false);
        m_IsExpanded = true;
    }

    m_PageDownButton->onClick += {this, &CandidatePager::HandlePageDown};
    m_PageUpButton->onClick += {this, &CandidatePager::HandlePageUp};
    m_ExpandButton->onClick += {this, [this] { ExpandPanel(/*animate=*/true); }};
    m_FoldButton->onClick += {this, [this] { FoldPanel(/*animate=*/true); }};
}

void CandidatePager::OnDestroyed() {
    if (!IsPrepared()) return;
    for (const auto& button : {m_PageUpButton, m_PageDownButton, m_ExpandButton, m_FoldButton}) {
        if (button) button->onClick.Clear();
    }
    // Destroy the free cells, too. They aren't children of this object, so they wouldn't be destroyed with
    // it.
    m_cells->Clear();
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
    // Hide the background if there is no pinyin. That's the case for words that may follow the last one.
    if (m_PinyinGround) m_PinyinGround->SetActive(!text.empty());
}

// --- Words. The pages stand side by side in `m_ContentRect`, which scrolls to the side by one page at a
// time. While the user looks at a page, the next one exists already. If a word is too wide for the rest of
// its line, it waits in `m_waitingWords`, and shorter words fill that line.

/// Shows the words that the input method offers, beginning with the first page.
void CandidatePager::PopulateFirstPage() {
    // Show the typed letters, divided into syllables. The first word's pinyin contains all of them.
    UpdateDisplayPinyin(InputMethod::GetPinyinSep(/*page=*/0, /*index=*/0));

    m_visiblePage = m_lastPage = 0;
    ClearContent();
    // Scroll back to the first page. EndAnimations() moves the content to this offset.
    m_scrollOffset = 0;
    EndAnimations();

    m_ExpandButton->SetInteractable(true);
    // PopulatePage() sets this to false when there are no more words.
    m_hasMoreWords = true;
    PopulatePage();
    // Create the next page before the user turns to it.
    if (m_hasMoreWords) PopulatePage();
    UpdatePageButtons();
}

/// Removes all words, and folds the strip.
void CandidatePager::ClearContent() {
    if (m_lines.empty()) return;

    for (const engine::Ref<SceneObject>& line : m_lines) {
        if (!line) continue;
        // Take the cells out of the line first, so that they aren't destroyed with it.
        while (line->ChildCount() > 0) m_cells->RecycleObject(line->Child(line->ChildCount() - 1));
        line->Destroy();
    }
    m_lines.clear();
    m_waitingWords.clear();

    // An empty strip has no other lines or pages to show.
    m_ExpandButton->SetInteractable(false);
    m_hasMoreWords = m_HasPreviousPage = false;
    if (m_RowCount > 1) FoldPanel(/*animate=*/false);
}

/// Adds a page after the last one, and fills it with words.
void CandidatePager::PopulatePage() {
    for (int32_t row = 0; row < m_RowCount; ++row) {
        SceneObject* line = engine::Instantiate(*m_LinePrefab, &m_ContentRect->Owner());
        line->SetActive(true);
        const bool hasWords = PopulateLine(*line);
        if (!hasWords) {
            line->Destroy();
            // The previous call has counted this page already, but there are no words for it.
            if (row == 0) m_lastPage = std::max(m_lastPage - 1, 0);
            break;
        }
        m_lines.push_back(line);
    }
    // Count the next page already, because there may be words for it.
    if (m_hasMoreWords) ++m_lastPage;
}

/// Fills `line` with words to choose from. Returns false if there are no more words.
bool CandidatePager::PopulateLine(SceneObject& line) {
    float remainingWidth = m_LineWidth;
    while (remainingWidth > 0) {
        // Words that didn't fit into an earlier line come first.
        remainingWidth = PlaceWaitingWords(line, remainingWidth);
        if (remainingWidth <= 0) break;

        const auto info = InputMethod::GetCandidate();
        if (info == CandidateInfo::NONE) {
            // Only the words that wait for the next line are left.
            m_hasMoreWords = !m_waitingWords.empty();
            break;
        }

        const CandidateItem item{info, CalculateItemWidth(info->Word)};
        // Log the error, but show the word nevertheless.
        if (item.ItemWidth <= 0) engine::LogError("candidate item width <= 0.");

        const bool isTooWide = item.ItemWidth > remainingWidth;
        if (isTooWide) {
            // Let the word wait for the next line, and look for shorter ones. If too many are waiting, leave
            // the rest of this line empty.
            m_waitingWords.push_back(item);
            if (m_waitingWords.size() == MAX_WAITING_WORDS) break;
        } else {
            BindCandidateObject(item, line);
            remainingWidth -= item.ItemWidth;
        }
    }
    return line.ChildCount() > 0;
}

/// Adds the waiting words that fit into the rest of the line. Returns the width that remains then.
float CandidatePager::PlaceWaitingWords(SceneObject& line, float remainingWidth) {
    for (auto item = m_waitingWords.begin(); item != m_waitingWords.end();) {
        const bool fits = remainingWidth > 0 && item->ItemWidth <= remainingWidth;
        if (fits) {
            BindCandidateObject(*item, line);
            remainingWidth -= item->ItemWidth;
            item = m_waitingWords.erase(item);
        } else {
            ++item;
        }
    }
    return remainingWidth;
}

/// Returns the width of the cell for this word. Longer words get wider cells.
float CandidatePager::CalculateItemWidth(const std::string& word) const {
    const auto length = static_cast<int32_t>(engine::ToCodePoints(word).size());
    // A cell of the smallest width has room for `UNIT_WORD_LENGTH` characters. Longer words get 2, 4, 8 or
    // more times that width.
    int32_t units = 1;
    while (UNIT_WORD_LENGTH * units < length) units *= 2;
    return std::min(static_cast<float>(units) * m_ItemMinWidth, m_LineWidth);
}

/// Adds a word to the line, as a button.
void CandidatePager::BindCandidateObject(const CandidateItem& item, SceneObject& line) {
    SceneObject& cell = *m_cells->GetPooledObject(line);
    // Show only the word, without the cell's background.
    cell.GetComponent<engine::ui::Image>()->SetEnabled(false);
    // The assignment also removes the handler for the word that the cell showed before.
    cell.GetComponent<engine::ui::Button>()->onClick =
        engine::Delegate<void()>(this, [this, info = item.Info] { m_onCandidateClick(info); });
    cell.SetName(item.Info->Word);
    const SceneObject& labelObject = cell.Child(0);
    labelObject.GetComponent<engine::ui::Label>()->SetText(item.Info->Word);
    cell.GetComponent<engine::ui::LayoutElement>()->SetMinWidth(item.ItemWidth);
}

// --- Pages

/// Scrolls to the next page. The page buttons are only visible while the strip is expanded.
void CandidatePager::HandlePageDown() {
    if (IsAnimating()) return;

    // The next page exists already. Create the one after it.
    if (m_hasMoreWords) PopulatePage();
    ++m_visiblePage;
    // The pages stand side by side, so the content moves to the left by one page.
    m_scrolling = StartTask(Scroll(-m_pageWidth));

    m_HasPreviousPage = true;
    if (m_IsExpanded) m_PageUpButton->Owner().SetActive(true);
    if (!HasNextPage()) m_PageDownButton->Owner().SetActive(false);
}

/// Scrolls to the previous page. The page buttons are only visible while the strip is expanded.
void CandidatePager::HandlePageUp() {
    if (IsAnimating()) return;

    // The pages stand side by side, so the content moves to the right by one page.
    m_scrolling = StartTask(Scroll(m_pageWidth));
    if (m_IsExpanded) m_PageDownButton->Owner().SetActive(true);

    // Scroll() has already set the offset to that of the new page. On the first page it's 0, except for
    // rounding errors.
    constexpr float Tolerance = 0.1f;
    const bool isFirstPage = std::abs(m_scrollOffset) < Tolerance;
    if (isFirstPage) m_HasPreviousPage = false;
    if (!m_HasPreviousPage) m_PageUpButton->Owner().SetActive(false);
    --m_visiblePage;
}

void CandidatePager::UpdatePageButtons() {
    m_PageDownButton->Owner().SetActive(HasNextPage() && m_IsExpanded);
    m_PageUpButton->Owner().SetActive(m_HasPreviousPage && m_IsExpanded);
}

/// Moves the content sideways by `offset`, with an animation. A negative offset moves it to the left.
engine::Task<> CandidatePager::Scroll(float offset) {
    const float start = m_scrollOffset;
    const float speed = offset / PAGING_DURATION;
    // If the animation is stopped, EndAnimations() moves the content to this offset.
    m_scrollOffset += offset;

    float moved = speed * engine::FrameTime();
    while (std::abs(moved) < std::abs(offset)) {
        PlaceContent(start + moved);
        co_await engine::NextFrame();
        moved += speed * engine::FrameTime();
    }
    PlaceContent(m_scrollOffset);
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

/// Shows all lines of a page if `expanded` is true, otherwise only the first one.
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

/// Changes the height of the strip, with an animation.
engine::Task<> CandidatePager::Resize(float fromHeight, float toHeight) {
    for (float progress = 0; progress < 1; progress += engine::FrameTime() / ANIMATION_DURATION) {
        SetHeight(fromHeight + (toHeight - fromHeight) * progress);
        co_await engine::NextFrame();
    }
    SetHeight(toHeight);
}

void CandidatePager::SetHeight(float height) {
    RectangleTransform::Of(Owner())->SetSize({m_pageWidth, height});
}

/// Stops all animations, and moves everything to where it would have ended.
void CandidatePager::EndAnimations() {
    if (!IsPrepared()) return;
    m_scrolling.Stop();
    m_resizing.Stop();
    PlaceContent(m_scrollOffset);
    SetHeight(Height());
}

}  // namespace Telvo::VR::IME::Keyboard
