#include "samples/EffectsPage.h"

#include <algorithm>
#include <bit>
#include <map>

#include "client/effects/HizHardwareOcclusionCulling.h"
#include "client/effects/PictureFeatures.h"
#include "client/effects/ProcessingManager.h"
#include "engine/base/Log.h"
#include "engine/render/Drawing.h"
#include "engine/render/Shapes.h"
#include "engine/ui/Theme.h"
#include "engine/ui/widgets/Image.h"

using namespace engine;
using TelvoVR::HighlightRendering::Highlighter;

namespace {

/// Prefix in the names of the five buttons for kinds of glow.
constexpr std::string_view GlowPrefix = "Glow";

}  // namespace

void EffectsPage::OnStarted() {
    // Turn logging off. Usually the client's start-up does that, but this scene opens without the start-up.
    Logger::Shared().SetEnabled(false);
    // Let the camera draw the effects that the buttons switch.
    PipelineSettings::SetCurrent(pipeline);
    CameraPipelineData::GetOrAdd(*Camera::Main()).postProcessing = true;

    for (MeshRenderer* thing : stage->GetComponentsBelow<MeshRenderer>()) {
        if (!thing->Mesh()) thing->SetMesh(thing->Owner().Name() == "Ball" ? shapes::Ball() : shapes::Cube());
    }

    // Move the object to the layer that gets the outline. The outline's setting stores this layer as a mask
    // with one bit.
    const int outlinedLayer = std::countr_zero(outline->settings.layer.value);
    for (Renderer* part : outlined->GetComponentsBelow<Renderer>()) part->Owner().SetLayer(outlinedLayer);
    // Occlusion culling can hide these boxes.
    for (Renderer* box : boxes->GetComponentsBelow<Renderer>()) m_boxes.emplace_back(box);

    // Show the view from above in the UI image.
    mapCamera->target = Asset<RenderTexture>::Make(640, 400);
    map->GetComponentBelow<ui::RawImage>(/*withInactive=*/true)->SetPicture(mapCamera->target);
    for (ui::Button* button : buttons->GetComponentsBelow<ui::Button>()) {
        const std::string name = button->Owner().Name();
        button->onClick += {this, [this, name] { Press(name); }};
    }
    Apply();
}

void EffectsPage::OnDestroyed() {
    // Turn off the effects that would also change other scenes.
    HizHardwareOcclusionCulling::Instance().SetHizData(nullptr);
    ProcessingManager::Instance().OpenProcessing = false;
}

/// Turns the effect of the button `name` on or off.
void EffectsPage::Press(const std::string& name) {
    const bool turnsOn = !m_on.contains(name);
    // Only one kind of glow can be on at a time.
    if (name.starts_with(GlowPrefix))
        std::erase_if(m_on, [](const std::string& other) { return other.starts_with(GlowPrefix); });
    if (turnsOn)
        m_on.insert(name);
    else
        m_on.erase(name);
    Apply();
}

/// Turns on the effects whose buttons are on, and all others off.
void EffectsPage::Apply() {
    const auto isOn = [&](const char* name) { return m_on.contains(name); };

    // Effects of the pipeline
    for (const std::unique_ptr<RenderFeature>& feature : pipeline->features) {
        if (buttons->Find(feature->name)) feature->active = isOn(feature->name.c_str());
        // "Copy" shows the texture that the depth effect makes, so it needs that effect too. With
        // `CoverCamera`, the effect would draw over the frame instead of making the texture.
        if (auto* depth = dynamic_cast<DepthFeature*>(feature.get())) {
            depth->active = isOn("Depth") || isOn("Copy");
            depth->setting.CoverCamera = !isOn("Copy");
        }
    }

    // Effects of components. Bloom and fog also need `OpenProcessing`.
    ProcessingManager::Instance().OpenProcessing = isOn("Bloom") || isOn("Fog");
    outline->settings.isActive = {.value = isOn("Outline"), .overrides = true};
    brightness->SetEnabled(isOn("Brightness"));
    const auto glow =
        std::ranges::find_if(m_on, [](const std::string& name) { return name.starts_with(GlowPrefix); });
    Glow(glow == m_on.end() ? "" : glow->substr(GlowPrefix.size()));
    SetCulling(isOn("Boxes"));
    for (ui::Button* button : buttons->GetComponentsBelow<ui::Button>()) ShowState(*button);
}

