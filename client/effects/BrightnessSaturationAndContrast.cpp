#include "client/effects/BrightnessSaturationAndContrast.h"

#include "engine/base/Log.h"
#include "engine/render/Drawing.h"

void BrightnessBase::CheckResources() {
    if (!CheckSupport()) NotSupported();
}

bool BrightnessBase::CheckSupport() {
    if (engine::render::Running()) return true;
    engine::LogWarning("This platform does not support image effects.");
    return false;
}

/// Disables the component. Called if image effects aren't supported.
void BrightnessBase::NotSupported() { SetEnabled(false); }

engine::Asset<engine::Material> BrightnessBase::CheckShaderAndCreateMaterial(
    const engine::Asset<engine::Shader>& shader, engine::Asset<engine::Material> material) {
    if (!shader || !shader->Supported()) return nullptr;
    if (material && material->Shader() == shader) return material;
    return engine::Asset<engine::Material>::Make(shader);
}

void BrightnessSaturationAndContrast::Set(float newBrightness, float newSaturation, float newContrast) {
    brightness = newBrightness;
    saturation = newSaturation;
    contrast = newContrast;
}

/// Draws the changed frame `source` into `destination`.
void BrightnessSaturationAndContrast::OnImage(const engine::Asset<engine::RenderTexture>& source,
                                              const engine::Asset<engine::RenderTexture>& destination) {
    briSatConMaterial = CheckShaderAndCreateMaterial(briSatConShader, briSatConMaterial);
    if (!briSatConMaterial) {
        // Without the shader, show the frame as it is.
        engine::DrawTexture(source, destination);
        return;
    }

    briSatConMaterial->SetFloat("_Brightness", brightness);
    briSatConMaterial->SetFloat("_Saturation", saturation);
    briSatConMaterial->SetFloat("_Contrast", contrast);
    engine::DrawTexture(source, destination, *briSatConMaterial);
}
