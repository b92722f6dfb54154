#pragma once

#include "engine/base/Vector.h"
#include "engine/render/Material.h"
#include "engine/render/Texture.h"

namespace engine {

class Mesh;

/// Makes `target` the texture that is drawn into, with or without its depth buffer. `layer`: where to draw in
/// a texture array.
void BindTarget(const RenderTexture& target, bool depth, int layer = 0);
/// Makes `target` the texture that is drawn into, with the depth buffer of another texture of the same size.
void BindTarget(const RenderTexture& target, const RenderTexture& depth);
/// Binds the texture and clears its colour, its depth, or both.
void ClearTarget(const RenderTexture& target, bool colour, bool depth, Colour value, int layer = 0);

/// Draws over the whole target, or over `area` of it (in pixels), with a pass of the material. `source`
/// becomes the shader's main texture. There is no depth test and no culling; the pass decides how colours are
/// blended.
void DrawFullScreen(const Texture* source, const RenderTexture& target, const Material& material,
                    int pass = 0, const Rectangle* area = nullptr);
/// Returns a material that copies its main texture unchanged.
const Material& BlitMaterial();
/// Returns a material that copies its main texture and smooths jagged edges (anti-aliasing). `scaled`: true
/// if texture and target differ in size.
const Material& AntiAliasingMaterial(bool scaled);
/// Draws `world` with anti-aliasing, and the UI over it. The pixels get the layout that
/// WindowPicture::combine requires.
void DrawWorldAndUi(const Texture* world, const Asset<RenderTexture>& ui, const RenderTexture& target);
/// Returns the material that calculates the light in deferred shading.
const Material& DeferredLightMaterial();

/// Draws the material over the whole bound target. Unlike DrawFullScreen(), this uses the depth test of the
/// material's pass. Used for the sky and for deferred shading.
void DrawBackground(const Material& material, const Texture* source = nullptr);

/// Draws a sub-mesh into the bound target immediately, without a draw list. Draws nothing if the pass doesn't
/// compile, or the mesh lacks the sub-mesh or some of its vertices.
void DrawMeshNow(const Mesh& mesh, const Matrix& worldMatrix, const Material& material, size_t subMesh,
                 int pass);

/// Returns a new number for PreparedMaterial::Prepare() at each call.
uint64_t NextFrameNumber();

}  // namespace engine
