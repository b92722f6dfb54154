#pragma once

#include <vector>

#include "client/avatar/kit/Singletons.h"
#include "engine/base/Log.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/layout/Groups.h"
#include "engine/ui/widgets/Toggle.h"

namespace LOM::Ivra {

/// A short list of items to choose from. Creates the items from a template, and reuses hidden items.
template <typename T>
class ItemObjectManager : public InnerClassSingleton<T> {
public:
    using SceneObject = engine::SceneObject;

    virtual ~ItemObjectManager() = default;

    virtual void SetParent(engine::Transform* parent) { m_parent = parent; }
    /// Makes room for `lenght` items. Never shrinks the list.
    virtual void SetItemLenght(int32_t lenght) {
        if (static_cast<size_t>(lenght) > m_allItem.size()) m_allItem.resize(static_cast<size_t>(lenght));
    }
    virtual SceneObject* CreateObject(int32_t index) {
        SceneObject* item = engine::Instantiate(m_prefab->Root(), m_parent ? &m_parent->Owner() : nullptr);
        item->Transform().SetLocalPosition({});
        item->Transform().SetLocalScale(engine::Vector3::One());
        item->SetActive(true);
        // Make room in `m_allItem`.
        SetItemLenght(index + 1);
        m_allItem[static_cast<size_t>(index)] = item;
        return item;
    }
    /// Called for each item that ShowItem() shows. Derived classes can fill the item here.
    virtual void Item(int32_t /*index*/) {}
    virtual void ShowItem(int32_t length) = 0;

protected:
    explicit ItemObjectManager(int32_t count = 0) : m_count(count) {}

    engine::Asset<engine::Template> m_prefab;
    engine::Ref<engine::Transform> m_parent;
    std::vector<engine::Ref<SceneObject>> m_allItem;
    /// Number of items that are shown.
    int32_t m_count;
};

/// One toggle of a list. It can't be clicked while it's on, so that the same choice isn't reported twice.
class ToggleItem {
public:
    using Action = engine::Delegate<void(bool)>;

    ToggleItem(engine::ui::Toggle* toggle, int32_t index, Action action);
    virtual ~ToggleItem();
    ToggleItem(const ToggleItem&) = delete;

    bool IsOn() const { return m_toggle->IsOn(); }
    void SetIsOn(bool value) { m_toggle->SetIsOn(value); }
    void SetIsOnWithoutNotify(bool value);
    /// Makes the toggle interactable. Derived classes define their own SetData(), which also shows the data.
    template <typename Data>
    void SetData(const Data&) {
        m_toggle->SetInteractable(true);
    }
    virtual void SetActive(bool value) { m_toggle->Owner().SetActive(value); }
    virtual void OnValueChanged(bool value);

protected:
    engine::Ref<engine::ui::Toggle> m_toggle;
    int32_t m_index;
    Action m_action;

private:
    engine::Delegate<void(bool)> m_listener;
};

template <typename C>
C* ComponentOf(const engine::Transform* object) {
    return object ? object->Owner().GetComponent<C>().Get() : nullptr;
}

/// A grid of toggles, of which one is on, in a panel that is resized to fit them. `R` is the class of the
/// items: ToggleItem or a class derived from it.
template <typename T, typename R>
class ToggleItemManager : public ItemObjectManager<T> {
    using Base = ItemObjectManager<T>;

public:
    using typename Base::SceneObject;

    void SetParent(engine::Transform* parent) override {
        Base::SetParent(parent);
        m_grid = ComponentOf<engine::ui::GridLayout>(parent);
        m_group = ComponentOf<engine::ui::ToggleGroup>(parent);
    }
    virtual void SetParent(engine::RectangleTransform* parent, ToggleItem::Action action) {
        SetParent(parent);
        m_itemAction = std::move(action);
    }
    void SetItemLenght(int32_t lenght) override {
        Base::SetItemLenght(lenght);
        if (static_cast<size_t>(lenght) > m_allItemObj.size())
            m_allItemObj.resize(static_cast<size_t>(lenght));
    }
    SceneObject* CreateObject(int32_t index) override {
        SceneObject* item = Base::CreateObject(index);
        CreateItem(*item, index);
        return item;
    }
    /// Adds the new object's toggle to the group. Derived classes also create the `R` for the item and store
    /// it in m_allItemObj.
    virtual engine::Maybe<engine::ui::Toggle> CreateItem(SceneObject& obj, int32_t /*index*/) {
        const auto toggle = obj.template GetComponent<engine::ui::Toggle>();
        if (toggle) toggle->SetGroup(m_group.Get());
        return toggle;
    }
    /// Shows the first `length` items and hides the others. `m_allItem` has the items' scene objects,
    /// `m_allItemObj` the `R` that controls each of them.
    void ShowItem(int32_t length) override {
        SetItemLenght(length);
        for (int32_t i = 0; i < std::max(this->m_count, length); ++i) {
            const auto index = static_cast<size_t>(i);
            const bool wasShown = i < this->m_count;
            const bool isShown = i < length;
            // Create the item if it doesn't exist yet, or if it was destroyed together with its panel.
            const bool isMissing = !this->m_allItem[index];
            if (isMissing) {
                if (isShown) CreateObject(i);
            } else if (m_allItemObj[index] && isShown != wasShown) {
                m_allItemObj[index]->SetActive(isShown);
            }
            // Let the derived class fill the item.
            if (isShown) this->Item(i);
        }
        this->m_count = length;
        SetGrid(length);
    }
    /// Resizes the panel to fit `childCount` items.
    virtual void SetGrid(int32_t childCount);

protected:
    using Base::Base;

    engine::Ref<engine::ui::GridLayout> m_grid;
    engine::Ref<engine::ui::ToggleGroup> m_group;
    ToggleItem::Action m_itemAction;
    /// The `R` of each object in `m_allItem`, with the same index. Null if the derived class creates none.
    std::vector<std::unique_ptr<R>> m_allItemObj;
};

/// Resizes the panel to fit `childCount` items. The panel of a flexible grid keeps its size.
template <typename T, typename R>
void ToggleItemManager<T, R>::SetGrid(int32_t childCount) {
    using engine::ui::GridConstraint;
    if (!m_grid) return;
    const engine::ui::GridLayout& grid = *m_grid;
    if (grid.constraint == GridConstraint::Flexible) {
        engine::LogWarning("{0}的约束为：Flexibl！", grid.Owner().Name());
        return;
    }

    // With a fixed number of rows, the grid grows by columns, and the other way round. The last column or row
    // may be incomplete, so round up.
    const int32_t itemsPerLine = std::max(grid.constraintCount, 1);
    const auto lines = static_cast<float>((childCount + itemsPerLine - 1) / itemsPerLine);
    const bool growsByColumns = grid.constraint == GridConstraint::FixedRowCount;

    engine::RectangleTransform& panel = *engine::RectangleTransform::Of(grid.Owner());
    engine::Vector2 size = panel.Size();
    if (growsByColumns)
        size.x =
            grid.cellSize.x * lines + grid.spacing.x * (lines - 1) + grid.padding.left + grid.padding.right;
    else
        size.y =
            grid.cellSize.y * lines + grid.spacing.y * (lines - 1) + grid.padding.top + grid.padding.bottom;
    panel.SetSize(size);
}

}  // namespace LOM::Ivra
