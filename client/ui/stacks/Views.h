#pragma once

#include <utility>
#include <vector>

#include "client/ui/BaseUI.h"

namespace Telvo::Zuzi::QEL::UI {

using Protocol::BaseUI;

/// Views in the order in which they were opened. Some may have been destroyed by others.
class Views {
public:
    bool Empty() const { return m_views.empty(); }
    size_t Count() const { return m_views.size(); }
    bool Has(const BaseUI& view) const;
    /// The one opened last; none when that was destroyed.
    BaseUI* Top() const { return m_views.empty() ? nullptr : m_views.back().Get(); }
    const std::vector<engine::Ref<BaseUI>>& All() const { return m_views; }

    void Push(BaseUI& view) { m_views.emplace_back(&view); }
    void Pop() { m_views.pop_back(); }
    /// Wherever it stands, as often as it does. False when it isn't there.
    bool Remove(const BaseUI& view);
    /// Takes away what was destroyed, from the top down to the first that wasn't. True when there was any.
    bool DropDeadTops();
    void DropDead();
    /// All, for closing them: whoever hears of the end of one may open another, which stays.
    std::vector<engine::Ref<BaseUI>> TakeAll() { return std::exchange(m_views, {}); }

    /// Puts it on top of its layer and makes it active. Keeps its place within the layer.
    static void Show(BaseUI& view, const engine::Ref<engine::Transform>& layer);
    static void Hide(BaseUI& view) { view.Owner().SetActive(false); }

private:
    std::vector<engine::Ref<BaseUI>> m_views;
};

}  // namespace Telvo::Zuzi::QEL::UI
