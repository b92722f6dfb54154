#pragma once

#include <utility>
#include <vector>

#include "engine/render/PropertyName.h"
#include "engine/render/Texture.h"

namespace engine {

/// The named textures that commands request, each published as a global under its name while it is held.
class Temporaries {
public:
    /// Those of the running camera's frame, or of the time between frames.
    static Temporaries& Current();

    void Request(PropertyName name, const TextureDescription& description, TextureFilter filter);
    void Release(PropertyName name);
    void ReleaseAll();
    /// None when the name isn't held.
    const Asset<RenderTexture>* Find(PropertyName name) const;

    /// Makes this the current one as long as it lives.
    class Scope {
    public:
        explicit Scope(Temporaries& temporaries);
        ~Scope();

    private:
        Temporaries& m_temporaries;
        Temporaries* m_before;
    };

private:
    std::vector<std::pair<PropertyName, Asset<RenderTexture>>> m_held;
};

/// Frees pooled textures that nobody has asked for during the last frames. Once a frame.
void TidyTemporaries();

}  // namespace engine
