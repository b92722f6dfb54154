#pragma once

#include "engine/scene/SceneObject.h"

namespace Telvo::Zuzi::QEL::UI {

BOOST_DEFINE_ENUM_CLASS(SelectedType, None, One, Multiple)

/// Settings for the item classes of a list. The list itself doesn't use them.
class ListDataRenderPersistence : public engine::Component {
public:
    engine::Ref<engine::SceneObject> itemClass;
    SelectedType selectedType = SelectedType::None;
    int maxSelected = 99999;

    BOOST_DESCRIBE_CLASS(ListDataRenderPersistence, (engine::Component),
                         (itemClass, selectedType, maxSelected), (), ())
};

}  // namespace Telvo::Zuzi::QEL::UI
