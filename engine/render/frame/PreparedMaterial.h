#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/render/Material.h"
#include "engine/render/gpu/ShaderSource.h"

namespace engine {

class Mesh;

/// A material prepared for drawing: its shader, passes and values are looked up once per frame, not for each
/// draw call.
struct PreparedMaterial {
    /// Returns the PreparedMaterial of a material, and creates it at the first call.
    static const std::shared_ptr<PreparedMaterial>& GetOrCreate(const Material& material);
    /// Returns the PreparedMaterial of a material, with everything up to date for this frame. `frame` comes
    /// from NextFrameNumber(). Cheap after the first call in a frame.
    static PreparedMaterial& Prepare(const Material& material, uint64_t frame) {
        PreparedMaterial* preparedMaterial = material.m_memory.prepared.get();
        return preparedMaterial && preparedMaterial->frame == frame ? *preparedMaterial
                                                                    : PrepareAnew(material, frame);
    }

    /// A shader pass, compiled either for plain or for skinned meshes. `sources`: for each of its uniforms,
    /// where the value comes from.
    struct Pass {
        enum class From : uint8_t { Material, Global, Default, Nowhere };
        struct Source {
            From from;
            uint32_t entry;
            /// The value's numbers, if they can be uploaded directly; null if they need a conversion.
            const float* directNumbers;
            int count;
        };

        /// The PreparedMaterial that the pass belongs to.
        const PreparedMaterial* preparedMaterial = nullptr;
        Program* program = nullptr;
        bool compiled = false;
        std::vector<Source> sources;
        uint32_t materialLayout = UINT32_MAX, globalLayout = UINT32_MAX;
        RenderState state;
    };
    /// What a DrawList needs to draw plain or skinned meshes with the material. Valid for one frame.
    struct FramePasses {
        uint64_t frame = 0;
        /// The shader's first pass, which draws the camera's view. If it doesn't work, that of the fallback
        /// material.
        Pass* picture = nullptr;
        /// Pass that writes the G-buffer for deferred shading. Null if the material doesn't use deferred
        /// shading.
        Pass* surface = nullptr;
        /// Pass for shadow maps. Null if the material casts no shadows. If several materials have equal
        /// shadow passes, this is the pass of the first of them.
        Pass* shadow = nullptr;
        /// Pass that writes depth before the object itself is drawn, so that only the nearest layer of a
        /// transparent object is visible. Null for most materials.
        Pass* depth = nullptr;
        /// The material's part of the sort keys; see DrawList::SortKeyPart().
        uint64_t pictureOrder = 0, shadowOrder = 0;
        /// The last item with this material. Further objects join its draw call if they have the same `mesh`
        /// and the same `batchKey`, a number made of distance step, views and mirroring. `item`: the item's
        /// index in VisibleSet::Items(). `chainEnd`: the last entry of the item's chain; see
        /// FrameData::AddToChain().
        ///
        /// `last` has one such item for even and one for odd distance steps (see DrawList::DistanceStep()),
        /// because neighbouring objects often lie in successive steps.
        struct Last {
            const Mesh* mesh = nullptr;
            uint32_t batchKey = 0, item = 0, chainEnd = UINT32_MAX;
        } last[2];
    };

    /// Null once the material is destroyed.
    const Material* material = nullptr;
    FramePasses plainPasses, skinnedPasses;
    uint64_t frame = 0;
    const Shader* shader = nullptr;
    uint32_t keywordVersion = 0, keywords = 0;
    /// The material's Version() when the render states were last read from its values.
    uint32_t version = 0;
    /// Identifies the material in sort keys.
    uint32_t sortNumber = 0;
    int queue = 2000;
    int shadowPass = -1, surfacePass = -1, depthPass = -1;
    /// True for deferred shading: the pass "Surface" is drawn instead of the first one. See
    /// GpuLimits::deferredShading.
    bool isDeferred = false;
    /// `madeWithoutShadows`: the value of `sceneHasNoShadows` when `passes` was created. `allowsDeferred`:
    /// the value of GpuLimits::deferredShading at that time.
    bool madeWithoutShadows = false, allowsDeferred = false;
    /// For each pass of the shader, the variant for plain meshes and the one for skinned meshes.
    std::vector<std::array<Pass, 2>> passes;

    FramePasses& PassesFor(bool skinned) { return skinned ? skinnedPasses : plainPasses; }

    /// True if the scene has no sun, or its sun casts no shadows. Shaders with the keyword _SHADOWLESS then
    /// don't read the shadow map. Don't change this while a frame is being drawn: materials would delete the
    /// passes that the frame still uses.
    static inline bool sceneHasNoShadows = false;

private:
    static PreparedMaterial& PrepareAnew(const Material& material, uint64_t frame);
    void CreatePasses();
    void UpdateStates();
};

/// Returns true if a material with these values can use deferred shading. It can't if it emits light, has a
/// colour above 1, or is both metallic and soft: the G-buffer's format in GBuffer.glsl has no room for
/// these.
bool CanBeDeferred(const ShaderValues& values);

void CompilePass(const PreparedMaterial& preparedMaterial, size_t pass, bool skinned,
                 PreparedMaterial::Pass& preparedPass);
/// Returns a pass with its compiled program. Returns null if there is no such pass or it doesn't compile.
inline PreparedMaterial::Pass* PreparePass(PreparedMaterial& preparedMaterial, size_t pass, bool skinned) {
    if (pass >= preparedMaterial.passes.size()) return nullptr;
    PreparedMaterial::Pass& preparedPass = preparedMaterial.passes[pass][skinned ? 1 : 0];
    if (!preparedPass.compiled) CompilePass(preparedMaterial, pass, skinned, preparedPass);
    return preparedPass.program ? &preparedPass : nullptr;
}

/// Uploads the values that a program needs. Each one comes from `block`, which may be null, or else from the
/// material, the globals, or the shader's defaults.
///
/// `before`: the pass whose values the program has at the moment, or null. Values that `preparedPass` and
/// `before` both take from the globals, or both from the defaults, aren't uploaded again. So pass null if
/// `before` was used with a block, or if the globals have changed since.
void UploadValues(PreparedMaterial::Pass& preparedPass, const ShaderValues* block,
                  const PreparedMaterial::Pass* before = nullptr);
/// Uploads a block's values and keeps all other values that the program has.
void UploadBlock(const PreparedMaterial::Pass& preparedPass, const ShaderValues& block);
void BindTexture(const PreparedMaterial::Pass& preparedPass, PropertyName name, const Texture* texture);

}  // namespace engine
