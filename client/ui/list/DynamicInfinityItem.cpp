#include "client/ui/list/DynamicInfinityItem.h"

namespace Telvo::Zuzi::QEL::UI {

void DynamicInfinityItem::SetDRect(std::optional<DynamicRect> rect) {
    mDRect = rect;
    Owner().SetActive(rect.has_value());
}

void DynamicInfinityItem::SetData(const engine::Payload& data) {
    if (data.Empty()) return;
    mData = data;
    OnRenderer();
    OnUpdateDataHandler(*this);
}

}  // namespace Telvo::Zuzi::QEL::UI