/// Colours a button to show whether its effect is on.
void EffectsPage::ShowState(ui::Button& button) const {
    const ui::Theme& theme = ui::Theme::Current();
    const bool isOn = m_on.contains(button.Owner().Name());
    button.GetComponent<ui::Image>()->SetColour(theme.FindColour(isOn ? "accent" : "sunken"));
    button.Owner().GetComponentBelow<ui::Label>()->SetColour(theme.FindColour(isOn ? "onAccent" : "ink"));
}

/// Turns on a kind of glow, or turns the glow off if `mode` is empty.
void EffectsPage::Glow(const std::string& mode) const {
    using Mode = Highlighter::Mode;
    static const std::map<std::string, Mode> modes{{"All", Mode::HighlightAll},
                                                   {"Visible", Mode::HighlightVisible},
                                                   {"Hidden", Mode::HighlightHidden},
                                                   {"Both", Mode::HighlightAndSilhouette},
                                                   {"Silhouette", Mode::SilhouetteOnly}};
    if (mode.empty()) {
        glowing->Off();
        return;
    }

    glowing->HighlightMode = modes.at(mode);
    // Setting any value makes a highlighter that is already on apply the new mode.
    glowing->SetHighlighterPower(glowing->HighlighterPower());
    glowing->On();
}

/// Turns occlusion culling on or off: hiding the boxes that the camera can't see behind a wall.
void EffectsPage::SetCulling(bool isOn) {
    HizHardwareOcclusionCulling& culling = HizHardwareOcclusionCulling::Instance();
    const bool isUnchanged = isOn == culling.IsEnable();
    if (isUnchanged) return;
    // The map shows the boxes from above, so that the user sees which ones are hidden.
    map->SetActive(isOn);
    mapCamera->SetEnabled(isOn);
    // Occlusion culling uses the depth of the previous frame. So draw every frame, even if the application
    // has no visible window.
    render::DrawEveryFrame(isOn);
    if (!isOn) {
        for (const auto& box : m_boxes) box->SetEnabled(true);
        culling.SetHizData(nullptr);
        return;
    }

    // Culling shows or hides a whole cluster. Here, each box is one.
    const auto data = std::make_shared<HiZdata>();
    for (const auto& box : m_boxes) {
        const Bounds bounds = box->WorldBounds();
        const Vector3 &half = bounds.extents, &centre = bounds.centre;
        data->m_clusters.push_back({{half.x, half.y, half.z}, {centre.x, centre.y, centre.z}});
    }
    data->m_clustersCount = static_cast<int32_t>(m_boxes.size());
    culling.SetHizData(data);
}

/// While occlusion culling is on, shows only the boxes that it has found visible in the last frame.
void EffectsPage::OnFrame() {
    const HizHardwareOcclusionCulling& culling = HizHardwareOcclusionCulling::Instance();
    // There is no result yet if the count is 0.
    if (!culling.IsEnable() || culling.VisiableCount() == 0) return;

    // The result lists the indices of the visible boxes.
    std::vector<bool> isVisible(m_boxes.size());
    for (int32_t i = 0; i < culling.VisiableCount(); ++i)
        isVisible.at(culling.Result().at(static_cast<size_t>(i))) = true;
    for (size_t i = 0; i < isVisible.size(); ++i) m_boxes[i]->SetEnabled(isVisible[i]);
    count->SetText(Format("看得见 {0} / {1}", culling.VisiableCount(), m_boxes.size()));
}
