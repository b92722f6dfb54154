#include "engine/render/frame/MaterialDraw.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuTexture.h"

namespace engine {

namespace {

using Kind = ShaderValues::Kind;
using Use = MaterialDraw::Use;

float Evaluate(const Material& material, const StateValue& value) {
    return value.name.Id() == 0 ? value.number : material.Float(value.name);
}

RenderState StateOf(const Material& material, const ShaderPass& pass) {
    const auto number = [&](const StateValue& value) {
        return static_cast<uint8_t>(Evaluate(material, value));
    };
    return {.cull = number(pass.cull),
            .write = number(pass.write) != 0,
            .test = number(pass.test),
            .source = number(pass.source),
            .destination = number(pass.destination)};
}

void GiveTexture(const Program::Uniform& uniform, const Texture* texture) {
    const GpuTexture& gpu = GpuTexture::Use(texture);
    gpuState.BindTexture(uniform.unit, gpu.target, gpu.name);
}

/// False when the program has these numbers already.
template <size_t Width>
bool AreNew(const Program::Uniform& uniform, const float* numbers, GLsizei count) {
    constexpr size_t One = Width * sizeof(float);
    const size_t bytes = static_cast<size_t>(count) * One;
    float* given = uniform.given.data();
    // Of a fixed size it takes no call.
    if (std::memcmp(given, numbers, One) == 0 && (count == 1 || std::memcmp(given, numbers, bytes) == 0))
        return false;
    std::memcpy(given, numbers, bytes);
    return true;
}

void GiveFloats(const Program::Uniform& uniform, const float* numbers, GLsizei count) {
    if (AreNew<1>(uniform, numbers, count)) gl.Uniform1fv(uniform.location, count, numbers);
}

void GiveFours(const Program::Uniform& uniform, const float* numbers, GLsizei count) {
    if (AreNew<4>(uniform, numbers, count)) gl.Uniform4fv(uniform.location, count, numbers);
}

void GiveVectors(const Program::Uniform& uniform, const float* numbers, GLsizei count, Kind kind) {
    float wide[4];
    if (kind == Kind::Float || kind == Kind::Integer) {
        // A single number in place of several fills the first.
        wide[0] = kind == Kind::Integer ? static_cast<float>(std::bit_cast<int32_t>(*numbers)) : *numbers;
        wide[1] = wide[2] = wide[3] = 0;
        numbers = wide;
        count = 1;
    }
    switch (uniform.type) {
        case GL_FLOAT_VEC4:
            GiveFours(uniform, numbers, count);
            break;
        case GL_FLOAT_VEC3:
            gl.Uniform3fv(uniform.location, 1, numbers);
            break;
        default:
            gl.Uniform2fv(uniform.location, 1, numbers);
            break;
    }
}

void GiveNumbers(const Program::Uniform& uniform, const ShaderValues& values,
                 const ShaderValues::Entry& entry) {
    const float* numbers = values.Numbers(entry);
    const auto count =
        static_cast<GLsizei>(std::min<uint32_t>(entry.count, static_cast<uint32_t>(uniform.count)));
    switch (uniform.type) {
        case GL_FLOAT: {
            const float converted =
                entry.kind == Kind::Integer ? static_cast<float>(std::bit_cast<int32_t>(*numbers)) : *numbers;
            if (entry.kind == Kind::Float)
                GiveFloats(uniform, numbers, count);
            else
                GiveFloats(uniform, &converted, 1);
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
            GiveVectors(uniform, numbers, count, entry.kind);
            break;
    }
}

void Give(const Program::Uniform& uniform, const ShaderValues& values, const ShaderValues::Entry& entry) {
    const bool texture = entry.kind == Kind::Texture;
    if (texture != (uniform.unit >= 0)) return;
    if (texture)
        GiveTexture(uniform, values.TextureOf(entry).Get());
    else
        GiveNumbers(uniform, values, entry);
}

/// Another material may have left its own value in the program.
void GiveZero(const Program::Uniform& uniform) {
    constexpr float Zeros[16] = {};
    constexpr int32_t Zero = 0;
    switch (uniform.type) {
        case GL_FLOAT:
            GiveFloats(uniform, Zeros, 1);
            break;
        case GL_INT:
        case GL_BOOL:
            gl.Uniform1iv(uniform.location, 1, &Zero);
            break;
        case GL_FLOAT_MAT4:
            gl.UniformMatrix4fv(uniform.location, 1, GL_FALSE, Zeros);
            break;
        default:
            GiveVectors(uniform, Zeros, 1, Kind::Vector);
            break;
    }
}

bool FitsAsItIs(const Program::Uniform& uniform, Kind kind) {
    return (uniform.type == GL_FLOAT && kind == Kind::Float) ||
           (uniform.type == GL_FLOAT_VEC4 && kind == Kind::Vector);
}

Use::Source FindSource(const Material& material, const Shader& shader, const Program::Uniform& uniform) {
    const std::pair<Use::From, const ShaderValues*> places[] = {{Use::From::Material, &material},
                                                                {Use::From::Global, &ShaderGlobals()},
                                                                {Use::From::Default, &shader.Defaults()}};
    for (const auto& [from, values] : places) {
        const ShaderValues::Entry* entry = values->Find(uniform.name);
        if (!entry) continue;
        return {from, static_cast<uint32_t>(entry - values->Entries().data()),
                FitsAsItIs(uniform, entry->kind) ? values->Numbers(*entry) : nullptr,
                std::min(static_cast<int>(entry->count), uniform.count)};
    }
    return {Use::From::Nowhere, 0, nullptr, 0};
}

void FindSources(const Material& material, const Shader& shader, Use& use) {
    if (use.materialLayout == material.Layout() && use.globalLayout == ShaderGlobals().Layout()) return;
    use.materialLayout = material.Layout();
    use.globalLayout = ShaderGlobals().Layout();
    use.sources.clear();
    for (const Program::Uniform& uniform : use.program->uniforms)
        use.sources.push_back(FindSource(material, shader, uniform));
}

}  // namespace

Material::Memory::~Memory() {
    if (draw) draw->material = nullptr;
}

const std::shared_ptr<MaterialDraw>& MaterialDraw::Of(const Material& material) {
    std::shared_ptr<MaterialDraw>& memory = material.m_memory.draw;
    if (!memory) {
        static uint32_t count = 0;
        memory = std::make_shared<MaterialDraw>();
        memory->number = ++count;
        memory->material = &material;
    }
    return memory;
}

MaterialDraw& MaterialDraw::PrepareAnew(const Material& material, uint64_t frame) {
    MaterialDraw& draw = *Of(material);
    draw.frame = frame;
    const Shader* shader = material.Shader().Get();
    if (shader != draw.shader || draw.keywordVersion != material.m_keywordVersion ||
        draw.usesShadowless != shadowless || draw.couldWait != Limits().lightsPictures) {
        draw.usesShadowless = shadowless;
        draw.couldWait = Limits().lightsPictures;
        draw.shader = shader;
        draw.keywordVersion = material.m_keywordVersion;
        draw.uses.clear();
        draw.version = UINT32_MAX;
        if (shader) {
            draw.keywords = shader->Source().KeywordsOf(material, shadowless);
            draw.uses.resize(shader->Source().passes.size());
            draw.shadowPass = shader->FindPass("Shadow");
            draw.surfacePass = shader->FindPass("Surface");
            draw.depthPass = shader->FindPass("Depth");
        }
    }
    draw.queue = material.RenderQueue();
    if (draw.version == material.Version()) return draw;
    draw.version = material.Version();
    for (size_t pass = 0; pass < draw.uses.size(); ++pass) {
        const RenderState state = StateOf(material, shader->Source().passes[pass]);
        for (Use& use : draw.uses[pass]) {
            use.draw = &draw;
            use.state = state;
        }
    }
    const auto covers = [](const RenderState& state) {
        return state.write && state.test == 4 && state.source == 1 && state.destination == 0;
    };
    draw.waitsForLight = Limits().lightsPictures && draw.surfacePass >= 0 && covers(draw.uses[0][0].state) &&
                         MayWaitForLight(material);
    return draw;
}

bool MayWaitForLight(const ShaderValues& values) {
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

void CompilePass(const MaterialDraw& draw, size_t pass, bool skinned, Use& use) {
    use.program = draw.shader->Source().Use(pass, draw.keywords | (skinned ? SkinnedKeyword : 0));
    use.known = true;
}

void GiveValues(Use& use, const ShaderValues* block, const Use* before) {
    const Material& material = *use.draw->material;
    const Shader& shader = *use.draw->shader;
    FindSources(material, shader, use);
    gpuState.UseProgram(use.program->name);
    for (size_t i = 0; i < use.sources.size(); ++i) {
        const Program::Uniform& uniform = use.program->uniforms[i];
        const Use::Source& source = use.sources[i];
        const ShaderValues::Entry* over = block ? block->Find(uniform.name) : nullptr;
        if (before && !over && source.from != Use::From::Material && before->sources[i].from == source.from)
            continue;
        if (!over && source.plain) {
            if (uniform.type == GL_FLOAT)
                GiveFloats(uniform, source.plain, source.count);
            else
                GiveFours(uniform, source.plain, source.count);
            continue;
        }
        if (over)
            Give(uniform, *block, *over);
        else if (source.from == Use::From::Material)
            Give(uniform, material, material.Entries()[source.entry]);
        else if (source.from == Use::From::Global)
            Give(uniform, ShaderGlobals(), ShaderGlobals().Entries()[source.entry]);
        else if (source.from == Use::From::Default)
            Give(uniform, shader.Defaults(), shader.Defaults().Entries()[source.entry]);
        else if (uniform.unit >= 0)
            GiveTexture(uniform, nullptr);
        else
            GiveZero(uniform);
    }
}

void GiveBlock(const Use& use, const ShaderValues& block) {
    for (const Program::Uniform& uniform : use.program->uniforms) {
        if (const ShaderValues::Entry* entry = block.Find(uniform.name)) Give(uniform, block, *entry);
    }
}

void GiveTexture(const Use& use, PropertyName name, const Texture* texture) {
    for (const Program::Uniform& uniform : use.program->uniforms) {
        if (uniform.name == name && uniform.unit >= 0) GiveTexture(uniform, texture);
    }
}

}  // namespace engine
