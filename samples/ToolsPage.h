#pragma once

#include "client/facade/scene/ChooseEnvironment.h"
#include "client/facade/tools/DeveloperTools.h"
#include "engine/ui/widgets/Image.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

/// The page in the scene "Tools": shows the pictures that the developer tools have written, and the
/// environment that the user has chosen, such as night or day.
class ToolsPage : public engine::Component {
public:
    engine::Ref<ChooseEnvironment> chooser;
    /// `entries`: the list from which the user chooses an environment. Each entry activates the environment
    /// with the same index in `environments`, and deactivates the others.
    std::vector<engine::Ref<engine::SceneObject>> entries, environments;
    /// UI images for the pictures that the developer tools have written, in the order of their creation.
    std::vector<engine::Ref<engine::ui::RawImage>> pictures;
    engine::Ref<ProcessVideo> film;
    engine::Ref<engine::ui::RawImage> frame;
    engine::Ref<engine::ui::Label> written;
    /// Opens the folder with all files that the developer tools have written.
    engine::Ref<engine::ui::Button> folder;

    void OnCreated() override;
    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(ToolsPage, (engine::Component),
                         (chooser, entries, environments, pictures, film, frame, written, folder), (), ())

private:
    /// Number of written video frames that the page shows.
    int32_t m_written = 0;
};
