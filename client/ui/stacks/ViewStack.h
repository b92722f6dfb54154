#pragma once

#include <utility>
#include <vector>

#include "client/ui/BaseUI.h"

namespace Telvo::Zuzi::QEL::UI {

using Protocol::BaseUI;

/// A list of views in the order in which they were opened. It may contain views that have been destroyed.
class ViewStack {
public:
    bool Empty() const { return m_views.empty(); }
    size_t Count() const { return m_views.size(); }
    bool Has(const BaseUI& view) const;
    /// Returns the view that was opened last; null if there is none or it has been destroyed.
    BaseUI* Top() const { return m_views.empty() ? nullptr : m_views.back().Get(); }
    const std::vector<engine::Ref<BaseUI>>& All() const { return m_views; }

    void Push(BaseUI& view) { m_views.emplace_back(&view); }
    void Pop() { m_views.pop_back(); }
    /// Removes all entries of this view. Returns false if there are none.
    bool Remove(const BaseUI& view);
    /// Removes destroyed views from the top of the stack until the top view is one that still exists. Returns
    /// whether any have been removed.
    bool RemoveDestroyedTops();
    void RemoveDestroyed();
    /// Empties the list and returns its views, so that the caller can close them. If closing a view makes
    /// other code open a new one, the new view stays in the list.
    std::vector<engine::Ref<BaseUI>> TakeAll() { return std::exchange(m_views, {}); }

    /// Moves the view into `layer`, in front of the layer's other views, and activates it. Keeps the view's
    /// local position.
    static void Show(BaseUI& view, const engine::Ref<engine::Transform>& layer);
    static void Hide(BaseUI& view) { view.Owner().SetActive(false); }

private:
    std::vector<engine::Ref<BaseUI>> m_views;
};

}  // namespace Telvo::Zuzi::QEL::UI
