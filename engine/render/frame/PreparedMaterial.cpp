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

float Evaluate(const Material& material, const StateValue& value) {
    return value.name.Id() == 0 ? value.number : material.FloatOrDefault(value.name);
}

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

void BindTexture(const Program::Uniform& uniform, const Texture* texture) {
    const GpuTexture& gpu = GpuTexture::Prepare(texture);
    gpuState.BindTexture(uniform.unit, gpu.target, gpu.name);
}

/// Returns true if the numbers differ from the uniform's current ones, and remembers them.
template <size_t Width>
bool StoreIfChanged(const Program::Uniform& uniform, const float* numbers, GLsizei count) {
    constexpr size_t One = Width * sizeof(float);
    const size_t bytes = static_cast<size_t>(count) * One;
    float* given = uniform.uploaded.data();
    // The first comparison has a fixed size, so it needs no function call.
    if (std::memcmp(given, numbers, One) == 0 && (count == 1 || std::memcmp(given, numbers, bytes) == 0))
        return false;
    std::memcpy(given, numbers, bytes);
    return true;
}

void UploadFloats(const Program::Uniform& uniform, const float* numbers, GLsizei count) {
    if (StoreIfChanged<1>(uniform, numbers, count)) gl.Uniform1fv(uniform.location, count, numbers);
}

void UploadVector4s(const Program::Uniform& uniform, const float* numbers, GLsizei count) {
    if (StoreIfChanged<4>(uniform, numbers, count)) gl.Uniform4fv(uniform.location, count, numbers);
}

