#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/render/Material.h"
#include "engine/render/gpu/ShaderSource.h"

namespace engine {

class Mesh;

/// A material as the drawing code needs it: looked up once a frame, not once a draw.
struct MaterialDraw {
    /// The material's record, made when there is none yet.
    static const std::shared_ptr<MaterialDraw>& Of(const Material& material);
    /// The same, brought up to date: cheap after the first call in a frame.
    static MaterialDraw& Prepare(const Material& material, uint64_t frame) {
        MaterialDraw* draw = material.m_memory.draw.get();
        return draw && draw->frame == frame ? *draw : PrepareAnew(material, frame);
    }

    /// A pass of the shader for one kind of mesh, and where each of its values comes from.
    struct Use {
        enum class From : uint8_t { Material, Global, Default, Nowhere };
        struct Source {
            From from;
            uint32_t entry;
            /// The numbers, where they can be handed over as they are.
            const float* plain;
            int count;
        };

        /// Whose use it is.
        const MaterialDraw* draw = nullptr;
        Program* program = nullptr;
        bool known = false;
        std::vector<Source> sources;
        uint32_t materialLayout = UINT32_MAX, globalLayout = UINT32_MAX;
        RenderState state;
    };
    /// What a draw list needs for one kind of mesh, good for one frame.
    struct Ready {
        uint64_t frame = 0;
        Use* picture = nullptr;
        /// Leaves what it is made of, to be lit later. None when it has to be drawn lit.
        Use* surface = nullptr;
        /// None when it throws none. May be another material's that throws the same.
        Use* shadow = nullptr;
        /// Hides what is behind it in the same thing before the picture is drawn. None for most.
        Use* depth = nullptr;
        /// The material's part of what decides the order; see DrawList.
        uint64_t pictureOrder = 0, shadowOrder = 0;
        /// The last item with a mesh of a single part, which an equal object joins, and the end of its row.
        /// One each for odd and even steps of distance, since neighbours often stand on both sides of such a
        /// step.
        struct Last {
            const Mesh* mesh = nullptr;
            uint32_t likeness = 0, item = 0, end = UINT32_MAX;
        } last[2];
    };

    /// None once the material is gone.
    const Material* material = nullptr;
    Ready ready[2];
    uint64_t frame = 0;
    const Shader* shader = nullptr;
    uint32_t keywordVersion = 0, keywords = 0;
    /// Of the material's values when the states were read.
    uint32_t version = 0;
    uint32_t number = 0;
    int queue = 2000;
    int shadowPass = -1, surfacePass = -1, depthPass = -1;
    /// The pass Surface takes the place of the first one; see GpuLimits::lightsPictures.
    bool waitsForLight = false;
    /// As it was when the uses were made, and as GpuLimits::lightsPictures was.
    bool usesShadowless = false, couldWait = false;
    /// By pass, and for each the plain and the skinned kind.
    std::vector<std::array<Use, 2>> uses;

    /// Whether the scene's sun throws none. Then shaders that know the keyword _SHADOWLESS don't look for
    /// them; not to be changed while a frame is drawn.
    static inline bool shadowless = false;

private:
    static MaterialDraw& PrepareAnew(const Material& material, uint64_t frame);
};

/// Whether the values fit into SurfaceNumbers.glsl. Light of its own doesn't, nor do colours beyond white,
/// and metal that is soft.
bool MayWaitForLight(const ShaderValues& values);

void CompilePass(const MaterialDraw& draw, size_t pass, bool skinned, MaterialDraw::Use& use);
/// The pass with its program, or none when it doesn't compile.
inline MaterialDraw::Use* PreparePass(MaterialDraw& draw, size_t pass, bool skinned) {
    if (pass >= draw.uses.size()) return nullptr;
    MaterialDraw::Use& use = draw.uses[pass][skinned ? 1 : 0];
    if (!use.known) CompilePass(draw, pass, skinned, use);
    return use.program ? &use : nullptr;
}

/// Hands a program its values: of the block, else of the material, else global, else the shader's own.
/// `before` is the use whose values alone it has had since the globals last changed, if there is one.
void GiveValues(MaterialDraw::Use& use, const ShaderValues* block, const MaterialDraw::Use* before = nullptr);
/// Puts the block's values over those that the program has.
void GiveBlock(const MaterialDraw::Use& use, const ShaderValues& block);
void GiveTexture(const MaterialDraw::Use& use, PropertyName name, const Texture* texture);

}  // namespace engine
