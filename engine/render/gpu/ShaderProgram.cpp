#include <algorithm>
#include <cctype>

#include "engine/base/Log.h"
#include "engine/render/Material.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/ShaderSource.h"

namespace engine {

namespace {

/// Replaces the file numbers in a compiler's log with file names. In the log, "0:12" means line 12 of the
/// first file.
std::string InsertFileNames(const std::string& log, const std::vector<std::string>& files) {
    std::string named;
    for (const std::string& line : Split(log, "\n")) {
        size_t begin = 0;
        while (begin < line.size() && !std::isdigit(static_cast<unsigned char>(line[begin]))) ++begin;
        const size_t colon = line.find(':', begin);
        const auto number = colon == std::string::npos
                                ? std::nullopt
                                : ParseInteger<uint32_t>(line.substr(begin, colon - begin));
        if (!named.empty()) named += '\n';
        if (number && *number < files.size())
            named += line.substr(0, begin) + files[*number] + line.substr(colon);
        else
            named += line;
    }
    return named;
}

std::string LogOf(GLuint name, decltype(gl.GetShaderiv) get, decltype(gl.GetShaderInfoLog) read) {
    GLint length = 0;
    get(name, GL_INFO_LOG_LENGTH, &length);
    std::string log(static_cast<size_t>(std::max(length, 1)), '\0');
    read(name, length, &length, log.data());
    log.resize(static_cast<size_t>(std::max(length, 0)));
    return log;
}

/// Compiles a stage of a shader. If that fails, adds the reason to `log` and returns 0.
GLuint Compile(GLenum stage, const std::string& text, std::string& log) {
    const GLuint shader = gl.CreateShader(stage);
    const char* source = text.c_str();
    gl.ShaderSource(shader, 1, &source, nullptr);
    gl.CompileShader(shader);
    GLint compiled = 0;
    gl.GetShaderiv(shader, GL_COMPILE_STATUS, &compiled);
    if (compiled) return shader;
    log += LogOf(shader, gl.GetShaderiv, gl.GetShaderInfoLog);
    gl.DeleteShader(shader);
    return 0;
}

bool IsSampler(GLenum type) {
    switch (type) {
        case GL_SAMPLER_2D:
        case GL_SAMPLER_CUBE:
        case GL_SAMPLER_2D_SHADOW:
        case GL_SAMPLER_2D_ARRAY_SHADOW:
        case GL_INT_SAMPLER_2D:
        case GL_UNSIGNED_INT_SAMPLER_2D:
            return true;
        default:
            return false;
    }
}

/// Finds the program's buffers. Their bindings (and those of images) are fixed in the shader's text, because
/// OpenGL ES has no function that changes them.
void FindBuffers(Program& program) {
    GLint count = 0;
    gl.GetProgramInterfaceiv(program.name, GL_SHADER_STORAGE_BLOCK, GL_ACTIVE_RESOURCES, &count);
    for (GLuint i = 0; i < static_cast<GLuint>(count); ++i) {
        char text[256];
        GLsizei length = 0;
        GLint place = 0;
        const GLenum wanted = GL_BUFFER_BINDING;
        gl.GetProgramResourceName(program.name, GL_SHADER_STORAGE_BLOCK, i, sizeof text, &length, text);
        gl.GetProgramResourceiv(program.name, GL_SHADER_STORAGE_BLOCK, i, 1, &wanted, 1, nullptr, &place);
        program.buffers.push_back(
            {std::string_view(text, static_cast<size_t>(length)), static_cast<uint32_t>(place)});
    }
}

void FindUniforms(Program& program) {
    GLint count = 0;
    gl.GetProgramiv(program.name, GL_ACTIVE_UNIFORMS, &count);
    int unit = 0;
    gpuState.UseProgram(program.name);
    for (GLint i = 0; i < count; ++i) {
        char text[256];
        GLsizei length = 0;
        GLint size = 0;
        GLenum type = 0;
        gl.GetActiveUniform(program.name, static_cast<GLuint>(i), sizeof text, &length, &size, &type, text);
        std::string_view name(text, static_cast<size_t>(length));
        const GLint location = gl.GetUniformLocation(program.name, text);
        if (location < 0) continue;  // in a uniform block
        if (name.ends_with("[0]")) name.remove_suffix(3);
        if (type == GL_IMAGE_2D) {
            GLint place = 0;
            gl.GetUniformiv(program.name, location, &place);
            program.images.push_back({name, static_cast<uint32_t>(place)});
            continue;
        }
        const bool sampler = IsSampler(type);
        // Remember the uniform's numbers, so that equal ones aren't uploaded again. At first they're 0, as in
        // the driver. Four for each element are enough, because matrices aren't remembered.
        const size_t numbers = sampler || type == GL_FLOAT_MAT4 ? 0 : static_cast<size_t>(size) * 4;
        program.uniforms.push_back(
            {name, location, type, size, sampler ? unit : -1, std::vector<float>(numbers)});
        if (sampler) gl.Uniform1i(location, unit++);
    }
    const auto place = [&](const char* block, GLuint at) {
        const GLuint index = gl.GetUniformBlockIndex(program.name, block);
        if (index != GL_INVALID_INDEX) gl.UniformBlockBinding(program.name, index, at);
    };
    place("CameraBlock", CameraBlockPlace);
    place("BonesBlock", BonesBlockPlace);
}

}  // namespace

/// Returns a #define for each instance value, so that the vertex stage can read it by its name.
static std::string InstanceValueDefines(const ShaderSource& source) {
    std::string text;
    for (const auto& [name, kind, place] : source.instanceValues) {
        const std::string number = Format("instanceValues[{0}]", place);
        text += "#define " + name.Text() + " ";
        text += kind == ShaderValues::Kind::Vector    ? "instanceValues"
                : kind == ShaderValues::Kind::Integer ? "int(round(" + number + "))"
                                                      : number;
        text += "\n";
    }
    return text;
}

Program::~Program() { DiscardGpuObject(GpuObject::Program, name); }

uint32_t ShaderSource::KeywordBits(const Material& material, bool shadowless) const {
    static const PropertyName Shadowless("_SHADOWLESS");
    uint32_t bits = 0;
    for (size_t i = 0; i < keywords.size(); ++i) {
        const bool on = keywords[i] == Shadowless ? shadowless : material.HasKeyword(keywords[i]);
        bits |= on ? 1u << i : 0;
    }
    return bits;
}

Program* ShaderSource::ProgramFor(size_t passNumber, uint32_t bits) {
    ShaderPass& pass = passes[passNumber];
    for (const ShaderPass::Variant& variant : pass.variants) {
        if (variant.keywords == bits) return variant.program.get();
    }
    std::string head =
        "#version 320 es\nprecision highp float;\nprecision highp int;\nprecision highp sampler2D;\n"
        "precision highp sampler2DShadow;\nprecision highp samplerCube;\n";
    if (bits & SkinnedKeyword) head += "#define SKINNED 1\n";
    for (size_t i = 0; i < keywords.size(); ++i) {
        if (bits & 1u << i) head += "#define " + keywords[i].Text() + " 1\n";
    }
    std::string log;
    std::vector<GLuint> stages;
    if (pass.compute.empty()) {
        const std::string values = InstanceValueDefines(*this);
        stages.push_back(Compile(GL_VERTEX_SHADER, head + "#define VERTEX 1\n" + values + pass.vertex, log));
        stages.push_back(Compile(GL_FRAGMENT_SHADER, head + "#define FRAGMENT 1\n" + pass.fragment, log));
    } else {
        stages.push_back(Compile(GL_COMPUTE_SHADER, head + "#define COMPUTE 1\n" + pass.compute, log));
    }
    auto program = std::make_unique<Program>();
    GLint linked = 0;
    if (std::ranges::find(stages, 0u) == stages.end()) {
        program->name = gl.CreateProgram();
        for (const GLuint stage : stages) gl.AttachShader(program->name, stage);
        gl.LinkProgram(program->name);
        gl.GetProgramiv(program->name, GL_LINK_STATUS, &linked);
        if (!linked) log += LogOf(program->name, gl.GetProgramiv, gl.GetProgramInfoLog);
    }
    for (const GLuint stage : stages) {
        if (stage) gl.DeleteShader(stage);
    }
    if (linked) {
        FindUniforms(*program);
        FindBuffers(*program);
    } else {
        LogError("The shader {0} doesn't compile:\n{1}", name, InsertFileNames(log, files));
        failed = true;
        program = nullptr;
    }
    pass.variants.push_back({bits, std::move(program)});
    return pass.variants.back().program.get();
}

}  // namespace engine
