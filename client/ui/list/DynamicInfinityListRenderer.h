#pragma once

#include <memory>

#include "client/ui/list/DataList.h"
#include "client/ui/list/DynamicInfinityItem.h"
#include "engine/ui/widgets/ScrollView.h"

namespace Telvo::Zuzi::QEL::UI {

/// Shows a list of any length in a scroll view. Creates only as many item views as fit into the viewport,
/// plus one line. Views that scroll out of the viewport are reused for the entries that scroll into it.
///
///     list->InitRendererList({this, &Friends::Choose}, {}, [=] { list->SetDataProvider(friends); });
///
/// This component belongs on the content object of the scroll view, and the parent of that object has to be
/// the viewport. The content and the item template must be anchored to the upper left corner of their
/// parents.
class DynamicInfinityListRenderer : public MetaCore::BaseXRBehaviour {
public:
    bool isHorizontal = false;
    engine::Vector2 CellSize{100, 100}, SpacingSize;
    /// Number of items in a line. A line is a row of a vertical list, or a column of a horizontal one.
    int RowCount = 1;
    /// The template of the item views. Must have a DynamicInfinityItem.
    engine::Ref<engine::SceneObject> RenderGO;
    float topPadding = 0, leftPadding = 0;
    /// The reference resolution of the canvas, for use by item classes.
    engine::Vector2 UICanvasStandardSize;

    /// Creates the item views, then calls `callback`: at the end of this frame or, if the list is inactive,
    /// once it has been activated. Only the first call has an effect.
    virtual void InitRendererList(DynamicInfinityItem::Handler OnSelect,
                                  DynamicInfinityItem::Handler OnUpdate, engine::Delegate<void()> callback);
    bool HasInited() const { return m_isReady; }

    /// Shows these entries instead of the current ones. A vertical list returns to its beginning. Call this
    /// only after InitRendererList() has created the item views.
    void SetDataProvider(std::shared_ptr<DataProvider> entries);
    const std::shared_ptr<DataProvider>& GetDataProvider() const { return m_entries; }
    /// Updates the list. Call this after the entries have changed.
    void RefreshDataProvider();

    /// Stops scrolling. A vertical list also returns to its beginning, a horizontal one stays where it is.
    void Reposition();
    // The next four functions scroll to an entry within this many seconds. The entry is given by its index,
    // or it's the first one that equals `target`.
    virtual void LocateRenderItemAtTarget(const engine::Payload& target, float seconds);
    /// Like LocateRenderItemAtIndex(int, float), but only for lists with one entry per line. In others, it
    /// may stop before the last entries are visible.
    virtual void LocateRenderItemAtIndexOld(int index, float seconds);
    virtual void LocateRenderItemAtIndex(int index, float seconds);
    /// Unlike the three functions above, logs an error if there is no such entry, instead of throwing an
    /// exception. In a vertical list, scrolls until the entry is near the bottom of the viewport.
    virtual void LocateRenderItemAtIndex(const engine::Payload& target, float seconds);
    engine::Vector2 GetMaxScrollPosition() const;

    /// Adapts the width of the items to that of the content. Call this after the content's size has changed.
    void ReScaleItem();
    // A block is a cell and the space after it.
    float GetBlockSizeX() const { return CellSize.x + SpacingSize.x; }
    float GetBlockSizeY() const { return CellSize.y + SpacingSize.y; }
    /// Returns the width of the items in a vertical list, which are stretched to fill the width of the list.
    float GetScaledCellSizeX() const;
    float GetScaledBlockSizeX() const { return GetScaledCellSizeX() + SpacingSize.x; }

    void OnCreated() override { m_isCreated = true; }
    /// Shows the entries that are visible now. Runs after the scroll view has moved the content in this
    /// frame.
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(DynamicInfinityListRenderer, (MetaCore::BaseXRBehaviour),
                         (isHorizontal, CellSize, SpacingSize, RowCount, RenderGO, topPadding, leftPadding),
                         (), ())

private:
    using Self = engine::Ref<DynamicInfinityListRenderer>;

    // The next two tasks belong to the application object, not to the list, so that they go on while the list
    // is hidden. They end when the list is destroyed.
    static engine::Task<> Prepare(Self self, DynamicInfinityItem::Handler OnSelect,
                                  DynamicInfinityItem::Handler OnUpdate, engine::Delegate<void()> callback);
    static engine::Task<> AnimateScroll(Self self, engine::Vector2 target, float seconds);

    void SetUpContent();
    engine::Maybe<engine::ui::ScrollView> FindScrollView(const engine::SceneObject& viewport) const;
    void MakeItems(const DynamicInfinityItem::Handler& OnSelect,
                   const DynamicInfinityItem::Handler& OnUpdate);
    engine::Maybe<DynamicInfinityItem> MakeItem() const;
    void UpdateViewportSize();
    void PlaceItem(DynamicInfinityItem& item, int index) const;

    void Rebuild(int count);
    DynamicRect EntryRect(int index) const;
    engine::Rectangle VisibleRect() const;
    void ShowVisibleEntries(const engine::Rectangle& visibleArea);
    void ShowEntry(int index, const engine::Rectangle& visibleArea);
    bool IsShown(int index) const;

    int Count() const { return m_entries ? m_entries->Count() : 0; }
    /// Returns the component of `size` in the direction of scrolling.
    float ScrollAxisLength(engine::Vector2 size) const { return isHorizontal ? size.x : size.y; }
    /// Returns the distance from the beginning of a line to that of the next one.
    float LineDistance() const { return ScrollAxisLength(CellSize + SpacingSize); }
    engine::RectangleTransform& Content() const;
    /// Returns how far the list has scrolled from its beginning. Positive in vertical and in horizontal
    /// lists.
    float ScrollOffset() const;
    engine::Vector2 PositionAt(float scrollOffset) const;
    void ScrollTo(float scrollOffset, float seconds);
    /// Throws if there is no entry with this index.
    void CheckIndex(int index) const;

    /// `m_isCreated`: whether OnCreated() has run. `m_isReady`: whether the item views exist.
    /// `m_initStarted`: whether InitRendererList() has been called.
    bool m_isCreated = false, m_isReady = false, m_initStarted = false;
    /// Number of item views that the viewport needs: as many lines as fit into it, plus one.
    int m_neededViews = 0;
    /// Number of entries that the content has room for.
    int m_laidOutCount = 0;
    /// Sizes of the viewport and of the content.
    engine::Vector2 m_viewportSize, m_contentSize;
    engine::Ref<engine::ui::ScrollView> m_scrollView;
    /// The rectangle of the content. Null until the list has been set up.
    engine::Ref<engine::RectangleTransform> m_content;
    std::vector<engine::Ref<DynamicInfinityItem>> m_itemViews;
    std::shared_ptr<DataProvider> m_entries;
    /// The task that scrolls to an entry.
    engine::TaskHandle m_scrollTask;
};

}  // namespace Telvo::Zuzi::QEL::UI
