#pragma once

#include "client/facade/scene/ChooseEnvironment.h"
#include "client/facade/tools/DeveloperTools.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

/// The scene "Tools": shows what the developers' tools have written, and the environment that is chosen.
class ToolsPage : public engine::Component {
public:
    engine::Ref<ChooseEnvironment> chooser;
    /// Entry number 1 switches the first of the environments on, and so forth; one is on at a time.
    std::vector<engine::Ref<engine::SceneObject>> entries, environments;
    /// Show the tools' pictures, in the order in which they are made.
    std::vector<engine::Ref<engine::ui::RawImage>> pictures;
    engine::Ref<ProcessVideo> film;
    engine::Ref<engine::ui::RawImage> frame;
    engine::Ref<engine::ui::Label> written;
    /// Shows all files that the tools have written.
    engine::Ref<engine::ui::Button> folder;

    void OnCreated() override;
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ToolsPage, (engine::Component),
                         (chooser, entries, environments, pictures, film, frame, written, folder), (), ())

private:
    int32_t m_written = 0;
};
