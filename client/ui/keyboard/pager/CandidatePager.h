#pragma once

#include <optional>

#include "client/ui/keyboard/pager/CandidateItemPool.h"
#include "client/ui/keyboard/pager/ICandidatePager.h"
#include "engine/ui/layout/Groups.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::VR::IME::Keyboard {

/// The candidate strip above the keyboard. Shows the pinyin that is being typed, and below it lines with
/// words to choose from. Longer words get wider cells.
///
/// While folded, the strip shows one line. While expanded, it shows all lines of a page, and has buttons for
/// the previous and the next page. It gets words from the input method only as they're needed, at most one
/// page ahead.
class CandidatePager : public engine::Component, public ICandidatePager {
public:
    const CandidateHandler& OnCandidateClickDelegate() const override { return m_onCandidateClick; }
    void SetOnCandidateClickDelegate(CandidateHandler handler) override {
        m_onCandidateClick = std::move(handler);
    }
    void Show() override;
    void Hide() override;
    bool IsActive() const override { return Owner().ActiveInHierarchy(); }
    void UpdateWords() override;
    void UpdateDisplayPinyin(const std::string& text);

    void OnStarted() override { Prepare(); }
    void OnDisabled() override { EndAnimations(); }
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(CandidatePager, (engine::Component), (), (),
                         (m_PageUpButton, m_PageDownButton, m_ExpandButton, m_FoldButton,
                          m_CandidateItemPrefab, m_LinePrefab, m_ContentRect, m_InputPinyinText,
                          m_PinyinGround, m_LineWidth, m_ItemMinWidth, m_RowCount))

private:
    /// Number of characters that fit into a cell of the smallest width.
    static constexpr int32_t UNIT_WORD_LENGTH = 3;
    // Duration of expanding and folding the strip, and of turning a page, in seconds.
    static constexpr float ANIMATION_DURATION = 0.2f, PAGING_DURATION = 0.7f;
    static constexpr size_t MAX_WAITING_WORDS = 5;

    struct CandidateItem {
        std::shared_ptr<const CandidateInfo> Info;
        float ItemWidth = 0;
    };

    void Prepare();
    bool IsPrepared() const { return m_cells.has_value(); }

    void PopulateFirstPage();
    void PopulatePage();
    bool PopulateLine(engine::SceneObject& line);
    float PlaceWaitingWords(engine::SceneObject& line, float remainingWidth);
    void ClearContent();
    float CalculateItemWidth(const std::string& word) const;
    void BindCandidateObject(const CandidateItem& item, engine::SceneObject& line);

    void HandlePageDown();
    void HandlePageUp();
    bool HasNextPage() const { return m_hasMoreWords || m_visiblePage < m_lastPage; }
    void UpdatePageButtons();
    engine::Task<> Scroll(float offset);

    void ExpandPanel(bool animate);
    void FoldPanel(bool animate);
    void SetExpanded(bool expanded, bool animate);
    engine::Task<> Resize(float fromHeight, float toHeight);

    bool IsAnimating() const { return m_scrolling.Running() || m_resizing.Running(); }
    void EndAnimations();
    void PlaceContent(float offset);
    void SetHeight(float height);
    float Height() const { return m_IsExpanded ? m_ExpandedHeight : m_FoldedHeight; }

    engine::Ref<engine::ui::Button> m_PageUpButton, m_PageDownButton, m_ExpandButton, m_FoldButton;
    /// Hidden templates. Each word's cell is a copy of `m_CandidateItemPrefab`, each line of words a copy of
    /// `m_LinePrefab`.
    engine::Ref<engine::SceneObject> m_CandidateItemPrefab, m_LinePrefab;
    /// Contains the lines of words, in a grid with one column for each page.
    engine::Ref<engine::RectangleTransform> m_ContentRect;
    engine::Ref<engine::ui::Label> m_InputPinyinText;
    /// The background of `m_InputPinyinText`.
    engine::Ref<engine::SceneObject> m_PinyinGround;
    float m_LineWidth = 0, m_ItemMinWidth = 0;
    /// Number of lines on a page.
    int32_t m_RowCount = 3;

    /// `m_pageWidth`: width of a page. `m_contentStart`: x position of the content while the first page is
    /// visible.
    float m_pageWidth = 0, m_contentStart = 0;
    float m_FoldedHeight = 0, m_ExpandedHeight = 0;
    /// How far the content is scrolled to the side: 0 on the first page, and negative on all others.
    float m_scrollOffset = 0;
    /// Empty until Prepare() has been called.
    std::optional<CandidateItemPool> m_cells;
    std::vector<engine::Ref<engine::SceneObject>> m_lines;
    /// Words that didn't fit into the rest of their line and wait for the next one. The oldest comes first.
    std::vector<CandidateItem> m_waitingWords;
    /// `m_hasMoreWords`: whether there may be words that aren't on a page yet.
    bool m_hasMoreWords = true, m_HasPreviousPage = false, m_IsExpanded = false;
    /// `m_visiblePage`: index of the visible page. `m_lastPage`: index of the last page that is known to
    /// exist.
    int32_t m_visiblePage = 0, m_lastPage = 0;
    engine::TaskHandle m_scrolling, m_resizing;
    CandidateHandler m_onCandidateClick;
};

}  // namespace Telvo::VR::IME::Keyboard
