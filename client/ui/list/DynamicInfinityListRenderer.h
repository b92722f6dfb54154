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

    /// Creates the item views at the end of this frame or later, then calls `callback`. Only the first call
    /// has an effect.
    virtual void InitRendererList(DynamicInfinityItem::Handler OnSelect,
                                  DynamicInfinityItem::Handler OnUpdate, engine::Delegate<void()> callback);
    bool HasInited() const { return mHasInited; }

    /// Shows these entries instead of the current ones. A vertical list returns to its beginning. Call this
    /// only after InitRendererList() has created the item views.
    void SetDataProvider(std::shared_ptr<DataProvider> datas);
    const std::shared_ptr<DataProvider>& GetDataProvider() const { return mDataProviders; }
    /// Updates the list. Call this after the entries have changed.
    void RefreshDataProvider();

    /// Stops scrolling. A vertical list also returns to its beginning.
    void Reposition();
    // The next four functions scroll to an entry within `delay` seconds. The entry is given by its index, or
    // it's the first one that equals `target`.
    virtual void LocateRenderItemAtTarget(const engine::Payload& target, float delay);
    virtual void LocateRenderItemAtIndexOld(int index, float delay);
    virtual void LocateRenderItemAtIndex(int index, float delay);
    /// Unlike the three functions above, logs an error if there is no such entry, instead of throwing an
    /// exception. In a vertical list, scrolls until the entry is near the bottom of the viewport.
    virtual void LocateRenderItemAtIndex(const engine::Payload& target, float delay);
    engine::Vector2 GetMaxScrollPosition() const;

    /// Adapts the width of the items to that of the content. Call this after the content's size has changed.
    void ReScaleItem();
    float GetBlockSizeX() const { return CellSize.x + SpacingSize.x; }
    float GetBlockSizeY() const { return CellSize.y + SpacingSize.y; }
    /// Returns the width of the items in a vertical list, which are stretched to fill the width of the list.
    float GetScaledCellSizeX() const;
    float GetScaledBlockSizeX() const { return GetScaledCellSizeX() + SpacingSize.x; }

    void OnCreated() override { IsMonoIni = true; }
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
    static engine::Task<> AnimateScroll(Self self, engine::Vector2 target, float delay);

    void ReadSizes();
    void MakeItems(const DynamicInfinityItem::Handler& OnSelect,
                   const DynamicInfinityItem::Handler& OnUpdate);
    void UpdateViewportSize();
    void PlaceItem(DynamicInfinityItem& item, int index) const;

    /// Gives the content the length of `count` entries, and hides all item views. OnAfterFrame() then shows
    /// the entries again.
    void Rebuild(int count);
    DynamicRect EntryRect(int index) const;
    /// Returns the visible area, in the coordinates of DynamicRect.
    engine::Rectangle VisibleRect() const;
    void ShowEntry(int index, const engine::Rectangle& mask);
    bool IsShown(int index) const;

    int Count() const { return mDataProviders ? mDataProviders->Count() : 0; }
    /// Returns the component of `size` in the direction of scrolling.
    float ScrollAxisLength(engine::Vector2 size) const { return isHorizontal ? size.x : size.y; }
    float BlockLength() const { return ScrollAxisLength(CellSize + SpacingSize); }
    engine::RectangleTransform& Content() const;
    /// Returns how far the list has scrolled from its beginning. Positive in vertical and in horizontal
    /// lists.
    float ScrollOffset() const;
    /// Returns the content's position for this scroll distance, limited to the two ends of the list.
    engine::Vector2 PositionAt(float scrolled) const;
    void ScrollTo(float scrolled, float delay);
    void CheckIndex(int index) const;

    bool IsMonoIni = false, mHasInited = false, m_initStarted = false;
    int mRendererCount = 0;
    /// Number of entries that the content has room for.
    int m_placeCount = 0;
    engine::Vector2 mMaskSize, ContentSize;
    engine::Ref<engine::ui::ScrollView> mScrollRect;
    engine::Ref<engine::RectangleTransform> mRectTransformContainer;
    std::vector<engine::Ref<DynamicInfinityItem>> mList_items;
    std::shared_ptr<DataProvider> mDataProviders;
    engine::TaskHandle m_Coroutine;
};

}  // namespace Telvo::Zuzi::QEL::UI
