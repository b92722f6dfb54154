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

std::vector<Highlighter*>& EnabledHighlighters() {
    // Never destroyed, because highlighters may still use it while the process exits.
    static std::vector<Highlighter*>& all = *new std::vector<Highlighter*>;
    return all;
}

Asset<Material> LoadMaterialCopy(const char* name) {
    const Asset<Material> shipped = engine::Resources::Load<Material>(name);
    if (!shipped) engine::LogError("Highlighter: there is no material {0}", name);
    return shipped ? Asset<Material>::Make(*shipped) : nullptr;
}

/// Values for the shaders' property _ZTest, which selects the depth test. They draw only the visible part of
/// an object, only its hidden part, or the whole object.
constexpr float InSight = 4, Hidden = 5, Whole = 8;

}  // namespace

const std::vector<Highlighter*>& Highlighter::AllEnabled() { return EnabledHighlighters(); }

void Highlighter::Init() {
    m_glowMaterial = LoadMaterialCopy("Materials/Glow");
    m_glowMaskMaterial = LoadMaterialCopy("Materials/GlowMask");

    mRenderers.clear();
    constexpr bool IncludeInactive = true;
    for (engine::Renderer* renderer : Owner().GetComponentsBelow<engine::Renderer>(IncludeInactive))
        mRenderers.emplace_back(renderer);

    // OnFrame() then passes the settings to the new materials.
    mNeedUpdate = true;
}

void Highlighter::OnEnabled() { EnabledHighlighters().push_back(this); }
void Highlighter::OnDisabled() { std::erase(EnabledHighlighters(), this); }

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
    // Reset the flash, so that the next On() shows the full glow.
    SetFlashLevel(1);
}

/// `level` is the strength of the glow, from 0 (invisible) to 1.
void Highlighter::SetFlashLevel(float level) {
    mAlphaPercent = level;
    if (m_glowMaterial) m_glowMaterial->SetFloat("_AplpaPrecent", level);
}

void Highlighter::OnFrame() {
    // Time since the current flash began.
    mPastTime += engine::FrameTime();
    if (mFlashOn) {
        // How much of the flash is over, from 0 to 1. The glow is strongest at 0.5, and stays there if the
        // flash has no duration. The limit is needed because a long frame may end after the flash.
        const float progress = mFlashTime > 0 ? std::min(mPastTime / mFlashTime, 1.0f) : 0.5f;
        SetFlashLevel(1 - std::abs(1 - 2 * progress));
    }

    if (mNeedUpdate) {
        mNeedUpdate = false;
        UpdateMaterials();
    }

    // When a flash is over, begin the next one.
    if (mPastTime >= mFlashTime) mPastTime = 0;
}

/// Passes the settings to the materials.
void Highlighter::UpdateMaterials() {
    if (!m_glowMaterial || !m_glowMaskMaterial) return;
    m_glowMaterial->SetFloat("_GlowStrength", mHighlighterPower);
    m_glowMaterial->SetFloat("_GlowRange", mHighlighterRange);
    m_glowMaterial->SetFloat("_LightPower", mLightPower);
    m_glowMaterial->SetColour("_GlowColor", mColor);

    // The glow is the blurred shape of one part of the object (`glowing`), and is left out over another part
    // (`bare`). "_ZTest" selects such a part: the whole object, only what's in sight, or only what's hidden.
    const auto setParts = [&](float bare, float glowing) {
        m_glowMaskMaterial->SetFloat("_ZTest", bare);
        m_glowMaterial->SetFloat("_ZTest", glowing);
    };
    switch (HighlightMode) {
        case Mode::HighlightAll:
            setParts(Whole, Whole);
            break;
        case Mode::HighlightVisible:
            setParts(Whole, InSight);
            break;
        case Mode::HighlightHidden:
            setParts(Whole, Hidden);
            break;
        case Mode::HighlightAndSilhouette:
            setParts(InSight, Whole);
            break;
        case Mode::SilhouetteOnly:
            setParts(InSight, Hidden);
            break;
    }
}

void HightLightOn::OnStarted() { GetComponent<Highlighter>()->On(); }
void FlashOn::OnStarted() {
    constexpr float SecondsPerFlash = 2;
    GetComponent<Highlighter>()->FlashOn(SecondsPerFlash);
}

}  // namespace TelvoVR::HighlightRendering
