#pragma once

#include "client/ui/list/DynamicInfinityListRenderer.h"

namespace Telvo::Zuzi::QEL::UI {

/// Base class of panels with a long list of T. A subclass sets up the list once, with SetParam() and
/// InitRendererList(). To show other entries, it changes m_dataList and calls RefreshUI().
template <typename T>
class ScrollViewPanel : public MetaCore::BaseXRBehaviour {
public:
    using Renderer = DynamicInfinityListRenderer;

    void SetParam(Renderer& dlist, engine::SceneObject& item, bool isHorizontal, float cellSizeX,
                  float cellSizeY, float spacingSizeX, float spacingSizeY, int rowCount) {
        SetParam(dlist, item, isHorizontal, cellSizeX, cellSizeY, spacingSizeX, spacingSizeY,
                 /*topPadding=*/0, /*leftPadding=*/0, rowCount);
    }
    /// Keeps `dlist` and `item`, and passes all settings on to the list.
    void SetParam(Renderer& dlist, engine::SceneObject& item, bool isHorizontal, float cellSizeX,
                  float cellSizeY, float spacingSizeX, float spacingSizeY, float topPadding,
                  float leftPadding, int rowCount) {
        m_Dlist = &dlist;
        m_Item = &item;
        dlist.RenderGO = &item;
        dlist.CellSize = {cellSizeX, cellSizeY};
        dlist.SpacingSize = {spacingSizeX, spacingSizeY};
        dlist.RowCount = rowCount;
        dlist.isHorizontal = isHorizontal;
        dlist.topPadding = topPadding;
        dlist.leftPadding = leftPadding;
    }
    void InitRendererList(DynamicInfinityItem::Handler OnSelect, DynamicInfinityItem::Handler OnUpdate,
                          engine::Delegate<void()> callback) {
        m_Dlist->InitRendererList(std::move(OnSelect), std::move(OnUpdate), std::move(callback));
    }

    void Add(const T& item) {
        Change([&](std::vector<T>& entries) { entries.push_back(item); });
    }
    /// Removes the first entry that equals `item`.
    void Remove(const T& item) {
        Change([&](std::vector<T>& entries) {
            const auto found = std::find(entries.begin(), entries.end(), item);
            if (found != entries.end()) entries.erase(found);
        });
    }

    /// The next two functions scroll to an entry within this many seconds. If there is no such entry, the
    /// first one throws, and the second one only logs an error.
    void LocateRenderItemAtTarget(const T& target, float seconds) {
        m_Dlist->LocateRenderItemAtTarget(target, seconds);
    }
    void LocateRenderItemAtTargetTwo(const T& target, float seconds) {
        m_Dlist->LocateRenderItemAtIndex(engine::Payload(target), seconds);
    }

    /// Shows the entries of m_dataList. Does nothing until InitRendererList() has created the item views.
    void RefreshUI() {
        if (!m_Dlist || !m_Dlist->HasInited()) return;
        m_Dlist->SetDataProvider(m_dataList);
        // Fit the items to the current width of the list.
        m_Dlist->ReScaleItem();
        OnRefreshUI();
    }
    /// Updates the list after the entries that it currently shows have changed. They aren't always those of
    /// m_dataList.
    void RefreshUI_NoSort() { m_Dlist->RefreshDataProvider(); }
    /// A subclass that overrides this has to call the base version.
    void OnEnabled() override { RefreshUI(); }

    BOOST_DESCRIBE_CLASS(ScrollViewPanel, (MetaCore::BaseXRBehaviour), (), (m_Dlist, m_Item), ())

protected:
    virtual void OnRefreshUI() {}

    std::shared_ptr<DataList<T>> m_dataList = std::make_shared<DataList<T>>();
    engine::Ref<Renderer> m_Dlist;
    engine::Ref<engine::SceneObject> m_Item;

private:
    /// Applies `edit` to the entries that the list currently shows, then refreshes the list. These entries
    /// aren't always those of m_dataList.
    template <typename Edit>
    void Change(Edit&& edit) {
        const auto shown = std::dynamic_pointer_cast<DataList<T>>(m_Dlist->GetDataProvider());
        if (shown) edit(shown->entries);
        m_Dlist->RefreshDataProvider();
    }
};

}  // namespace Telvo::Zuzi::QEL::UI
