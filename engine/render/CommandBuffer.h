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

/// The source or destination of a command: a texture, the name of a texture, or a place such as the screen.
/// Names and places are looked up when the command runs.
///
/// Names are looked up first among the temporary textures of the camera's frame, then among the global shader
/// values. If there is no such texture, shaders read black.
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

    /// Returns false for a handle without a value. A null texture counts as a value.
    explicit operator bool() const { return *this != TargetHandle(); }
    bool operator==(const TargetHandle&) const = default;

    const std::variant<Place, PropertyName, Asset<Texture>>& Value() const { return m_what; }

private:
    std::variant<Place, PropertyName, Asset<Texture>> m_what = Place::None;
};

/// A list of drawing commands, which Execute() runs in order.
///
/// Names, textures and the values of materials are looked up when a command runs, not when it's added. If a
/// value has to change between two draws, add a command such as SetGlobalTexture(). Changing the material
/// instead would affect both draws.
///
///     CommandBuffer& commands = CommandBuffer::TakeFromPool("Blur");
///     commands.RequestTemporary("_Small", half);
///     commands.DrawTexture(renderer.ColourTarget(), "_Small", material, 0);
///     context.Execute(commands);
///     CommandBuffer::ReturnToPool(commands);
class CommandBuffer {
public:
    explicit CommandBuffer(std::string name = {}) : name(std::move(name)) {}

    /// Returns an empty buffer from a pool. Hand it back with ReturnToPool().
    static CommandBuffer& TakeFromPool(const std::string& name);
    static void ReturnToPool(CommandBuffer& buffer);

    std::string name;

    /// Creates a cleared temporary texture. Until it's released, commands and shaders can use it by this
    /// name. Replaces an earlier temporary texture of the same name.
    void RequestTemporary(PropertyName name, const TextureDescription& description,
                          TextureFilter filter = TextureFilter::Bilinear);
    /// Releases a temporary texture, or does nothing if there is none of that name. Textures that render
    /// passes don't release go back to the pool after the frame's last pass, before any ImageHook runs.
    void ReleaseTemporary(PropertyName name);

    /// Sets the texture that later commands draw into. Pass false as `keep` if its old content isn't needed.
    void SetTarget(const TargetHandle& target, bool keep = true);
    void Clear(bool depth, bool colour, Colour value = Colour::Clear());

    /// Draws the source over the whole destination, which also becomes the target of later commands. Source
    /// and destination must be different textures.
    void DrawTexture(const TargetHandle& source, const TargetHandle& destination);
    void DrawTexture(const TargetHandle& source, const TargetHandle& destination,
                     const Asset<Material>& material, int pass = 0);
    void DrawMesh(const Asset<Mesh>& mesh, const Matrix& worldMatrix, const Asset<Material>& material,
                  size_t subMesh = 0, int pass = 0);
    /// Copies the pixels of the source into a mip level of the destination. The source must have the size of
    /// that level and the format of the destination.
    void CopyTexture(const TargetHandle& source, const TargetHandle& destination, int destinationMip = 0);

    void SetGlobalTexture(PropertyName name, const TargetHandle& texture);
    void SetGlobalVector(PropertyName name, Vector4 value);

    // The next three functions are for compute shaders; see Compute.h.
    void SetValues(const Asset<ComputeShader>& shader, const ShaderValues& values);
    void SetBuffer(const Asset<ComputeShader>& shader, PropertyName name, const Asset<ComputeBuffer>& buffer);
    void Dispatch(const Asset<ComputeShader>& shader, int kernel, int x, int y = 1, int z = 1);

    /// Starts a named group of commands, which graphics debuggers show. Groups can be nested.
    void BeginDebugGroup(const std::string& group);
    void EndDebugGroup(const std::string& group);

    void Reset() { m_commands.clear(); }
    size_t Count() const { return m_commands.size(); }
    /// Runs all commands immediately, and keeps them in the buffer.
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
        bool keepsContent;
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
        Matrix worldMatrix;
        Asset<Material> material;
        size_t subMesh;
        int pass;
    };
    struct CopyCommand {
        TargetHandle source, destination;
        int destinationMip;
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
    struct DebugGroupCommand {
        std::string name;
        bool begins;
    };
    using Command =
        std::variant<RequestCommand, ReleaseCommand, TargetCommand, ClearCommand, DrawCommand, MeshCommand,
                     CopyCommand, GlobalTextureCommand, GlobalVectorCommand, ComputeValuesCommand,
                     ComputeBufferCommand, DispatchCommand, DebugGroupCommand>;

    std::vector<Command> m_commands;
};

}  // namespace engine
