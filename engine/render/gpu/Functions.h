#pragma once

// Must come first, because the header with the extensions needs it.
#include <GLES3/gl32.h>

#include <GLES2/gl2ext.h>

#include <cstdint>
#include <functional>
#include <string>

// clang-format off
// All OpenGL functions that the engine calls, without the prefix "gl".
#define ENGINE_GL_FUNCTIONS(F) \
    F(ActiveTexture) F(AttachShader) F(BindBuffer) F(BindBufferBase) F(BindBufferRange) F(BindFramebuffer) \
    F(BindImageTexture) F(BindRenderbuffer) F(BindTexture) F(BindVertexArray) F(BindVertexBuffer) F(BlendFunc) \
    F(BlitFramebuffer) F(BufferData) F(BufferSubData) F(CheckFramebufferStatus) F(Clear) F(ClearBufferfv) \
    F(ClearColor) F(ClearDepthf) F(ClientWaitSync) F(ColorMask) F(CompileShader) F(CopyBufferSubData) \
    F(CopyImageSubData) \
    F(CreateProgram) F(CreateShader) F(CullFace) F(DebugMessageCallback) F(DebugMessageControl) \
    F(DeleteBuffers) F(DeleteFramebuffers) F(DeleteProgram) F(DeleteRenderbuffers) F(DeleteShader) \
    F(DeleteSync) F(DeleteTextures) F(DeleteVertexArrays) F(DepthFunc) F(DepthMask) F(Disable) \
    F(DisableVertexAttribArray) \
    F(DispatchCompute) F(DrawArrays) F(DrawBuffers) F(DrawElements) F(DrawElementsInstanced) F(Enable) \
    F(EnableVertexAttribArray) F(FenceSync) F(Finish) F(Flush) F(FramebufferRenderbuffer) \
    F(FramebufferTexture2D) F(FramebufferTextureLayer) \
    F(FrontFace) F(GenBuffers) F(GenFramebuffers) F(GenRenderbuffers) F(GenTextures) F(GenVertexArrays) \
    F(GenerateMipmap) F(GetActiveUniform) F(GetError) F(GetIntegerv) F(GetProgramInfoLog) \
    F(GetProgramInterfaceiv) F(GetProgramiv) F(GetProgramResourceiv) F(GetProgramResourceName) \
    F(GetShaderInfoLog) F(GetShaderiv) F(GetString) F(GetStringi) F(GetUniformBlockIndex) F(GetUniformiv) \
    F(GetUniformLocation) F(InvalidateFramebuffer) F(LinkProgram) F(MapBufferRange) F(MemoryBarrier) \
    F(PixelStorei) F(PolygonOffset) F(PopDebugGroup) F(PushDebugGroup) F(ReadBuffer) F(ReadPixels) \
    F(RenderbufferStorageMultisample) F(ShaderSource) F(TexParameterf) F(TexParameteri) \
    F(TexStorage2D) F(TexStorage3D) F(TexSubImage2D) F(Uniform1fv) F(Uniform1i) F(Uniform1iv) F(Uniform2fv) \
    F(Uniform3fv) \
    F(Uniform4fv) F(UniformBlockBinding) F(UniformMatrix3fv) F(UniformMatrix4fv) F(UnmapBuffer) F(UseProgram) \
    F(VertexAttrib4f) F(VertexAttribBinding) F(VertexAttribFormat) F(VertexAttribIFormat) \
    F(VertexBindingDivisor) F(Viewport)
// clang-format on

namespace engine {

/// The OpenGL functions. The engine only calls them through `gl`, so that a benchmark can replace them by
/// functions that do nothing.
struct GlFunctions {
#define F(name) decltype(&::gl##name) name = nullptr;
    ENGINE_GL_FUNCTIONS(F)
#undef F

    /// Loads all functions. Throws a runtime_error that names those that the driver lacks. `find` returns the
    /// address of an OpenGL function.
    void Load(void* (*find)(const char* name));
    /// Returns functions that do nothing and return 0.
    static GlFunctions NoOps();
};

/// All functions are null until there is a GpuContext.
extern GlFunctions gl;

}  // namespace engine
