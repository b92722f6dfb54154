#pragma once

#include <utility>
#include <vector>

#include "engine/render/PropertyName.h"
#include "engine/render/Texture.h"

namespace engine {

/// Temporary textures that command buffers request by name. Until a texture is released, shaders can read it
/// as the global value of that name.
class TemporaryTextures {
public:
    /// Returns the temporary textures of the camera frame that is being drawn. If there is no such frame,
    /// returns a separate set.
    static TemporaryTextures& Current();

    /// Makes a temporary texture readable for shaders as the global value `name`.
    void Request(PropertyName name, const TextureDescription& description, TextureFilter filter);
    /// Returns the texture that was requested with this name to the pool, if there is one.
    void Release(PropertyName name);
    void ReleaseAll();
    /// Returns the texture that was requested with this name, or null if there is none.
    const Asset<RenderTexture>* Find(PropertyName name) const;

    /// Makes `temporaries` the current set until the end of the scope, and then releases all of its textures.
    class Scope {
    public:
        explicit Scope(TemporaryTextures& temporaries);
        ~Scope();

    private:
        TemporaryTextures& m_temporaries;
        TemporaryTextures* m_before;
    };

private:
    std::vector<std::pair<PropertyName, Asset<RenderTexture>>> m_held;
};

/// Frees pooled textures that haven't been used for 30 frames. Call this once per frame.
void FreeIdleTextures();

}  // namespace engine
