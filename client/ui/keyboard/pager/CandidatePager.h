#pragma once

#include <optional>

#include "client/ui/keyboard/pager/CandidateItemPool.h"
#include "client/ui/keyboard/pager/ICandidatePager.h"
#include "engine/ui/layout/Groups.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::VR::IME::Keyboard {

/// The strip above the keyboard: the pinyin being typed, and below it the words for it, in lines whose cells
/// are as wide as their words need.
///
/// Folded it shows one line, expanded all lines of a page; two buttons then turn the pages sideways. It takes
/// words from the input method as lines need them, at most one page ahead.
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
    /// Characters that fit a cell of the smallest width.
    static constexpr int32_t UNIT_WORD_LENGTH = 3;
    // Seconds.
    static constexpr float ANIMATION_DURATION = 0.2f, PAGING_DURATION = 0.7f;
    static constexpr size_t CANDIDATE_QUEUE_SIZE = 5;

    struct CandidateItem {
        std::shared_ptr<const CandidateInfo> Info;
        float ItemWidth = 0;
    };

    /// Once, when it's first needed: words may come before the first frame.
    void Prepare();

    void PopulateFirstPage();
    void PopulatePage();
    /// False when nothing was left for it.
    bool PopulateLine(engine::SceneObject& line);
    void ClearContent();
    float CalculateItemWidth(const std::string& word) const;
    void BindCandidateObject(const CandidateItem& item, engine::SceneObject& line);

    void HandlePageDown();
    void HandlePageUp();
    void UpdatePageButtons();
    /// Moves the content from where it is to where the page shown wants it.
    engine::Task<> Scroll(float offset);

    void ExpandPanel(bool animate);
    void FoldPanel(bool animate);
    void SetExpanded(bool expanded, bool animate);
    engine::Task<> Resize(float from, float to);

    bool IsAnimating() const { return m_scrolling.Running() || m_resizing.Running(); }
    /// Puts everything where its animation would have brought it.
    void EndAnimations();
    void PlaceContent(float offset);
    void SetHeight(float height);
    float Height() const { return m_IsExpanded ? m_ExpandedHeight : m_FoldedHeight; }

    // Cell and line are hidden objects that are copied.
    engine::Ref<engine::ui::Button> m_PageUpButton, m_PageDownButton, m_ExpandButton, m_FoldButton;
    engine::Ref<engine::SceneObject> m_CandidateItemPrefab, m_LinePrefab;
    /// Holds the lines in a grid, a column for each page.
    engine::Ref<engine::RectangleTransform> m_ContentRect;
    engine::Ref<engine::ui::Label> m_InputPinyinText;
    /// What the pinyin stands on.
    engine::Ref<engine::SceneObject> m_PinyinGround;
    float m_LineWidth = 0, m_ItemMinWidth = 0;
    /// Lines of a page.
    int32_t m_RowCount = 3;

    /// The content's width at the start, which is that of a page, and where it stood.
    float m_InitialRectWidth = 0, m_contentStart = 0;
    float m_FoldedHeight = 0, m_ExpandedHeight = 0;
    /// How far the content has gone sideways; never positive.
    float m_PagerScrolledOffset = 0;
    std::optional<CandidateItemPool> m_CandidateItemPool;
    std::vector<engine::Ref<engine::SceneObject>> m_lines;
    /// Taken from the input method, but too wide for the rest of their line. The oldest first.
    std::vector<CandidateItem> m_CandidateBindingQueue;
    bool m_HasMoreCandidates = true, m_HasPreviousPage = false, m_IsExpanded = false;
    /// The page shown, and the last one as far as is known.
    int32_t m_CurrentDisplayPage = 0, m_TotalPage = 0;
    engine::TaskHandle m_scrolling, m_resizing;
    CandidateHandler m_onCandidateClick;
};

}  // namespace Telvo::VR::IME::Keyboard
