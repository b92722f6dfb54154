#include "client/venue/MakeTransparent.h"

void MakeTransparent(engine::Material& material) {
    constexpr int SourceAlpha = 5, OneMinusSourceAlpha = 10, Transparent = 3000, TransparentMode = 3;
    material.SetTag("RenderType", "Transparent");
    material.SetInteger("_SrcBlend", SourceAlpha);
    material.SetInteger("_DstBlend", OneMinusSourceAlpha);
    material.SetInteger("_ZWrite", 0);
    material.SetInteger("_Mode", TransparentMode);
    material.DisableKeyword("_ALPHATEST_ON");
    material.DisableKeyword("_ALPHAPREMULTIPLY_ON");
    material.EnableKeyword("_ALPHABLEND_ON");
    material.SetRenderQueue(Transparent);
}
