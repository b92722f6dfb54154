#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/Asset.h"
#include "engine/base/ValueType.h"
#include "engine/render/ShaderValues.h"

namespace engine {

struct ShaderSource;

/// A program for the graphics card with its named values, as a file in content/shaders describes it.
///
/// Name, queue, tags and values are known without a graphics card. It is compiled at its first drawing; one
/// that doesn't compile is logged with file and line and draws loud pink.
///
/// A file is GLSL with lines that begin with "@":
///
///     @shader Ostrel/Glass                    the shader's name
///     @queue 3000                             2000 when left out; above 2500 is drawn back to front
///     @tag RenderType Transparent
///     @value _Color colour 1 1 1 1            float, integer, vector, colour or texture, with its default
///     @value _MainTex texture white main      white, black, grey or normal; "main" marks the main texture
///     @value _Turn float 0 instance           read by the vertex stage; renderers whose property blocks hold
///                                             only such values are still drawn together. Four numbers at most
///     @keywords _CUTOFF _GLOW                 each is a #define while a material has it on
///     @include Surface.glsl
///     @pass Forward                           a pass begins
///     @state cull=back write=_ZWrite test=4 source=_SrcBlend destination=_DstBlend
///     @vertex
///     @fragment
///
/// A pass with "@compute" in place of both is a kernel; see ComputeShader.
///
/// A state is a number or the name of a value: blend factors 0 zero, 1 one, 2 target colour, 3 source colour,
/// 4 one minus target colour, 5 source alpha, 6 one minus source colour, 7 target alpha, 8 one minus target
/// alpha, 9 source alpha up to full, 10 one minus source alpha; depth tests 1 never, 2 less, 3 equal, 4 less
/// or equal, 5 greater, 6 not equal, 7 greater or equal, 8 always; cull 0 none, 1 front, 2 back.
class Shader {
public:
    /// From a file's text. Throws an InvalidArgumentError with file and line for a line that it can't read.
    static Asset<Shader> Parse(std::string_view text, const std::string& file);
    /// By shader name ("Standard") or resource name ("Standard.shader"); none when the build lacks it.
    static Asset<Shader> Find(std::string_view name);
    /// From now on Find() knows it by its name too.
    static void Add(Asset<Shader> shader);

    explicit Shader(std::unique_ptr<ShaderSource> source);
    ~Shader();

    const std::string& Name() const;
    int Queue() const;
    /// Empty when the shader has no such tag.
    std::string Tag(std::string_view tag) const;
    /// False once a pass failed to compile.
    bool Supported() const;
    int PassCount() const;
    /// -1 when there is none of that name.
    int FindPass(std::string_view pass) const;
    /// The value that a material's main texture stands for.
    PropertyName MainTexture() const;
    const ShaderValues& Defaults() const;

    ShaderSource& Source() const { return *m_source; }

private:
    std::unique_ptr<ShaderSource> m_source;
};

/// Data name a shader as Find() does.
template <>
struct JsonForm<Asset<Shader>> {
    static void Read(const JsonData& json, Asset<Shader>& shader, const JsonReading& how);
};

}  // namespace engine
