#pragma once

#include <optional>

#include "client/core/BaseXRBehaviour.h"
#include "client/ui/list/DynamicRect.h"
#include "engine/base/Delegate.h"
#include "engine/scene/Payload.h"

namespace Telvo::Zuzi::QEL::UI {

/// Base class of the item views of a DynamicInfinityListRenderer. There are only as many item views as fit
/// into the viewport, so each of them shows different entries over time:
///
///     class FriendItem : public DynamicInfinityItem {
///         void OnRenderer() override { name->SetText((*GetData<std::shared_ptr<Friend>>())->name); }
///         void OnPointerClick(PointerData&) override { OnSelectHandler(*this); }
///     };
class DynamicInfinityItem : public MetaCore::BaseXRBehaviour {
public:
    using Handler = engine::Delegate<void(DynamicInfinityItem&)>;

    /// Subclasses call this when the user chooses the item.
    Handler OnSelectHandler;
    /// Called after each SetData().
    Handler OnUpdateDataHandler;
    /// Free for use by subclasses. This class never changes it.
    bool Initialized = false;

    /// Returns the position of the entry that this view shows. Empty while the view is hidden because there
    /// is no entry for it.
    const std::optional<DynamicRect>& DRect() const { return mDRect; }
    void SetDRect(std::optional<DynamicRect> rect);

    /// Shows another entry, which the subclass draws in OnRenderer(). Does nothing if `data` is empty, which
    /// stands for a null pointer in the list.
    void SetData(const engine::Payload& data);
    const engine::Payload& GetData() const { return mData; }
    /// Returns a pointer to the entry or, for numbers, a std::optional. Null or empty if the entry is of
    /// another type than T.
    template <typename T>
    auto GetData() const {
        return mData.Get<T>();
    }

    /// Shows the entry that GetData() returns. Subclasses override this.
    virtual void OnRenderer() {}

    BOOST_DESCRIBE_CLASS(DynamicInfinityItem, (MetaCore::BaseXRBehaviour), (), (), ())

private:
    std::optional<DynamicRect> mDRect;
    engine::Payload mData;
};

}  // namespace Telvo::Zuzi::QEL::UI
