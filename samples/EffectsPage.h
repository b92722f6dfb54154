#pragma once

#include <set>

#include "client/effects/BrightnessSaturationAndContrast.h"
#include "client/effects/Highlighter.h"
#include "client/effects/TargetLayerOutline.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/Selectable.h"

/// The scene "Effects": a switch for each effect that the drawing of venues knows.
class EffectsPage : public engine::Component {
public:
    /// Holds the effects, each under its name.
    engine::Asset<engine::PipelineSettings> pipeline;
    /// Their names are what they turn on and off.
    engine::Ref<engine::SceneObject> buttons;
    engine::Ref<TelvoVR::HighlightRendering::Highlighter> glowing;
    engine::Ref<engine::Volume<OutlineVolume>> outline;
    /// Moves to the layer that gets a line.
    engine::Ref<engine::SceneObject> outlined;
    engine::Ref<BrightnessSaturationAndContrast> brightness;
    /// Gets its shapes here: "Ball" is round, all else without a mesh a box.
    engine::Ref<engine::SceneObject> stage;
    /// What may stand behind the wall; a view of it from above; and how many of it are in sight.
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
    void ShowOn(engine::ui::Button& button) const;
    void Glow(const std::string& mode) const;
    void HideBoxes(bool hides);

    std::set<std::string> m_on;
    std::vector<engine::Ref<engine::Renderer>> m_boxes;
};
