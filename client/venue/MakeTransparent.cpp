#include "client/venue/MakeTransparent.h"

void MakeTransparent(engine::Material& material) {
    // The numbers that shaders and materials use for blend factors, render queues and blend modes.
    constexpr int SourceAlpha = 5, OneMinusSourceAlpha = 10;
    constexpr int TransparentQueue = 3000;
    constexpr int TransparentMode = 3;
    constexpr int Off = 0;

    material.SetTag("RenderType", "Transparent");
    material.SetInteger("_SrcBlend", SourceAlpha);
    material.SetInteger("_DstBlend", OneMinusSourceAlpha);
    material.SetInteger("_ZWrite", Off);
    material.SetInteger("_Mode", TransparentMode);
    material.DisableKeyword("_ALPHATEST_ON");
    material.DisableKeyword("_ALPHAPREMULTIPLY_ON");
    material.EnableKeyword("_ALPHABLEND_ON");
    material.SetRenderQueue(TransparentQueue);
}
