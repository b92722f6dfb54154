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

/// A program for the graphics card with its named values, defined by a file in content/shaders.
///
/// Name, queue, tags and values are known without a graphics card. The shader is compiled when something
/// is first drawn with it. If that fails, the error is logged with file and line, and objects are drawn
/// in bright pink.
///
/// A shader file is GLSL with additional lines that begin with "@":
///
///     @shader Ostrel/Glass                    the shader's name
///     @queue 3000                             2000 by default; above 2500 is drawn back to front
///     @tag RenderType Transparent
///     @value _Color colour 1 1 1 1            float, integer, vector, colour or texture, with its default
///     @value _MainTex texture white main      white, black, grey or normal; "main" marks the main texture
///     @value _Turn float 0 instance           stored for each object, so that objects with different values
///                                             in their property blocks can still share a draw call. Only
///                                             for the vertex stage; four numbers at most
///     @keywords _CUTOFF _GLOW                 each is a #define while it's enabled in the material
///     @include Surface.glsl
///     @pass Forward                           starts a pass
///     @state cull=back write=_ZWrite test=4 source=_SrcBlend destination=_DstBlend
///     @vertex
///     @fragment
///
/// A pass with "@compute" instead of "@vertex" and "@fragment" is a kernel; see ComputeShader.
///
/// Each state is a number, the name of a value that contains the number, or one of the words off (0), on (1),
/// front (1) and back (2):
///
/// - write (to the depth buffer): 0 no, 1 yes
/// - source and destination (blend factors): 0 zero, 1 one, 2 target colour, 3 source colour, 4 one minus
///   target colour, 5 source alpha, 6 one minus source colour, 7 target alpha, 8 one minus target alpha, 9
///   source alpha (saturated), 10 one minus source alpha
/// - test (depth test): 1 never, 2 less, 3 equal, 4 less or equal, 5 greater, 6 not equal, 7 greater or
///   equal, 8 always
/// - cull: 0 none, 1 front, 2 back
class Shader {
public:
    /// Creates a shader from the text of a file. Throws an InvalidArgumentError with file and line if a
    /// line is invalid.
    static Asset<Shader> Parse(std::string_view text, const std::string& file);
    /// Returns a shader by name ("Standard") or file name ("Standard.shader"), or null if there is none.
    static Asset<Shader> Find(std::string_view name);
    /// Adds a shader, so that Find() returns it too.
    static void Add(Asset<Shader> shader);

    explicit Shader(std::unique_ptr<ShaderSource> source);
    ~Shader();

    const std::string& Name() const;
    int RenderQueue() const;
    /// Returns an empty text if the shader has no such tag.
    std::string Tag(std::string_view tag) const;
    /// Returns false after a pass has failed to compile.
    bool Supported() const;
    int PassCount() const;
    /// Returns -1 if there is no pass of that name.
    int FindPass(std::string_view pass) const;
    /// Returns the name of the value that holds the main texture.
    PropertyName MainTextureName() const;
    const ShaderValues& Defaults() const;

    ShaderSource& Source() const { return *m_source; }

private:
    std::unique_ptr<ShaderSource> m_source;
};

/// Lets JSON refer to a shader by a name that Shader::Find() knows.
template <>
struct JsonForm<Asset<Shader>> {
    static void Read(const JsonData& json, Asset<Shader>& shader, const JsonReadOptions& options);
};

}  // namespace engine