void UploadVectors(const Program::Uniform& uniform, const float* numbers, GLsizei count, Kind kind) {
    float wide[4];
    if (kind == Kind::Float || kind == Kind::Integer) {
        // If a vector gets a single number, this becomes the first component. The others are 0.
        wide[0] = kind == Kind::Integer ? static_cast<float>(std::bit_cast<int32_t>(*numbers)) : *numbers;
        wide[1] = wide[2] = wide[3] = 0;
        numbers = wide;
        count = 1;
    }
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

void UploadNumbers(const Program::Uniform& uniform, const ShaderValues& values,
                   const ShaderValues::Entry& entry) {
    const float* numbers = values.Numbers(entry);
    const auto count =
        static_cast<GLsizei>(std::min<uint32_t>(entry.count, static_cast<uint32_t>(uniform.count)));
    switch (uniform.type) {
        case GL_FLOAT: {
            const float converted =
                entry.kind == Kind::Integer ? static_cast<float>(std::bit_cast<int32_t>(*numbers)) : *numbers;
            if (entry.kind == Kind::Float)
                UploadFloats(uniform, numbers, count);
            else
                UploadFloats(uniform, &converted, 1);
            break;
        }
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

void UploadValue(const Program::Uniform& uniform, const ShaderValues& values,
                 const ShaderValues::Entry& entry) {
    const bool texture = entry.kind == Kind::Texture;
    if (texture != (uniform.unit >= 0)) return;
    if (texture)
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

bool FitsAsItIs(const Program::Uniform& uniform, Kind kind) {
    return (uniform.type == GL_FLOAT && kind == Kind::Float) ||
           (uniform.type == GL_FLOAT_VEC4 && kind == Kind::Vector);
}

Pass::Source FindSource(const Material& material, const Shader& shader, const Program::Uniform& uniform) {
    const std::pair<Pass::From, const ShaderValues*> places[] = {{Pass::From::Material, &material},
                                                                 {Pass::From::Global, &ShaderGlobals()},
                                                                 {Pass::From::Default, &shader.Defaults()}};
    for (const auto& [from, values] : places) {
        const ShaderValues::Entry* entry = values->Find(uniform.name);
        if (!entry) continue;
        return {from, static_cast<uint32_t>(entry - values->Entries().data()),
                FitsAsItIs(uniform, entry->kind) ? values->Numbers(*entry) : nullptr,
                std::min(static_cast<int>(entry->count), uniform.count)};
    }
    return {Pass::From::Nowhere, 0, nullptr, 0};
}

void FindSources(const Material& material, const Shader& shader, Pass& preparedPass) {
    if (preparedPass.materialLayout == material.LayoutVersion() &&
        preparedPass.globalLayout == ShaderGlobals().LayoutVersion())
        return;
    preparedPass.materialLayout = material.LayoutVersion();
    preparedPass.globalLayout = ShaderGlobals().LayoutVersion();
    preparedPass.sources.clear();
    for (const Program::Uniform& uniform : preparedPass.program->uniforms)
        preparedPass.sources.push_back(FindSource(material, shader, uniform));
}

}  // namespace

Material::Memory::~Memory() {
    if (prepared) prepared->material = nullptr;
}

const std::shared_ptr<PreparedMaterial>& PreparedMaterial::GetOrCreate(const Material& material) {
    std::shared_ptr<PreparedMaterial>& memory = material.m_memory.prepared;
    if (!memory) {
        static uint32_t count = 0;
        memory = std::make_shared<PreparedMaterial>();
        memory->number = ++count;
        memory->material = &material;
    }
    return memory;
}

PreparedMaterial& PreparedMaterial::PrepareAnew(const Material& material, uint64_t frame) {
    PreparedMaterial& preparedMaterial = *GetOrCreate(material);
    preparedMaterial.frame = frame;
    const Shader* shader = material.Shader().Get();
    if (shader != preparedMaterial.shader || preparedMaterial.keywordVersion != material.m_keywordVersion ||
        preparedMaterial.usesShadowless != shadowless ||
        preparedMaterial.allowsDeferred != Limits().deferredShading) {
        preparedMaterial.usesShadowless = shadowless;
        preparedMaterial.allowsDeferred = Limits().deferredShading;
        preparedMaterial.shader = shader;
        preparedMaterial.keywordVersion = material.m_keywordVersion;
        preparedMaterial.passes.clear();
        preparedMaterial.version = UINT32_MAX;
        if (shader) {
            preparedMaterial.keywords = shader->Source().KeywordBits(material, shadowless);
            preparedMaterial.passes.resize(shader->Source().passes.size());
            preparedMaterial.shadowPass = shader->FindPass("Shadow");
            preparedMaterial.surfacePass = shader->FindPass("Surface");
            preparedMaterial.depthPass = shader->FindPass("Depth");
        }
    }
    preparedMaterial.queue = material.RenderQueue();
    if (preparedMaterial.version == material.Version()) return preparedMaterial;
    preparedMaterial.version = material.Version();
    for (size_t pass = 0; pass < preparedMaterial.passes.size(); ++pass) {
        const RenderState state = StateOf(material, shader->Source().passes[pass]);
        for (Pass& preparedPass : preparedMaterial.passes[pass]) {
            preparedPass.preparedMaterial = &preparedMaterial;
            preparedPass.state = state;
        }
    }
    const auto covers = [](const RenderState& state) {
        return state.depthWrite && state.depthTest == 4 && state.blendSource == 1 &&
               state.blendDestination == 0;
    };
    preparedMaterial.isDeferred = Limits().deferredShading && preparedMaterial.surfacePass >= 0 &&
                                  covers(preparedMaterial.passes[0][0].state) && CanBeDeferred(material);
    return preparedMaterial;
}

bool CanBeDeferred(const ShaderValues& values) {
    static const PropertyName Emission("_Emission"), Tint("_Color"), Soft("_Soft"), Metallic("_Metallic");
    bool soft = false, metallic = false;
    for (const ShaderValues::Entry& entry : values.Entries()) {
        if (entry.kind == Kind::Texture || entry.count == 0) continue;
        const float* n = values.Numbers(entry);
        if (entry.kind == Kind::Vector) {
            const float most = std::max({n[0], n[1], n[2]});
            if ((entry.name == Emission && most * n[3] > 0) || (entry.name == Tint && most > 1)) return false;
        } else if (entry.kind == Kind::Float && *n > 0) {
            soft |= entry.name == Soft;
            metallic |= entry.name == Metallic;
        }
    }
    return !soft || !metallic;
}

void CompilePass(const PreparedMaterial& preparedMaterial, size_t pass, bool skinned, Pass& preparedPass) {
    preparedPass.program = preparedMaterial.shader->Source().ProgramFor(
        pass, preparedMaterial.keywords | (skinned ? SkinnedKeyword : 0));
    preparedPass.compiled = true;
}

void UploadValues(Pass& preparedPass, const ShaderValues* block, const Pass* before) {
    const Material& material = *preparedPass.preparedMaterial->material;
    const Shader& shader = *preparedPass.preparedMaterial->shader;
    FindSources(material, shader, preparedPass);
    gpuState.UseProgram(preparedPass.program->name);
    for (size_t i = 0; i < preparedPass.sources.size(); ++i) {
        const Program::Uniform& uniform = preparedPass.program->uniforms[i];
        const Pass::Source& source = preparedPass.sources[i];
        const ShaderValues::Entry* over = block ? block->Find(uniform.name) : nullptr;
        if (before && !over && source.from != Pass::From::Material && before->sources[i].from == source.from)
            continue;
        if (!over && source.plain) {
            if (uniform.type == GL_FLOAT)
                UploadFloats(uniform, source.plain, source.count);
            else
                UploadVector4s(uniform, source.plain, source.count);
            continue;
        }
        if (over)
            UploadValue(uniform, *block, *over);
        else if (source.from == Pass::From::Material)
            UploadValue(uniform, material, material.Entries()[source.entry]);
        else if (source.from == Pass::From::Global)
            UploadValue(uniform, ShaderGlobals(), ShaderGlobals().Entries()[source.entry]);
        else if (source.from == Pass::From::Default)
            UploadValue(uniform, shader.Defaults(), shader.Defaults().Entries()[source.entry]);
        else if (uniform.unit >= 0)
            BindTexture(uniform, nullptr);
        else
            UploadZero(uniform);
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
