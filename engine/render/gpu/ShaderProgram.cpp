#include <algorithm>
#include <cctype>
#include <optional>

#include "engine/base/Log.h"
#include "engine/render/Material.h"
#include "engine/render/gpu/Context.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/ShaderSource.h"

namespace engine {

namespace {

/// Replaces the file numbers in a compiler's log with file names. In the log, "0:12" means line 12 of the
/// first of these files.
std::string InsertFileNames(const std::string& log, const std::vector<std::string>& files) {
    std::string named;
    for (const std::string& line : Split(log, "\n")) {
        // Find the number of the file: the line's first number, if a colon follows it.
        size_t begin = 0;
        while (begin < line.size() && !std::isdigit(static_cast<unsigned char>(line[begin]))) ++begin;
        const size_t colon = line.find(':', begin);
        std::optional<uint32_t> fileNumber;
        if (colon != std::string::npos)
            fileNumber = ParseInteger<uint32_t>(line.substr(begin, colon - begin));

        if (!named.empty()) named += '\n';
        if (fileNumber && *fileNumber < files.size())
            named += line.substr(0, begin) + files[*fileNumber] + line.substr(colon);
        else
            named += line;
    }
    return named;
}

/// Returns the compiler's log for a shader or a program. `get` and `read`: the OpenGL functions for this kind
/// of object.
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

/// Returns true if a uniform of this type is a texture. Lists the types that the engine supports.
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

/// Finds the names and bindings of the program's buffers. The bindings are written in the shader's text,
/// because OpenGL ES has no function that changes them.
void FindBuffers(Program& program) {
    GLint count = 0;
    gl.GetProgramInterfaceiv(program.name, GL_SHADER_STORAGE_BLOCK, GL_ACTIVE_RESOURCES, &count);
    for (GLuint i = 0; i < static_cast<GLuint>(count); ++i) {
        char text[256];
        GLsizei length = 0;
        GLint binding = 0;
        const GLenum property = GL_BUFFER_BINDING;
        gl.GetProgramResourceName(program.name, GL_SHADER_STORAGE_BLOCK, i, sizeof text, &length, text);
        gl.GetProgramResourceiv(program.name, GL_SHADER_STORAGE_BLOCK, i, /*propCount=*/1, &property,
                                /*count=*/1, /*length=*/nullptr, &binding);
        program.buffers.push_back(
            {std::string_view(text, static_cast<size_t>(length)), static_cast<uint32_t>(binding)});
    }
}

/// Finds the program's uniforms and images. Gives each texture a unit of its own.
void FindUniforms(Program& program) {
    GLint count = 0;
    gl.GetProgramiv(program.name, GL_ACTIVE_UNIFORMS, &count);
    int nextUnit = 0;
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
        // OpenGL adds this to the names of arrays.
        if (name.ends_with("[0]")) name.remove_suffix(3);
        if (type == GL_IMAGE_2D) {
            // The value of an image uniform is its binding, which is written in the shader's text.
            GLint binding = 0;
            gl.GetUniformiv(program.name, location, &binding);
            program.images.push_back({name, static_cast<uint32_t>(binding)});
            continue;
        }

        const bool isSampler = IsSampler(type);
        // Remember the uniform's numbers, so that equal ones aren't uploaded again. At first they're 0, as in
        // the driver. An element has four numbers at most, because matrices are always uploaded.
        const size_t numbers = isSampler || type == GL_FLOAT_MAT4 ? 0 : static_cast<size_t>(size) * 4;
        program.uniforms.push_back({.name = name,
                                    .location = location,
                                    .type = type,
                                    .count = size,
                                    .unit = isSampler ? nextUnit : -1,
                                    .uploaded = std::vector<float>(numbers)});
        if (isSampler) {
            gl.Uniform1i(location, nextUnit);
            ++nextUnit;
        }
    }
}

/// Connects a uniform block with the binding to which its buffer is bound, if the program has such a block.
void BindUniformBlock(const Program& program, const char* block, GLuint binding) {
    const GLuint index = gl.GetUniformBlockIndex(program.name, block);
    if (index != GL_INVALID_INDEX) gl.UniformBlockBinding(program.name, index, binding);
}

/// Returns a #define for each instance value, so that the vertex stage can read it by its name. The vertex
/// attribute `instanceValues` has the values of the drawn object, as floats.
std::string InstanceValueDefines(const ShaderSource& source) {
    std::string text;
    for (const auto& [name, kind, index] : source.instanceValues) {
        const std::string number = Format("instanceValues[{0}]", index);
        text += "#define " + name.Text() + " ";
        if (kind == ShaderValues::Kind::Vector)
            text += "instanceValues";
        else if (kind == ShaderValues::Kind::Integer)
            text += "int(round(" + number + "))";
        else
            text += number;
        text += "\n";
    }
    return text;
}

/// Returns the lines that the text of each stage begins with: the version, the precisions, and a #define for
/// each keyword that is on.
std::string MakeHead(const ShaderSource& source, uint32_t keywordBits) {
    std::string head =
        "#version 320 es\nprecision highp float;\nprecision highp int;\nprecision highp sampler2D;\n"
        "precision highp sampler2DShadow;\nprecision highp samplerCube;\n";
    if (keywordBits & SkinnedKeyword) head += "#define SKINNED 1\n";
    for (size_t i = 0; i < source.keywords.size(); ++i) {
        if (keywordBits & 1u << i) head += "#define " + source.keywords[i].Text() + " 1\n";
    }
    return head;
}

/// Compiles the stages of a pass: the compute shader of a kernel, or a vertex and a fragment shader. Those
/// that fail are 0, and `log` says why.
std::vector<GLuint> CompileStages(const ShaderSource& source, const ShaderPass& pass, uint32_t keywordBits,
                                  std::string& log) {
    const std::string head = MakeHead(source, keywordBits);
    const bool isKernel = !pass.compute.empty();
    if (isKernel) return {Compile(GL_COMPUTE_SHADER, head + "#define COMPUTE 1\n" + pass.compute, log)};

    // Instance values are vertex attributes, so the fragment stage can't read them.
    const std::string vertexHead = head + "#define VERTEX 1\n" + InstanceValueDefines(source);
    const GLuint vertex = Compile(GL_VERTEX_SHADER, vertexHead + pass.vertex, log);
    const GLuint fragment = Compile(GL_FRAGMENT_SHADER, head + "#define FRAGMENT 1\n" + pass.fragment, log);
    return {vertex, fragment};
}

/// Makes a program from compiled stages. Returns null if a stage is 0 or they don't fit together; in the
/// latter case, adds the reason to `log`.
std::unique_ptr<Program> Link(const std::vector<GLuint>& stages, std::string& log) {
    const bool areAllCompiled = std::ranges::find(stages, 0u) == stages.end();
    if (!areAllCompiled) return nullptr;

    auto program = std::make_unique<Program>();
    program->name = gl.CreateProgram();
    for (const GLuint stage : stages) gl.AttachShader(program->name, stage);
    gl.LinkProgram(program->name);
    GLint isLinked = 0;
    gl.GetProgramiv(program->name, GL_LINK_STATUS, &isLinked);
    if (isLinked) return program;
    log += LogOf(program->name, gl.GetProgramiv, gl.GetProgramInfoLog);
    return nullptr;
}

}  // namespace

