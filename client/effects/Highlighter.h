#pragma once

#include <vector>

#include "engine/render/Material.h"
#include "engine/render/Renderer.h"

namespace TelvoVR::HighlightRendering {

/// Makes an object and all below it glow: steadily, or rising and falling.
///
/// Keeps the glow's looks in two materials of its own, with which HighlighterFeature draws it.
class Highlighter : public engine::Component {
public:
    /// Where the glow lies: around all of the thing, around what is in sight of it or around what is hidden;
    /// and with a silhouette, over what is hidden as well.
    enum class Mode {
        HighlightAll,
        HighlightVisible,
        HighlightHidden,
        HighlightAndSilhouette,
        SilhouetteOnly
    };
    BOOST_DESCRIBE_NESTED_ENUM(Mode, HighlightAll, HighlightVisible, HighlightHidden, HighlightAndSilhouette,
                               SilhouetteOnly)
    enum class HighlighterType { NormalShader, Postprocessing };
    BOOST_DESCRIBE_NESTED_ENUM(HighlighterType, NormalShader, Postprocessing)

    // --- Settings
    bool Glow = true;
    Mode HighlightMode = Mode::HighlightAll;
    float mHighlighterRange = 1, mLightPower = 1, mHighlighterPower = 1;
    engine::Colour mColor{1, 1, 1, 1};
    HighlighterType HType = HighlighterType::NormalShader;

    void On();
    void Off() { mIsPlaying = false; }
    /// Rises and falls once in `time` seconds.
    void FlashOn(float time);
    void FlashOff();
    bool IsPlaying() const { return mIsPlaying; }

    // Changes show from the next frame on.
    const engine::Colour& HighlighterColor() const { return mColor; }
    void SetHighlighterColor(const engine::Colour& value) { mColor = value, mNeedUpdate = true; }
    float LightPower() const { return mLightPower; }
    void SetLightPower(float value) { mLightPower = value, mNeedUpdate = true; }
    float HighlighterRange() const { return mHighlighterRange; }
    void SetHighlighterRange(float value) { mHighlighterRange = value, mNeedUpdate = true; }
    float HighlighterPower() const { return mHighlighterPower; }
    void SetHighlighterPower(float value) { mHighlighterPower = value, mNeedUpdate = true; }

    /// Takes its materials, and the renderers as they are now.
    void Init();

    const engine::Asset<engine::Material>& GlowMaterial() const { return m_glowMaterial; }
    const engine::Asset<engine::Material>& GlowMaskMaterial() const { return m_glowMaskMaterial; }
    const std::vector<engine::Ref<engine::Renderer>>& Renderers() const { return mRenderers; }
    /// All that are enabled.
    static const std::vector<Highlighter*>& Enabled();

    void OnCreated() override { Init(); }
    void OnEnabled() override;
    void OnDisabled() override;
    void OnFrame() override;
    void OnDestroyed() override;

    BOOST_DESCRIBE_CLASS(Highlighter, (engine::Component),
                         (Glow, HighlightMode, mHighlighterRange, mLightPower, mHighlighterPower, mColor,
                          HType, On, Off, FlashOn, FlashOff),
                         (), ())

private:
    void SetFlashLevel(float level);
    void WriteMaterials();

    float mAlphaPercent = 1, mFlashTime = 0, mPastTime = 0;
    bool mFlashOn = false, mNeedUpdate = false, mIsPlaying = false;
    engine::Asset<engine::Material> m_glowMaskMaterial, m_glowMaterial;
    std::vector<engine::Ref<engine::Renderer>> mRenderers;
};

/// Highlights its object from the start.
class HightLightOn : public engine::Component {
public:
    void OnStarted() override;
    BOOST_DESCRIBE_CLASS(HightLightOn, (engine::Component), (), (), ())
};

/// Highlights its object from the start, rising and falling every two seconds.
class FlashOn : public engine::Component {
public:
    void OnStarted() override;
    BOOST_DESCRIBE_CLASS(FlashOn, (engine::Component), (), (), ())
};

}  // namespace TelvoVR::HighlightRendering
