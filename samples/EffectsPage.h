#pragma once

#include <set>

#include "client/effects/BrightnessSaturationAndContrast.h"
#include "client/effects/Highlighter.h"
#include "client/effects/TargetLayerOutline.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

/// The page in the scene "Effects": a button for each rendering effect that venues can use.
class EffectsPage : public engine::Component {
public:
    /// Settings that contain all effects. Each effect has the name of the button that switches it.
    engine::Asset<engine::PipelineSettings> pipeline;
    /// Parent of the buttons. Each button is named after the effect that it switches.
    engine::Ref<engine::SceneObject> buttons;
    engine::Ref<TelvoVR::HighlightRendering::Highlighter> glowing;
    engine::Ref<engine::Volume<OutlineVolume>> outline;
    /// The object with an outline. OnStarted() moves it to the layer that `outline` applies to.
    engine::Ref<engine::SceneObject> outlined;
    engine::Ref<BrightnessSaturationAndContrast> brightness;
    /// Parent of the scenery. OnStarted() gives each renderer without a mesh a ball if its name is "Ball", or
    /// else a cube.
    engine::Ref<engine::SceneObject> stage;
    /// The next four fields demonstrate occlusion culling. `boxes`: parent of the objects that a wall may
    /// hide. `map`: UI image with a view of the objects from above, which `mapCamera` renders. `count`: label
    /// with the number of visible objects.
    engine::Ref<engine::SceneObject> boxes, map;
    engine::Ref<engine::Camera> mapCamera;
    engine::Ref<engine::ui::Label> count;

    void OnStarted() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(EffectsPage, (engine::Component),
                         (pipeline, buttons, glowing, outline, outlined, brightness, stage, boxes, map,
                          mapCamera, count),
                         (), ())

private:
    void Press(const std::string& name);
    void Apply();
    void ShowState(engine::ui::Button& button) const;
    void Glow(const std::string& mode) const;
    void SetCulling(bool isOn);

    /// Names of the buttons whose effects are on.
    std::set<std::string> m_on;
    std::vector<engine::Ref<engine::Renderer>> m_boxes;
};
