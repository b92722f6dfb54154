#pragma once

#include <functional>
#include <string>
#include <vector>

#include "client/framework/Singleton.h"
#include "engine/scene/Scenes.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::MetaEntrance {

class ChooseScene;

/// A button in the list of ChooseScene, with the name of a space.
class ChooseSceneItem : public engine::Component {
public:
    engine::Ref<engine::ui::Button> btn;
    int32_t id = 0;
    std::string space;
    engine::Ref<ChooseScene> chooseScene;

    void Init(int32_t index, const std::string& name);
    void OnClick();

    void OnStarted() override;

    BOOST_DESCRIBE_CLASS(ChooseSceneItem, (engine::Component), (btn, OnClick), (), ())
};

/// Lets the user choose a space, a place in the virtual world, from a list. Modules fill the list with Add().
class ChooseScene : public VR::Singleton2<ChooseScene> {
public:
    /// The parent of the buttons, and their template.
    engine::Ref<engine::SceneObject> content;
    engine::Asset<engine::Template> item;
    engine::Ref<engine::ui::Button> btnClose;
    std::function<void(int32_t index, const std::string& name)> onClick;
    std::vector<engine::Ref<ChooseSceneItem>> items;

    void Add(int32_t index, const std::string& name);
    void Clear();

    BOOST_DESCRIBE_CLASS(ChooseScene, (VR::Singleton2<ChooseScene>), (content, item, btnClose), (), ())
};

/// Shows and hides the shells of the left and the right controller, two objects that the scene sets. For
/// scripts.
class PlayerUI : public VR::Singleton2<PlayerUI> {
public:
    engine::Ref<engine::SceneObject> leftShellCount, rightShellCount;

    void SetShellConutActive(bool active);

    BOOST_DESCRIBE_CLASS(PlayerUI, (VR::Singleton2<PlayerUI>), (leftShellCount, rightShellCount), (), ())
};

}  // namespace Telvo::Zuzi::QEL::MetaEntrance
