#pragma once

#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Label.h"

// Two small views that scripts show around an update of their own.

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Says how much there is to load. In megabytes.
class HotfixTips : public engine::Component {
public:
    engine::Ref<engine::ui::TextGraphic> content;

    void Init(float updateSize, float totalSize);

    BOOST_DESCRIBE_CLASS(HotfixTips, (engine::Component), (content), (), ())
};

/// A bar from 0 to 1.
class HotFixLoading : public engine::Component {
public:
    engine::Ref<engine::ui::Image> process;

    void setProcess(float value) { process->SetFillAmount(value); }
    void OnCreated() override { setProcess(0); }

    BOOST_DESCRIBE_CLASS(HotFixLoading, (engine::Component), (process), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
