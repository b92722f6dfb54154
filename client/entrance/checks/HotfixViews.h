#pragma once

#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Label.h"

// Two small views for scripts that update the client's downloaded content themselves.

namespace Telvo::Zuzi::QEL::MetaEntrance {

/// Asks whether to download an update of the client's content. Shows the update's total size, and how much of
/// it still has to be downloaded, both in megabytes.
class HotfixTips : public engine::Component {
public:
    engine::Ref<engine::ui::TextGraphic> content;

    void Init(float updateSize, float totalSize);

    BOOST_DESCRIBE_CLASS(HotfixTips, (engine::Component), (content), (), ())
};

/// A progress bar for values from 0 to 1.
class HotFixLoading : public engine::Component {
public:
    engine::Ref<engine::ui::Image> process;

    void setProcess(float value) { process->SetFillAmount(value); }
    void OnCreated() override { setProcess(0); }

    BOOST_DESCRIBE_CLASS(HotFixLoading, (engine::Component), (process), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
