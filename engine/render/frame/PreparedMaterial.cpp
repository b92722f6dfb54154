#include "engine/render/frame/PreparedMaterial.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuTexture.h"

namespace engine {

namespace {

using Kind = ShaderValues::Kind;
using Pass = PreparedMaterial::Pass;

/// Returns the number of a state, which the shader's file gives directly or as the name of a material's
/// value.
float Evaluate(const Material& material, const StateValue& value) {
    return value.name.Id() == 0 ? value.number : material.FloatOrDefault(value.name);
}

/// Returns the culling, depth and blend settings of a pass. The comment on class Shader explains the numbers.
RenderState StateOf(const Material& material, const ShaderPass& pass) {
    const auto number = [&](const StateValue& value) {
        return static_cast<uint8_t>(Evaluate(material, value));
    };
    return {.cull = number(pass.cull),
            .depthWrite = number(pass.write) != 0,
            .depthTest = number(pass.test),
            .blendSource = number(pass.source),
            .blendDestination = number(pass.destination)};
}

/// Returns true if a pass with this state draws opaque surfaces: it writes and tests depth, and doesn't
/// blend.
bool IsOpaque(const RenderState& state) {
    // The comment on class Shader explains the numbers.
    constexpr uint8_t LessOrEqual = 4, One = 1, Zero = 0;
    return state.depthWrite && state.depthTest == LessOrEqual && state.blendSource == One &&
           state.blendDestination == Zero;
}

void BindTexture(const Program::Uniform& uniform, const Texture* texture) {
    const GpuTexture& gpu = GpuTexture::Prepare(texture);
    gpuState.BindTexture(uniform.unit, gpu.target, gpu.name);
}

/// Returns false if the uniform has these numbers already and needs no upload. Otherwise, remembers them.
/// `Components`: number of floats in an element.
template <size_t Components>
bool StoreIfChanged(const Program::Uniform& uniform, const float* numbers, GLsizei count) {
    constexpr size_t ElementSize = Components * sizeof(float);
    const size_t bytes = static_cast<size_t>(count) * ElementSize;
    float* uploaded = uniform.uploaded.data();
    // The first comparison has a fixed size, so it needs no function call.
    if (std::memcmp(uploaded, numbers, ElementSize) == 0 &&
        (count == 1 || std::memcmp(uploaded, numbers, bytes) == 0))
        return false;
    std::memcpy(uploaded, numbers, bytes);
    return true;
}

void UploadFloats(const Program::Uniform& uniform, const float* numbers, GLsizei count) {
    if (StoreIfChanged<1>(uniform, numbers, count)) gl.Uniform1fv(uniform.location, count, numbers);
}

void UploadVector4s(const Program::Uniform& uniform, const float* numbers, GLsizei count) {
    if (StoreIfChanged<4>(uniform, numbers, count)) gl.Uniform4fv(uniform.location, count, numbers);
}

/// Returns a number of a value as a float. Integers are stored as the bits of a float.
float ToFloat(const float* number, Kind kind) {
    return kind == Kind::Integer ? static_cast<float>(std::bit_cast<int32_t>(*number)) : *number;
}

/// Uploads a value to a uniform with two, three or four components.
void UploadVectors(const Program::Uniform& uniform, const float* numbers, GLsizei count, Kind kind) {
    float wide[4];
    if (kind == Kind::Float || kind == Kind::Integer) {
        // If a vector gets a single number, this becomes the first component. The others are 0.
        wide[0] = ToFloat(numbers, kind);
        wide[1] = wide[2] = wide[3] = 0;
        numbers = wide;
        count = 1;
    }
    // Arrays of vectors are stored with four numbers for each vector. OpenGL can only read such an array as
    // vec4s, so the smaller types get just the first vector.
    switch (uniform.type) {
        case GL_FLOAT_VEC4:
            UploadVector4s(uniform, numbers, count);
            break;
        case GL_FLOAT_VEC3:
            gl.Uniform3fv(uniform.location, 1, numbers);
            break;
        default:
            gl.Uniform2fv(uniform.location, 1, numbers);
            break;
    }
}

/// Uploads a value, and converts it to the uniform's type if necessary.
void UploadNumbers(const Program::Uniform& uniform, const ShaderValues& values,
                   const ShaderValues::Entry& entry) {
    const float* numbers = values.Numbers(entry);
    const auto count =
        static_cast<GLsizei>(std::min<uint32_t>(entry.count, static_cast<uint32_t>(uniform.count)));
    switch (uniform.type) {
        case GL_FLOAT:
            if (entry.kind == Kind::Float) {
                UploadFloats(uniform, numbers, count);
            } else {
                const float converted = ToFloat(numbers, entry.kind);
                UploadFloats(uniform, &converted, 1);
            }
            break;
        case GL_INT:
        case GL_BOOL: {
            const int32_t converted = entry.kind == Kind::Integer ? std::bit_cast<int32_t>(*numbers)
                                                                  : static_cast<int32_t>(*numbers);
            gl.Uniform1iv(uniform.location, 1, &converted);
            break;
        }
        case GL_FLOAT_MAT4:
            if (entry.kind == Kind::Matrix) gl.UniformMatrix4fv(uniform.location, count, GL_FALSE, numbers);
            break;
        default:
            UploadVectors(uniform, numbers, count, entry.kind);
            break;
    }
}

/// Uploads a number or binds a texture. Does nothing if the uniform needs the other of the two.
void UploadValue(const Program::Uniform& uniform, const ShaderValues& values,
                 const ShaderValues::Entry& entry) {
    const bool isTexture = entry.kind == Kind::Texture;
    const bool needsTexture = uniform.unit >= 0;
    if (isTexture != needsTexture) return;

    if (isTexture)
        BindTexture(uniform, values.TextureOf(entry).Get());
    else
        UploadNumbers(uniform, values, entry);
}

/// Sets a uniform to 0 because no value is defined for it anywhere. Otherwise, it would keep the value of the
/// last material that used the program.
void UploadZero(const Program::Uniform& uniform) {
    constexpr float Zeros[16] = {};
    constexpr int32_t Zero = 0;
    switch (uniform.type) {
        case GL_FLOAT:
            UploadFloats(uniform, Zeros, 1);
            break;
        case GL_INT:
        case GL_BOOL:
            gl.Uniform1iv(uniform.location, 1, &Zero);
            break;
        case GL_FLOAT_MAT4:
            gl.UniformMatrix4fv(uniform.location, 1, GL_FALSE, Zeros);
            break;
        default:
            UploadVectors(uniform, Zeros, 1, Kind::Vector);
            break;
    }
}

/// Returns true if the value needs no conversion for the uniform.
bool NeedsNoConversion(const Program::Uniform& uniform, Kind kind) {
    return (uniform.type == GL_FLOAT && kind == Kind::Float) ||
           (uniform.type == GL_FLOAT_VEC4 && kind == Kind::Vector);
}

/// Finds out where a uniform gets its value: from the material, else from the globals, else from the shader's
/// defaults.
Pass::Source FindSource(const Material& material, const Shader& shader, const Program::Uniform& uniform) {
    const std::pair<Pass::From, const ShaderValues*> sources[] = {{Pass::From::Material, &material},
                                                                  {Pass::From::Global, &ShaderGlobals()},
                                                                  {Pass::From::Default, &shader.Defaults()}};
    for (const auto& [from, values] : sources) {
        const ShaderValues::Entry* entry = values->Find(uniform.name);
        if (!entry) continue;
        return {.from = from,
                .entry = static_cast<uint32_t>(entry - values->Entries().data()),
                .directNumbers = NeedsNoConversion(uniform, entry->kind) ? values->Numbers(*entry) : nullptr,
                .count = std::min(static_cast<int>(entry->count), uniform.count)};
    }
    return {.from = Pass::From::Nowhere, .entry = 0, .directNumbers = nullptr, .count = 0};
}

/// Finds the sources of all uniforms again, if values were added to or removed from the material or the
/// globals.
void UpdateSources(const Material& material, const Shader& shader, Pass& preparedPass) {
    const bool areUpToDate = preparedPass.materialLayout == material.LayoutVersion() &&
                             preparedPass.globalLayout == ShaderGlobals().LayoutVersion();
    if (areUpToDate) return;

    preparedPass.materialLayout = material.LayoutVersion();
    preparedPass.globalLayout = ShaderGlobals().LayoutVersion();
    preparedPass.sources.clear();
    for (const Program::Uniform& uniform : preparedPass.program->uniforms)
        preparedPass.sources.push_back(FindSource(material, shader, uniform));
}

/// Uploads a uniform's value from its source.
void UploadFromSource(const Program::Uniform& uniform, const Pass::Source& source, const Material& material,
                      const Shader& shader) {
    switch (source.from) {
        case Pass::From::Material:
            UploadValue(uniform, material, material.Entries()[source.entry]);
            break;
        case Pass::From::Global:
            UploadValue(uniform, ShaderGlobals(), ShaderGlobals().Entries()[source.entry]);
            break;
        case Pass::From::Default:
            UploadValue(uniform, shader.Defaults(), shader.Defaults().Entries()[source.entry]);
            break;
        case Pass::From::Nowhere:
            if (uniform.unit >= 0)
                BindTexture(uniform, /*texture=*/nullptr);
            else
                UploadZero(uniform);
            break;
    }
}

}  // namespace

Material::Memory::~Memory() {
    // DrawWorld may keep the PreparedMaterial a little longer than the material exists.
    if (prepared) prepared->material = nullptr;
}

const std::shared_ptr<PreparedMaterial>& PreparedMaterial::GetOrCreate(const Material& material) {
    std::shared_ptr<PreparedMaterial>& prepared = material.m_memory.prepared;
    if (!prepared) {
        static uint32_t count = 0;
        prepared = std::make_shared<PreparedMaterial>();
        prepared->sortNumber = ++count;
        prepared->material = &material;
    }
    return prepared;
}

/// Brings the PreparedMaterial of a material up to date for this frame.
PreparedMaterial& PreparedMaterial::PrepareAnew(const Material& material, uint64_t frame) {
    PreparedMaterial& prepared = *GetOrCreate(material);
    prepared.frame = frame;
    const bool hasCurrentPasses = prepared.shader == material.Shader().Get() &&
                                  prepared.keywordVersion == material.m_keywordVersion &&
                                  prepared.madeWithoutShadows == sceneHasNoShadows &&
                                  prepared.allowsDeferred == Limits().deferredShading;
    if (!hasCurrentPasses) prepared.CreatePasses();
    prepared.queue = material.RenderQueue();
    if (prepared.version != material.Version()) prepared.UpdateStates();
    return prepared;
}

/// Creates the passes for the material's shader and keywords. Their programs are compiled later.
void PreparedMaterial::CreatePasses() {
    // Remember what the passes depend on. PrepareAnew() creates them again when one of these values changes.
    madeWithoutShadows = sceneHasNoShadows;
    allowsDeferred = Limits().deferredShading;
    shader = material->Shader().Get();
    keywordVersion = material->m_keywordVersion;
    passes.clear();
    version = UINT32_MAX;  // so that PrepareAnew() calls UpdateStates()
    if (!shader) return;

    keywords = shader->Source().KeywordBits(*material, sceneHasNoShadows);
    passes.resize(shader->Source().passes.size());
    shadowPass = shader->FindPass("Shadow");
    surfacePass = shader->FindPass("Surface");
    depthPass = shader->FindPass("Depth");
}

/// Reads the passes' culling, depth and blend settings from the material's values.
void PreparedMaterial::UpdateStates() {
    version = material->Version();
    for (size_t pass = 0; pass < passes.size(); ++pass) {
        const RenderState state = StateOf(*material, shader->Source().passes[pass]);
        // There is a variant for plain meshes and one for skinned meshes.
        for (Pass& variant : passes[pass]) {
            variant.preparedMaterial = this;
            variant.state = state;
        }
    }
    // Deferred shading needs a pass that writes the G-buffer, an opaque first pass (the one that it
    // replaces), and values for which the G-buffer has room.
    isDeferred = Limits().deferredShading && surfacePass >= 0 && IsOpaque(passes[0][0].state) &&
                 CanBeDeferred(*material);
}

bool CanBeDeferred(const ShaderValues& values) {
    // The G-buffer has no room for emitted light, for colours above 1, and for surfaces that are both
    // metallic and soft. Skin and cloth are soft.
    static const PropertyName Emission("_Emission"), Tint("_Color"), Soft("_Soft"), Metallic("_Metallic");
    bool isSoft = false, isMetallic = false;
    for (const ShaderValues::Entry& entry : values.Entries()) {
        const bool hasNumbers = entry.kind != Kind::Texture && entry.count > 0;
        if (!hasNumbers) continue;
        const float* numbers = values.Numbers(entry);
        if (entry.kind == Kind::Vector) {
            const float brightest = std::max({numbers[0], numbers[1], numbers[2]});
            // The fourth number is the strength of the emitted light.
            const bool emitsLight = entry.name == Emission && brightest * numbers[3] > 0;
            const bool isTooBright = entry.name == Tint && brightest > 1;
            if (emitsLight || isTooBright) return false;
        } else if (entry.kind == Kind::Float && *numbers > 0) {
            isSoft |= entry.name == Soft;
            isMetallic |= entry.name == Metallic;
        }
    }
    return !isSoft || !isMetallic;
}

void CompilePass(const PreparedMaterial& preparedMaterial, size_t pass, bool skinned, Pass& preparedPass) {
    const uint32_t keywords = preparedMaterial.keywords | (skinned ? SkinnedKeyword : 0);
    preparedPass.program = preparedMaterial.shader->Source().ProgramFor(pass, keywords);
    preparedPass.compiled = true;
}

void UploadValues(Pass& preparedPass, const ShaderValues* block, const Pass* before) {
    const Material& material = *preparedPass.preparedMaterial->material;
    const Shader& shader = *preparedPass.preparedMaterial->shader;
    UpdateSources(material, shader, preparedPass);
    gpuState.UseProgram(preparedPass.program->name);

    for (size_t i = 0; i < preparedPass.sources.size(); ++i) {
        const Program::Uniform& uniform = preparedPass.program->uniforms[i];
        // The values of the object's property block replace all others.
        const ShaderValues::Entry* blockEntry = block ? block->Find(uniform.name) : nullptr;
        if (blockEntry) {
            UploadValue(uniform, *block, *blockEntry);
            continue;
        }

        // If the previous pass took the value from the globals or the defaults too, the program still has it.
        const Pass::Source& source = preparedPass.sources[i];
        const bool isUploaded =
            before && source.from != Pass::From::Material && before->sources[i].from == source.from;
        if (isUploaded) continue;

        // Without `directNumbers`, the value is a texture, or needs a conversion.
        if (!source.directNumbers)
            UploadFromSource(uniform, source, material, shader);
        else if (uniform.type == GL_FLOAT)
            UploadFloats(uniform, source.directNumbers, source.count);
        else
            UploadVector4s(uniform, source.directNumbers, source.count);
    }
}

void UploadBlock(const Pass& preparedPass, const ShaderValues& block) {
    for (const Program::Uniform& uniform : preparedPass.program->uniforms) {
        if (const ShaderValues::Entry* entry = block.Find(uniform.name)) UploadValue(uniform, block, *entry);
    }
}

void BindTexture(const Pass& preparedPass, PropertyName name, const Texture* texture) {
    for (const Program::Uniform& uniform : preparedPass.program->uniforms) {
        if (uniform.name == name && uniform.unit >= 0) BindTexture(uniform, texture);
    }
}

}  // namespace engine
