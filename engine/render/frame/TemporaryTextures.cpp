#include "engine/render/frame/TemporaryTextures.h"

#include <algorithm>

#include "engine/render/ShaderValues.h"
#include "engine/render/frame/FullScreen.h"
#include "engine/render/gpu/Functions.h"

namespace engine {

namespace {

struct Pooled {
    Asset<RenderTexture> texture;
    bool free;
    /// Number of frames since the texture was released.
    int idleFrames;
};

std::vector<Pooled>& Pool() {
    static std::vector<Pooled>& pool = *new std::vector<Pooled>;
    return pool;
}

/// The set of the innermost TemporaryTextures::Scope.
TemporaryTextures* g_current = nullptr;

}  // namespace

// --- The pool

Asset<RenderTexture> RenderTexture::GetTemporary(const TextureDescription& description) {
    const auto found = std::ranges::find_if(Pool(), [&](const Pooled& pooled) {
        return pooled.free && pooled.texture && pooled.texture->Description() == description;
    });
    Asset<RenderTexture> texture;
    if (found != Pool().end()) {
        found->free = false;
        texture = found->texture;
    } else {
        texture = Asset<RenderTexture>::Make(description, "Temporary");
        Pool().push_back({.texture = texture, .free = false, .idleFrames = 0});
    }

    // The previous user may have changed these settings and the pixels.
    texture->filter = TextureFilter::Bilinear;
    texture->wrap = TextureWrap::Clamp;
    const bool hasGpuContext = gl.Clear != nullptr;
    // ClearTarget() can only clear colours, not integers.
    const bool canBeCleared = description.format != TextureFormat::Numbers;
    if (hasGpuContext && canBeCleared)
        ClearTarget(*texture, /*colour=*/true, /*depth=*/true, Colour::Clear());
    return texture;
}

/// Returns the texture to the pool. Does nothing for null and for other textures.
void RenderTexture::ReleaseTemporary(const Asset<RenderTexture>& texture) {
    const auto found = std::ranges::find(Pool(), texture, &Pooled::texture);
    if (found == Pool().end() || found->free) return;
    found->free = true;
    found->idleFrames = 0;
}

void FreeIdleTextures() {
    constexpr int MostIdleFrames = 30;
    for (Pooled& pooled : Pool()) {
        if (pooled.free) ++pooled.idleFrames;
    }
    std::erase_if(Pool(),
                  [](const Pooled& pooled) { return pooled.free && pooled.idleFrames > MostIdleFrames; });
}

// --- Textures by name

TemporaryTextures& TemporaryTextures::Current() {
    static TemporaryTextures& betweenFrames = *new TemporaryTextures;
    return g_current ? *g_current : betweenFrames;
}

void TemporaryTextures::Request(PropertyName name, const TextureDescription& description,
                                TextureFilter filter) {
    Release(name);  // the earlier texture of that name, if there is one
    Asset<RenderTexture> texture = RenderTexture::GetTemporary(description);
    texture->filter = filter;
    ShaderGlobals().SetTexture(name, texture);
    m_held.emplace_back(name, std::move(texture));
}

void TemporaryTextures::Release(PropertyName name) {
    const auto found = std::ranges::find(m_held, name, &std::pair<PropertyName, Asset<RenderTexture>>::first);
    if (found == m_held.end()) return;
    // Another texture may have become the global value since Request().
    if (ShaderGlobals().GetTexture(name) == found->second) ShaderGlobals().SetTexture(name, nullptr);
    RenderTexture::ReleaseTemporary(found->second);
    m_held.erase(found);
}

void TemporaryTextures::ReleaseAll() {
    while (!m_held.empty()) Release(m_held.back().first);
}

const Asset<RenderTexture>* TemporaryTextures::Find(PropertyName name) const {
    const auto found = std::ranges::find(m_held, name, &std::pair<PropertyName, Asset<RenderTexture>>::first);
    return found == m_held.end() ? nullptr : &found->second;
}

TemporaryTextures::Scope::Scope(TemporaryTextures& temporaries)
    : m_temporaries(temporaries), m_before(g_current) {
    g_current = &temporaries;
}
TemporaryTextures::Scope::~Scope() {
    m_temporaries.ReleaseAll();
    g_current = m_before;
}

}  // namespace engine
