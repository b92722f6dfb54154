#pragma once

#include <memory>

#include "client/ui/list/DataList.h"
#include "client/ui/list/DynamicInfinityItem.h"
#include "engine/ui/widgets/ScrollView.h"

namespace Telvo::Zuzi::QEL::UI {

/// A list of any length in a scroll view. It makes as many item views as fit into sight and one line more,
/// once, and hands those that scroll out of sight to the entries that come in.
///
///     list->InitRendererList({this, &Friends::Choose}, {}, [=] { list->SetDataProvider(friends); });
///
/// It stands on the scroll view's content, whose parent is the viewport. Content and item template hang on
/// the upper left corner of what they lie in.
class DynamicInfinityListRenderer : public MetaCore::BaseXRBehaviour {
public:
    bool isHorizontal = false;
    engine::Vector2 CellSize{100, 100}, SpacingSize;
    /// Items in a line. Lines follow each other in the direction of scrolling.
    int RowCount = 1;
    /// Has a DynamicInfinityItem.
    engine::Ref<engine::SceneObject> RenderGO;
    float topPadding = 0, leftPadding = 0;
    /// What the canvas was made for. For item classes.
    engine::Vector2 UICanvasStandardSize;

    /// Makes the item views, a frame or more later, and then calls `callback`. Only the first call counts.
    virtual void InitRendererList(DynamicInfinityItem::Handler OnSelect,
                                  DynamicInfinityItem::Handler OnUpdate, engine::Delegate<void()> callback);
    bool HasInited() const { return mHasInited; }

    /// Shows other entries, an upright list from its beginning. Needs the item views.
    void SetDataProvider(std::shared_ptr<DataProvider> datas);
    const std::shared_ptr<DataProvider>& GetDataProvider() const { return mDataProviders; }
    /// After the entries have changed.
    void RefreshDataProvider();

    /// Stops all movement; an upright list goes back to its beginning.
    void Reposition();
    // Each of these moves there within `delay` seconds. An entry is found by its place in the data, or as the
    // one that equals `target`.
    virtual void LocateRenderItemAtTarget(const engine::Payload& target, float delay);
    virtual void LocateRenderItemAtIndexOld(int index, float delay);
    virtual void LocateRenderItemAtIndex(int index, float delay);
    /// Goes by the entry's line, and tells the log of an entry that isn't there.
    virtual void LocateRenderItemAtIndex(const engine::Payload& target, float delay);
    engine::Vector2 GetMaxScrollPosition() const;

    /// After the content got another size.
    void ReScaleItem();
    float GetBlockSizeX() const { return CellSize.x + SpacingSize.x; }
    float GetBlockSizeY() const { return CellSize.y + SpacingSize.y; }
    /// An upright list stretches its items to its width.
    float GetScaledCellSizeX() const;
    float GetScaledBlockSizeX() const { return GetScaledCellSizeX() + SpacingSize.x; }

    void OnCreated() override { IsMonoIni = true; }
    /// After the scroll view has moved the content.
    void OnAfterFrame() override;

    BOOST_DESCRIBE_CLASS(DynamicInfinityListRenderer, (MetaCore::BaseXRBehaviour),
                         (isHorizontal, CellSize, SpacingSize, RowCount, RenderGO, topPadding, leftPadding),
                         (), ())

private:
    using Self = engine::Ref<DynamicInfinityListRenderer>;

    // Both run on the application, since the list may be hidden, and end with the list.
    static engine::Task<> Prepare(Self self, DynamicInfinityItem::Handler OnSelect,
                                  DynamicInfinityItem::Handler OnUpdate, engine::Delegate<void()> callback);
    static engine::Task<> Move(Self self, engine::Vector2 target, float delay);

    void TakeSizes();
    void MakeItems(const DynamicInfinityItem::Handler& OnSelect,
                   const DynamicInfinityItem::Handler& OnUpdate);
    void FollowViewport();
    void Fit(DynamicInfinityItem& item, int index) const;

    /// Makes room for this many entries, and takes every item view off its place.
    void Rebuild(int count);
    DynamicRect PlaceOf(int index) const;
    /// What the viewport shows, in the space of the places.
    engine::Rectangle RectMask() const;
    void ShowEntry(int index, const engine::Rectangle& mask);
    bool Shows(int index) const;

    int Count() const { return mDataProviders ? mDataProviders->Count() : 0; }
    /// Of a size, what counts in the direction of scrolling.
    float Along(engine::Vector2 size) const { return isHorizontal ? size.x : size.y; }
    float Block() const { return Along(CellSize + SpacingSize); }
    engine::RectangleTransform& Content() const;
    /// How far the content has gone. Grows towards the end in both directions.
    float Scrolled() const;
    /// Where the content lies then.
    engine::Vector2 PositionAt(float scrolled) const;
    void ScrollTo(float scrolled, float delay);
    void CheckIndex(int index) const;

    bool IsMonoIni = false, mHasInited = false, m_asked = false;
    int mRendererCount = 0;
    /// How many entries have a place.
    int m_places = 0;
    engine::Vector2 mMaskSize, ContentSize;
    engine::Ref<engine::ui::ScrollView> mScrollRect;
    engine::Ref<engine::RectangleTransform> mRectTransformContainer;
    std::vector<engine::Ref<DynamicInfinityItem>> mList_items;
    std::shared_ptr<DataProvider> mDataProviders;
    engine::TaskHandle m_Coroutine;
};

}  // namespace Telvo::Zuzi::QEL::UI
