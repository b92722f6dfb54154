#include "engine/render/CommandBuffer.h"

#include <deque>

#include "engine/render/Compute.h"
#include "engine/render/Mesh.h"
#include "engine/render/frame/CameraFrame.h"
#include "engine/render/frame/FullScreen.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuTexture.h"
#include "engine/render/gpu/Screen.h"

namespace engine {

namespace {

struct Pooled {
    CommandBuffer buffer;
    bool taken;
};
/// All buffers of the pool. A deque, because it never moves them: callers hold references.
std::deque<Pooled>& Pool() {
    static std::deque<Pooled>& pool = *new std::deque<Pooled>;
    return pool;
}

}  // namespace

/// Visitor that runs the commands of a buffer.
class CommandRunner {
public:
    void operator()(const CommandBuffer::RequestCommand& c) const {
        TemporaryTextures::Current().Request(c.name, c.description, c.filter);
    }
    void operator()(const CommandBuffer::ReleaseCommand& c) const {
        TemporaryTextures::Current().Release(c.name);
    }

    void operator()(const CommandBuffer::TargetCommand& c) const {
        const Asset<RenderTexture> target = TargetOf(c.target);
        if (!target) return;
        RenderTexture::SetActive(target);
        BindTarget(*target, /*depth=*/true);
        if (c.keepsContent) return;

        // Tell the driver that it needn't load the old content.
        constexpr GLenum Attachments[] = {GL_COLOR_ATTACHMENT0, GL_DEPTH_ATTACHMENT};
        gl.InvalidateFramebuffer(GL_FRAMEBUFFER, 2, Attachments);
    }
    void operator()(const CommandBuffer::ClearCommand& c) const {
        if (const Asset<RenderTexture> target = TargetOf(TargetHandle::Place::Active))
            ClearTarget(*target, c.colour, c.depth, c.value);
    }
    void operator()(const CommandBuffer::DrawCommand& c) const {
        const Asset<Texture> source = TextureOf(c.source);
        const Asset<RenderTexture> target = TargetOf(c.destination);
        if (!target) return;
        // Let later commands draw into the same target, unless they set another one.
        RenderTexture::SetActive(target);
        DrawFullScreen(source.Get(), *target, c.material ? *c.material : BlitMaterial(), c.pass);
    }
    void operator()(const CommandBuffer::MeshCommand& c) const {
        // The target that earlier commands have set, or else the screen.
        const Asset<RenderTexture> target = TargetOf(TargetHandle::Place::Active);
        if (!target || !c.mesh || !c.material) return;
        BindTarget(*target, /*depth=*/true);
        DrawMeshNow(*c.mesh, c.worldMatrix, *c.material, c.subMesh, c.pass);
    }
    void operator()(const CommandBuffer::CopyCommand& c) const {
        const Asset<Texture> source = TextureOf(c.source), destination = TextureOf(c.destination);
        if (!source || !destination) return;
        const GpuTexture &from = GpuTexture::Prepare(source.Get()),
                         &to = GpuTexture::Prepare(destination.Get());
        CopyLayer({.name = from.name, .target = from.target},
                  {.name = to.name, .target = to.target, .mip = c.destinationMip}, source->Width(),
                  source->Height());
    }
    void operator()(const CommandBuffer::GlobalTextureCommand& c) const {
        ShaderGlobals().SetTexture(c.name, TextureOf(c.texture));
    }
    void operator()(const CommandBuffer::GlobalVectorCommand& c) const {
        ShaderGlobals().SetVector(c.name, c.value);
    }
    void operator()(const CommandBuffer::ComputeValuesCommand& c) const { c.shader->SetValues(c.values); }
    void operator()(const CommandBuffer::ComputeBufferCommand& c) const {
        c.shader->SetBuffer(c.name, c.buffer);
    }
    void operator()(const CommandBuffer::DispatchCommand& c) const {
        c.shader->Dispatch(c.kernel, c.x, c.y, c.z);
    }
    /// Begins or ends a named group of commands, which graphics debuggers show.
    void operator()(const CommandBuffer::DebugGroupCommand& c) const {
        constexpr GLsizei NullTerminated = -1;
        if (c.begins)
            gl.PushDebugGroup(GL_DEBUG_SOURCE_APPLICATION, /*id=*/0, NullTerminated, c.name.c_str());
        else
            gl.PopDebugGroup();
    }

private:
    /// Returns the texture that the handle stands for, or null, which shaders read as black.
    static Asset<Texture> TextureOf(const TargetHandle& handle) {
        if (const auto* texture = std::get_if<Asset<Texture>>(&handle.Value())) return *texture;
        if (const auto* name = std::get_if<PropertyName>(&handle.Value())) {
            const Asset<RenderTexture>* temporary = TemporaryTextures::Current().Find(*name);
            return temporary ? Asset<Texture>(*temporary) : ShaderGlobals().GetTexture(*name);
        }
        switch (std::get<TargetHandle::Place>(handle.Value())) {
            case TargetHandle::Place::Camera:
                return CameraFrame::Current() ? CameraFrame::Current()->ColourTarget() : Screen();
            case TargetHandle::Place::Active:
                return RenderTexture::Active() ? RenderTexture::Active() : Screen();
            case TargetHandle::Place::Screen:
                return Screen();
            default:  // Place::None
                return nullptr;
        }
    }
    static Asset<RenderTexture> TargetOf(const TargetHandle& handle) {
        return TextureOf(handle).As<RenderTexture>();
    }
};

CommandBuffer& CommandBuffer::TakeFromPool(const std::string& name) {
    for (Pooled& pooled : Pool()) {
        if (pooled.taken) continue;
        pooled.taken = true;
        pooled.buffer.name = name;
        return pooled.buffer;
    }
    return Pool().emplace_back(Pooled{.buffer = CommandBuffer(name), .taken = true}).buffer;
}

void CommandBuffer::ReturnToPool(CommandBuffer& buffer) {
    buffer.Reset();
    for (Pooled& pooled : Pool()) {
        if (&pooled.buffer == &buffer) pooled.taken = false;
    }
}

void CommandBuffer::RequestTemporary(PropertyName temporary, const TextureDescription& description,
                                     TextureFilter filter) {
    m_commands.emplace_back(RequestCommand{temporary, description, filter});
}
void CommandBuffer::ReleaseTemporary(PropertyName temporary) {
    m_commands.emplace_back(ReleaseCommand{temporary});
}
void CommandBuffer::SetTarget(const TargetHandle& target, bool keep) {
    m_commands.emplace_back(TargetCommand{target, keep});
}
void CommandBuffer::Clear(bool depth, bool colour, Colour value) {
    m_commands.emplace_back(ClearCommand{depth, colour, value});
}
void CommandBuffer::DrawTexture(const TargetHandle& source, const TargetHandle& destination) {
    // Without a material, the command copies the texture unchanged.
    m_commands.emplace_back(
        DrawCommand{.source = source, .destination = destination, .material = nullptr, .pass = 0});
}
void CommandBuffer::DrawTexture(const TargetHandle& source, const TargetHandle& destination,
                                const Asset<Material>& material, int pass) {
    m_commands.emplace_back(DrawCommand{source, destination, material, pass});
}
void CommandBuffer::DrawMesh(const Asset<Mesh>& mesh, const Matrix& worldMatrix,
                             const Asset<Material>& material, size_t subMesh, int pass) {
    m_commands.emplace_back(MeshCommand{mesh, worldMatrix, material, subMesh, pass});
}
void CommandBuffer::CopyTexture(const TargetHandle& source, const TargetHandle& destination,
                                int destinationMip) {
    m_commands.emplace_back(CopyCommand{source, destination, destinationMip});
}
void CommandBuffer::SetGlobalTexture(PropertyName global, const TargetHandle& texture) {
    m_commands.emplace_back(GlobalTextureCommand{global, texture});
}
void CommandBuffer::SetGlobalVector(PropertyName global, Vector4 value) {
    m_commands.emplace_back(GlobalVectorCommand{global, value});
}
void CommandBuffer::SetValues(const Asset<ComputeShader>& shader, const ShaderValues& values) {
    m_commands.emplace_back(ComputeValuesCommand{shader, values});
}
void CommandBuffer::SetBuffer(const Asset<ComputeShader>& shader, PropertyName buffer,
                              const Asset<ComputeBuffer>& content) {
    m_commands.emplace_back(ComputeBufferCommand{shader, buffer, content});
}
void CommandBuffer::Dispatch(const Asset<ComputeShader>& shader, int kernel, int x, int y, int z) {
    m_commands.emplace_back(DispatchCommand{shader, kernel, x, y, z});
}
void CommandBuffer::BeginDebugGroup(const std::string& group) {
    m_commands.emplace_back(DebugGroupCommand{.name = group, .begins = true});
}
void CommandBuffer::EndDebugGroup(const std::string& group) {
    m_commands.emplace_back(DebugGroupCommand{.name = group, .begins = false});
}

void CommandBuffer::Execute() const {
    const bool hasGpuContext = gl.DrawElements != nullptr;
    if (!hasGpuContext) return;
    for (const Command& command : m_commands) std::visit(CommandRunner(), command);
}

}  // namespace engine
