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

/// A compiled program and what it wants to be given.
struct Program {
    Program() = default;
    Program(const Program&) = delete;
    ~Program();

    struct Uniform {
        PropertyName name;
        int location;
        uint32_t type;
        int count;
        /// The place where a texture is bound; -1 for numbers.
        int unit;
        /// The numbers that the program has, so that nothing is said twice.
        mutable std::vector<float> given;
    };
    /// What a compute stage writes, at the place that its text names.
    struct Binding {
        PropertyName name;
        uint32_t place;
    };

    uint32_t name = 0;
    std::vector<Uniform> uniforms;
    std::vector<Binding> images, buffers;
};

/// A number in a shader's state line, or the name of the value that holds it.
struct StateValue {
    float number = 0;
    PropertyName name;
};

struct ShaderPass {
    std::string name;
    StateValue cull{2, {}}, write{1, {}}, test{4, {}}, source{1, {}}, destination{0, {}};
    /// Either the first two or the last.
    std::string vertex, fragment, compute;

    struct Variant {
        uint32_t keywords;
        std::unique_ptr<Program> program;  // none when it didn't compile
    };
    std::vector<Variant> variants;
};

/// What a shader file says, and what was compiled of it.
struct ShaderSource {
    std::string name, file;
    int queue = 2000;
    std::map<std::string, std::string, std::less<>> tags;
    ShaderValues defaults;
    /// Values that travel with each drawn object, so that many objects are one draw: where each stands among
    /// the four numbers of an instance.
    struct InstanceValue {
        PropertyName name;
        ShaderValues::Kind kind;
        int place;
    };
    std::vector<InstanceValue> instanceValues;
    PropertyName mainTexture{"_MainTex"};
    std::vector<PropertyName> keywords;
    std::vector<ShaderPass> passes;
    /// By the numbers that compilers put into their logs.
    std::vector<std::string> files;
    bool failed = false;

    /// A bit for each keyword that the material has on, and for _SHADOWLESS when the scene is.
    uint32_t KeywordsOf(const Material& material, bool shadowless) const;
    /// Writes the four numbers of an object whose renderer has this block, and answers whether they say all
    /// that the block does.
    bool WriteInstance(const ShaderValues* block, float* numbers) const;
    /// None when it doesn't compile, which is logged once.
    Program* Use(size_t pass, uint32_t keywords);
};

/// Set beside the keywords' bits for meshes that bones move.
constexpr uint32_t SkinnedKeyword = 1u << 31;

/// Uniform blocks stand at these places in every program.
constexpr uint32_t CameraBlockPlace = 0, BonesBlockPlace = 1;

/// `include` gives the text of a file beside the shader; it throws when there is none.
std::unique_ptr<ShaderSource> ParseShader(std::string_view text, const std::string& file,
                                          const std::function<std::string(const std::string&)>& include);

/// Where shader files are found.
std::string ShaderFolder();

}  // namespace engine
