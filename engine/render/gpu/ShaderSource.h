#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "engine/render/ShaderValues.h"
#include "engine/render/gpu/GpuState.h"

namespace engine {

class Material;

/// A compiled shader program, and the values, images and buffers that it needs.
struct Program {
    Program() = default;
    Program(const Program&) = delete;
    ~Program();

    struct Uniform {
        PropertyName name;
        int location;
        uint32_t type;
        int count;
        /// The texture unit; -1 if the uniform isn't a texture.
        int unit;
        /// The uniform's current numbers, so that equal ones aren't uploaded again.
        mutable std::vector<float> uploaded;
    };
    /// An image or buffer that a compute shader uses, and its binding as written in the shader's text.
    struct Binding {
        PropertyName name;
        uint32_t binding;
    };

    uint32_t name = 0;
    std::vector<Uniform> uniforms;
    std::vector<Binding> images, buffers;
};

/// A setting in a shader's @state line: a number, or the name of the shader value that contains the number.
struct StateValue {
    float number = 0;
    PropertyName name;
};

struct ShaderPass {
    std::string name;
    StateValue cull{2, {}}, write{1, {}}, test{4, {}}, source{1, {}}, destination{0, {}};
    /// Source text of the stages: either `vertex` and `fragment`, or only `compute`.
    std::string vertex, fragment, compute;

    /// The pass's program for one combination of keywords; see ShaderSource::KeywordBits().
    struct Variant {
        uint32_t keywordBits;
        std::unique_ptr<Program> program;  // null if it didn't compile
    };
    std::vector<Variant> variants;
};

/// The content of a shader file, and the programs that were compiled from it.
struct ShaderSource {
    std::string name, file;
    int queue = 2000;
    std::map<std::string, std::string, std::less<>> tags;
    ShaderValues defaults;
    /// A value that is stored with each drawn object, so that objects with different values can share a draw
    /// call. `index`: where its numbers begin in InstanceData::values.
    struct InstanceValue {
        PropertyName name;
        ShaderValues::Kind kind;
        int index;
    };
    std::vector<InstanceValue> instanceValues;
    PropertyName mainTexture{"_MainTex"};
    std::vector<PropertyName> keywords;
    std::vector<ShaderPass> passes;
    /// Names of the shader's file and of those that it includes. Compilers' logs refer to them by index.
    std::vector<std::string> files;
    /// True if a pass has failed to compile.
    bool failed = false;

    /// Returns a bit for each keyword that is on: those of the material, and _SHADOWLESS if
    /// `sceneHasNoShadows` is true.
    uint32_t KeywordBits(const Material& material, bool sceneHasNoShadows) const;
    /// Writes an object's instance values to `numbers`: those from its property block `block`, which may be
    /// null, and the shader's defaults for all others. Returns false if the block also has values that aren't
    /// instance values: the object then can't share a draw call with objects that have other blocks.
    bool WriteInstanceValues(const ShaderValues* block, float* numbers) const;
    /// Returns a pass's program for the keywords from KeywordBits(), and compiles it at the first call.
    /// Returns null if it doesn't compile; the error is logged once.
    Program* ProgramFor(size_t passIndex, uint32_t keywordBits);
};

/// The keyword bit for meshes with bones, in addition to those of the shader's own keywords.
constexpr uint32_t SkinnedKeyword = 1u << 31;

/// Bindings of the uniform blocks in every program.
constexpr uint32_t CameraBlockBinding = 0, BonesBlockBinding = 1;

/// Reads a shader from the text of its file. `include` returns the text of an included file from the same
/// folder, and throws if there is none.
std::unique_ptr<ShaderSource> ParseShader(std::string_view text, const std::string& file,
                                          const std::function<std::string(const std::string&)>& include);

/// Returns the folder with the shader files.
std::string ShaderFolder();

}  // namespace engine
