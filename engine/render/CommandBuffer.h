#pragma once

#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "engine/render/Material.h"
#include "engine/render/Texture.h"

namespace engine {

class Camera;
class ComputeBuffer;
class ComputeShader;
class Mesh;

/// What a command works on: a texture, a name, or a place that is known only when the command runs.
///
/// A name means the temporary of that name in the camera's frame, else the global texture, else black.
class TargetHandle {
public:
    enum class Place { None, Screen, Camera, Active };

    TargetHandle() = default;
    TargetHandle(std::nullptr_t) {}
    TargetHandle(PropertyName name) : m_what(name) {}
    TargetHandle(const char* name) : m_what(PropertyName(name)) {}
    TargetHandle(Asset<Texture> texture) : m_what(std::move(texture)) {}
    TargetHandle(Asset<RenderTexture> texture) : m_what(Asset<Texture>(texture)) {}
    TargetHandle(Place place) : m_what(place) {}

    /// False for a handle that was never given anything.
    explicit operator bool() const { return *this != TargetHandle(); }
    bool operator==(const TargetHandle&) const = default;

    const std::variant<Place, PropertyName, Asset<Texture>>& What() const { return m_what; }

private:
    std::variant<Place, PropertyName, Asset<Texture>> m_what = Place::None;
};

/// A list of drawing commands, written first and carried out at once and in order by Execute().
///
/// Names, textures and materials' values are looked up when a command runs. What changes between two draws of
/// one buffer has to be a command too: use SetGlobalTexture(), never the material.
///
///     CommandBuffer& commands = CommandBuffer::Take("Blur");
///     commands.RequestTemporary("_Small", half);
///     commands.Draw(renderer.ColourTarget(), "_Small", material, 0);
///     context.Execute(commands);
///     CommandBuffer::GiveBack(commands);
class CommandBuffer {
public:
    explicit CommandBuffer(std::string name = {}) : name(std::move(name)) {}

    /// An empty one from the pool.
    static CommandBuffer& Take(const std::string& name);
    static void GiveBack(CommandBuffer& buffer);

    std::string name;

    /// A cleared texture that the frame's later commands and all shaders find by this name. Asking for a held
    /// name replaces it.
    void RequestTemporary(PropertyName name, const TextureDescription& description,
                          TextureFilter filter = TextureFilter::Bilinear);
    /// A name that isn't held is no mistake. What is never released goes back at the end of the camera's
    /// frame.
    void ReleaseTemporary(PropertyName name);

    /// `keep` false says that the old content doesn't matter.
    void SetTarget(const TargetHandle& target, bool keep = true);
    void Clear(bool depth, bool colour, Colour value = Colour::Clear());

    /// Over the whole destination, which stays the target. Source and destination always differ.
    void Draw(const TargetHandle& source, const TargetHandle& destination);
    void Draw(const TargetHandle& source, const TargetHandle& destination, const Asset<Material>& material,
              int pass = 0);
    void DrawMesh(const Asset<Mesh>& mesh, const Matrix& place, const Asset<Material>& material,
                  size_t subMesh = 0, int pass = 0);
    /// Texel by texel into one of the destination's sizes; both sides have equal size and format.
    void Copy(const TargetHandle& source, const TargetHandle& destination, int destinationMip = 0);

    void SetGlobalTexture(PropertyName name, const TargetHandle& texture);
    void SetGlobalVector(PropertyName name, Vector4 value);

    // For kernels; see Compute.h.
    void SetValues(const Asset<ComputeShader>& shader, const ShaderValues& values);
    void SetBuffer(const Asset<ComputeShader>& shader, PropertyName name, const Asset<ComputeBuffer>& buffer);
    void Dispatch(const Asset<ComputeShader>& shader, int kernel, int x, int y = 1, int z = 1);

    /// Names a stretch of commands for debuggers; stretches nest.
    void BeginSample(const std::string& sample);
    void EndSample(const std::string& sample);

    void Reset() { m_commands.clear(); }
    size_t Count() const { return m_commands.size(); }
    /// Carries out all commands inside the call, and keeps them.
    void Execute() const;

private:
    friend class CommandRunner;

    struct RequestCommand {
        PropertyName name;
        TextureDescription description;
        TextureFilter filter;
    };
    struct ReleaseCommand {
        PropertyName name;
    };
    struct TargetCommand {
        TargetHandle target;
        bool keep;
    };
    struct ClearCommand {
        bool depth, colour;
        Colour value;
    };
    struct DrawCommand {
        TargetHandle source, destination;
        Asset<Material> material;
        int pass;
    };
    struct MeshCommand {
        Asset<Mesh> mesh;
        Matrix place;
        Asset<Material> material;
        size_t subMesh;
        int pass;
    };
    struct CopyCommand {
        TargetHandle source, destination;
        int mip;
    };
    struct GlobalTextureCommand {
        PropertyName name;
        TargetHandle texture;
    };
    struct GlobalVectorCommand {
        PropertyName name;
        Vector4 value;
    };
    struct ComputeValuesCommand {
        Asset<ComputeShader> shader;
        ShaderValues values;
    };
    struct ComputeBufferCommand {
        Asset<ComputeShader> shader;
        PropertyName name;
        Asset<ComputeBuffer> buffer;
    };
    struct DispatchCommand {
        Asset<ComputeShader> shader;
        int kernel, x, y, z;
    };
    struct SampleCommand {
        std::string name;
        bool begins;
    };
    using Command = std::variant<RequestCommand, ReleaseCommand, TargetCommand, ClearCommand, DrawCommand,
                                 MeshCommand, CopyCommand, GlobalTextureCommand, GlobalVectorCommand,
                                 ComputeValuesCommand, ComputeBufferCommand, DispatchCommand, SampleCommand>;

    std::vector<Command> m_commands;
};

}  // namespace engine
