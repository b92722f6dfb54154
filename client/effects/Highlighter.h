#pragma once

#include <vector>

#include "engine/render/Material.h"
#include "engine/render/Renderer.h"

namespace TelvoVR::HighlightRendering {

/// Makes an object and all its children glow, either steadily or flashing.
///
/// Holds the settings and the materials for the glow. HighlighterFeature draws it.
class Highlighter : public engine::Component {
public:
    /// Where the glow appears. An object's hidden part is the part behind other objects.
    enum class Mode {
        /// Around the whole object.
        HighlightAll,
        /// Around the visible part.
        HighlightVisible,
        /// Around the hidden part.
        HighlightHidden,
        /// Around the whole object. The glow also covers the hidden part.
        HighlightAndSilhouette,
        /// Around the hidden part. The glow also covers this part.
        SilhouetteOnly
    };
    BOOST_DESCRIBE_NESTED_ENUM(Mode, HighlightAll, HighlightVisible, HighlightHidden, HighlightAndSilhouette,
                               SilhouetteOnly)
    enum class HighlighterType { NormalShader, Postprocessing };
    BOOST_DESCRIBE_NESTED_ENUM(HighlighterType, NormalShader, Postprocessing)

    // --- Settings. `Glow` and `HType` have no effect. Stored settings may still contain them.
    bool Glow = true;
    Mode HighlightMode = Mode::HighlightAll;
    float mHighlighterRange = 1, mLightPower = 1, mHighlighterPower = 1;
    engine::Colour mColor{1, 1, 1, 1};
    HighlighterType HType = HighlighterType::NormalShader;

    void On();
    /// Turns the glow off. If it was flashing, it flashes again after the next On().
    void Off() { mIsPlaying = false; }
    /// Makes the glow rise and fall once every `time` seconds.
    void FlashOn(float time);
    /// Turns the glow off, not only the flashing.
    void FlashOff();
    bool IsPlaying() const { return mIsPlaying; }

    // The setters below take effect in the next frame.
    const engine::Colour& HighlighterColor() const { return mColor; }
    void SetHighlighterColor(const engine::Colour& value) { mColor = value, mNeedUpdate = true; }
    float LightPower() const { return mLightPower; }
    void SetLightPower(float value) { mLightPower = value, mNeedUpdate = true; }
    float HighlighterRange() const { return mHighlighterRange; }
    void SetHighlighterRange(float value) { mHighlighterRange = value, mNeedUpdate = true; }
    float HighlighterPower() const { return mHighlighterPower; }
    void SetHighlighterPower(float value) { mHighlighterPower = value, mNeedUpdate = true; }

    /// Creates the materials, and finds the renderers of the object and its children. Renderers that are
    /// added later don't glow.
    void Init();

    const engine::Asset<engine::Material>& GlowMaterial() const { return m_glowMaterial; }
    const engine::Asset<engine::Material>& GlowMaskMaterial() const { return m_glowMaskMaterial; }
    const std::vector<engine::Ref<engine::Renderer>>& Renderers() const { return mRenderers; }
    /// Returns all enabled highlighters.
    static const std::vector<Highlighter*>& AllEnabled();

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
    void UpdateMaterials();

    /// Strength of the glow: 0 is invisible, 1 is the full glow.
    float mAlphaPercent = 1;
    /// Duration of one flash, and the time since the current flash began, in seconds.
    float mFlashTime = 0, mPastTime = 0;
    bool mFlashOn = false;
    /// Whether the materials don't have the current settings yet.
    bool mNeedUpdate = false;
    /// Whether the object glows, steadily or flashing.
    bool mIsPlaying = false;
    engine::Asset<engine::Material> m_glowMaskMaterial, m_glowMaterial;
    std::vector<engine::Ref<engine::Renderer>> mRenderers;
};

/// Turns on the Highlighter of its object when the component starts.
class HightLightOn : public engine::Component {
public:
    void OnStarted() override;
    BOOST_DESCRIBE_CLASS(HightLightOn, (engine::Component), (), (), ())
};

/// Makes the Highlighter of its object flash once every two seconds, as soon as the component starts.
class FlashOn : public engine::Component {
public:
    void OnStarted() override;
    BOOST_DESCRIBE_CLASS(FlashOn, (engine::Component), (), (), ())
};

}  // namespace TelvoVR::HighlightRendering
