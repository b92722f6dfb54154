#pragma once

#include "engine/base/Vector.h"
#include "engine/render/Material.h"
#include "engine/render/Texture.h"

namespace engine {

class Mesh;

/// Makes the texture the one that is drawn into, with its depth or without.
void BindTarget(const RenderTexture& target, bool depth, int layer = 0);
/// With the depth of another texture of its size.
void BindTarget(const RenderTexture& target, const RenderTexture& depth);
/// Binds it, too.
void ClearTarget(const RenderTexture& target, bool colour, bool depth, Colour value, int layer = 0);

/// Covers the target, or a part of it in pixels, through a pass of the material. The source becomes the
/// shader's main texture. No depth test and no culling; the pass says how it blends.
void DrawFullScreen(const Texture* source, const RenderTexture& target, const Material& material,
                    int pass = 0, const Rectangle* part = nullptr);
/// Draws a picture as it is.
const Material& CopyMaterial();
/// Draws a picture with smoother edges; `scaled` when it isn't as large as its target.
const Material& SmoothMaterial(bool scaled);
/// Does the same to the world and puts what stands before it on top, laid out as WindowPicture wants it.
void DrawJoined(const Texture* world, const Asset<RenderTexture>& front, const RenderTexture& target);
/// Lights surfaces that have waited for it.
const Material& LightMaterial();

/// Covers what is already bound, with the pass's own depth test: for the sky, and for light.
void DrawBackground(const Material& material, const Texture* source = nullptr);

/// One part of a mesh into what is bound, outside the draw list.
void DrawMeshNow(const Mesh& mesh, const Matrix& place, const Material& material, size_t subMesh, int pass);

/// For MaterialDraw::Prepare(): another one each time.
uint64_t NextFrameNumber();

}  // namespace engine
