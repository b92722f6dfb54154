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
    int idleFrames;
};

std::vector<Pooled>& Pool() {
    static std::vector<Pooled>& pool = *new std::vector<Pooled>;
    return pool;
}

TemporaryTextures* g_current = nullptr;

}  // namespace

// --- The pool

Asset<RenderTexture> RenderTexture::GetTemporary(const TextureDescription& description) {
    const auto found = std::ranges::find_if(Pool(), [&](const Pooled& p) {
        return p.free && p.texture && p.texture->Description() == description;
    });
    Asset<RenderTexture> texture;
    if (found != Pool().end()) {
        found->free = false;
        texture = found->texture;
    } else {
        texture = Asset<RenderTexture>::Make(description, "Temporary");
        Pool().push_back({texture, false, 0});
    }
    texture->filter = TextureFilter::Bilinear;
    texture->wrap = TextureWrap::Clamp;
    if (gl.Clear && description.format != TextureFormat::Numbers)
        ClearTarget(*texture, true, true, Colour::Clear());
    return texture;
}

void RenderTexture::ReleaseTemporary(const Asset<RenderTexture>& texture) {
    const auto found = std::ranges::find(Pool(), texture, &Pooled::texture);
    if (found == Pool().end() || found->free) return;
    found->free = true;
    found->idleFrames = 0;
}

void FreeIdleTextures() {
    std::erase_if(Pool(), [](Pooled& pooled) { return pooled.free && ++pooled.idleFrames > 30; });
}

// --- Textures by name

TemporaryTextures& TemporaryTextures::Current() {
    static TemporaryTextures& between = *new TemporaryTextures;
    return g_current ? *g_current : between;
}

void TemporaryTextures::Request(PropertyName name, const TextureDescription& description,
                                TextureFilter filter) {
    Release(name);
    Asset<RenderTexture> texture = RenderTexture::GetTemporary(description);
    texture->filter = filter;
    ShaderGlobals().SetTexture(name, texture);
    m_held.emplace_back(name, std::move(texture));
}

void TemporaryTextures::Release(PropertyName name) {
    const auto found = std::ranges::find(m_held, name, &std::pair<PropertyName, Asset<RenderTexture>>::first);
    if (found == m_held.end()) return;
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
