#pragma once

#include <optional>

#include "client/core/BaseXRBehaviour.h"
#include "client/ui/list/DynamicRect.h"
#include "engine/base/Delegate.h"
#include "engine/scene/Payload.h"

namespace Telvo::Zuzi::QEL::UI {

/// The base of the views that a DynamicInfinityListRenderer shows its entries with. There are only as many as
/// fit into sight, so one view shows many entries in turn:
///
///     class FriendItem : public DynamicInfinityItem {
///         void OnRenderer() override { name->SetText((*GetData<std::shared_ptr<Friend>>())->name); }
///         void OnPointerClick(PointerData&) override { OnSelectHandler(*this); }
///     };
class DynamicInfinityItem : public MetaCore::BaseXRBehaviour {
public:
    using Handler = engine::Delegate<void(DynamicInfinityItem&)>;

    /// To be called when the item is chosen.
    Handler OnSelectHandler;
    /// Called after each SetData().
    Handler OnUpdateDataHandler;
    /// For item classes.
    bool Initialized = false;

    /// The place that it shows; none while it is at rest, and hidden.
    const std::optional<DynamicRect>& DRect() const { return mDRect; }
    void SetDRect(std::optional<DynamicRect> place);

    /// An empty one changes nothing.
    void SetData(const engine::Payload& data);
    const engine::Payload& GetData() const { return mData; }
    /// To be used like a pointer; none when the entry is of another kind.
    template <typename T>
    auto GetData() const {
        return mData.Get<T>();
    }

    /// Draws the entry.
    virtual void OnRenderer() {}

    BOOST_DESCRIBE_CLASS(DynamicInfinityItem, (MetaCore::BaseXRBehaviour), (), (), ())

private:
    std::optional<DynamicRect> mDRect;
    engine::Payload mData;
};

}  // namespace Telvo::Zuzi::QEL::UI
