#include "client/effects/Highlighter.h"

#include <algorithm>
#include <cmath>

#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"

namespace TelvoVR::HighlightRendering {

using engine::Asset;
using engine::Material;

namespace {

std::vector<Highlighter*>& All() {
    static std::vector<Highlighter*>& all = *new std::vector<Highlighter*>;
    return all;
}

Asset<Material> CopyOf(const char* name) {
    const Asset<Material> shipped = engine::Resources::Load<Material>(name);
    if (!shipped) engine::LogError("Highlighter: there is no material {0}", name);
    return shipped ? Asset<Material>::Make(*shipped) : nullptr;
}

/// Which part of a thing is drawn, as depth tests are numbered.
constexpr float InSight = 4, Hidden = 5, Whole = 8;

}  // namespace

const std::vector<Highlighter*>& Highlighter::Enabled() { return All(); }

void Highlighter::Init() {
    m_glowMaterial = CopyOf("Materials/Glow");
    m_glowMaskMaterial = CopyOf("Materials/GlowMask");
    mRenderers.clear();
    for (engine::Renderer* renderer : Owner().GetComponentsBelow<engine::Renderer>(true))
        mRenderers.emplace_back(renderer);
    mNeedUpdate = true;
}

void Highlighter::OnEnabled() { All().push_back(this); }
void Highlighter::OnDisabled() { std::erase(All(), this); }

void Highlighter::OnDestroyed() {
    m_glowMaterial.Destroy();
    m_glowMaskMaterial.Destroy();
}

void Highlighter::On() {
    if (mIsPlaying) return;
    mIsPlaying = mNeedUpdate = true;
}

void Highlighter::FlashOn(float time) {
    On();
    mFlashOn = true;
    mFlashTime = time;
}

void Highlighter::FlashOff() {
    mIsPlaying = mFlashOn = false;
    mFlashTime = 0;
    // Whoever highlights it next wants all of the light.
    SetFlashLevel(1);
}

void Highlighter::SetFlashLevel(float level) {
    mAlphaPercent = level;
    if (m_glowMaterial) m_glowMaterial->SetFloat("_AplpaPrecent", level);
}

void Highlighter::OnFrame() {
    mPastTime += engine::FrameTime();
    // A long frame may go beyond the end.
    const float part = mFlashTime > 0 ? std::min(mPastTime / mFlashTime, 1.0f) : 0.5f;
    if (mFlashOn) SetFlashLevel(1 - std::abs(1 - 2 * part));
    if (std::exchange(mNeedUpdate, false)) WriteMaterials();
    if (mPastTime >= mFlashTime) mPastTime = 0;
}

void Highlighter::WriteMaterials() {
    if (!m_glowMaterial || !m_glowMaskMaterial) return;
    m_glowMaterial->SetFloat("_GlowStrength", mHighlighterPower);
    m_glowMaterial->SetFloat("_GlowRange", mHighlighterRange);
    m_glowMaterial->SetFloat("_LightPower", mLightPower);
    m_glowMaterial->SetColour("_GlowColor", mColor);
    const auto draw = [&](float mask, float glow) {
        m_glowMaskMaterial->SetFloat("_ZTest", mask);
        m_glowMaterial->SetFloat("_ZTest", glow);
    };
    switch (HighlightMode) {
        case Mode::HighlightAll:
            return draw(Whole, Whole);
        case Mode::HighlightVisible:
            return draw(Whole, InSight);
        case Mode::HighlightHidden:
            return draw(Whole, Hidden);
        case Mode::HighlightAndSilhouette:
            return draw(InSight, Whole);
        case Mode::SilhouetteOnly:
            return draw(InSight, Hidden);
    }
}

void HightLightOn::OnStarted() { GetComponent<Highlighter>()->On(); }
void FlashOn::OnStarted() { GetComponent<Highlighter>()->FlashOn(2); }

}  // namespace TelvoVR::HighlightRendering