Program::~Program() { DiscardGpuObject(GpuObject::Program, name); }

uint32_t ShaderSource::KeywordBits(const Material& material, bool sceneHasNoShadows) const {
    // This keyword depends on the scene. All others are those of the material.
    static const PropertyName Shadowless("_SHADOWLESS");
    uint32_t bits = 0;
    for (size_t i = 0; i < keywords.size(); ++i) {
        const bool isOn = keywords[i] == Shadowless ? sceneHasNoShadows : material.HasKeyword(keywords[i]);
        if (isOn) bits |= 1u << i;
    }
    return bits;
}

Program* ShaderSource::ProgramFor(size_t passIndex, uint32_t keywordBits) {
    ShaderPass& pass = passes[passIndex];
    for (const ShaderPass::Variant& variant : pass.variants) {
        if (variant.keywordBits == keywordBits) return variant.program.get();
    }

    std::string log;
    const std::vector<GLuint> stages = CompileStages(*this, pass, keywordBits, log);
    std::unique_ptr<Program> program = Link(stages, log);
    for (const GLuint stage : stages) {
        if (stage != 0) gl.DeleteShader(stage);
    }

    if (program) {
        FindUniforms(*program);
        BindUniformBlock(*program, "CameraBlock", CameraBlockBinding);
        BindUniformBlock(*program, "BonesBlock", BonesBlockBinding);
        FindBuffers(*program);
    } else {
        LogError("The shader {0} doesn't compile:\n{1}", name, InsertFileNames(log, files));
        failed = true;
    }
    // Remember failures too, so that each one is logged only once.
    pass.variants.push_back({keywordBits, std::move(program)});
    return pass.variants.back().program.get();
}

}  // namespace engine
