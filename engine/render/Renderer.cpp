#include "engine/render/Renderer.h"

#include "engine/render/frame/DrawWorld.h"

namespace engine {

namespace {

constexpr std::string_view OwnSuffix = " (Instance)";

}  // namespace

void Renderer::SetMesh(Asset<engine::Mesh> value) {
    mesh = std::move(value);
    MarkChanged();
}

void Renderer::MarkChanged() { DrawWorld::Get().OnRendererChanged(*this); }

const std::vector<Asset<Material>>& Renderer::OwnMaterials() {
    m_ownMaterials.resize(sharedMaterials.size());
    for (size_t i = 0; i < m_ownMaterials.size(); ++i) {
        const bool needsCopy = sharedMaterials[i] && m_ownMaterials[i] != sharedMaterials[i];
        if (!needsCopy) continue;

        Asset<Material> copy = Asset<Material>::Make(*sharedMaterials[i]);
        // The material may itself be another renderer's copy, whose name already has the suffix.
        if (!copy->name.ends_with(OwnSuffix)) copy->name += OwnSuffix;
        sharedMaterials[i] = copy;
        m_ownMaterials[i] = std::move(copy);
        MarkChanged();
    }
    return sharedMaterials;
}

Asset<Material> Renderer::OwnMaterial() {
    const std::vector<Asset<Material>>& own = OwnMaterials();
    return own.empty() ? nullptr : own.front();
}

void Renderer::SetSharedMaterials(std::vector<Asset<Material>> materials) {
    sharedMaterials = std::move(materials);
    MarkChanged();
}

void Renderer::SetSharedMaterial(Asset<Material> material) {
    if (sharedMaterials.empty()) sharedMaterials.emplace_back();
    sharedMaterials.front() = std::move(material);
    MarkChanged();
}

void Renderer::SetCastsShadows(bool casts) {
    castShadows = casts;
    MarkChanged();
}

void Renderer::SetReceivesShadows(bool receives) {
    receiveShadows = receives;
    MarkChanged();
}

void Renderer::SetPropertyBlock(const PropertyBlock& block) {
    // Most renderers never have a block, so create it only if it's needed.
    if (!m_block && block.Empty()) return;
    if (!m_block) m_block = std::make_unique<PropertyBlock>();
    *m_block = block;
    DrawWorld::Get().OnPropertyBlockChanged(*this);
}

const PropertyBlock& Renderer::GetPropertyBlock() const {
    static const PropertyBlock none;
    return m_block ? *m_block : none;
}

Bounds Renderer::WorldBounds() const {
    const Matrix& toWorld = Anchor().WorldMatrix();
    if (!mesh) return {toWorld.Position(), {}};
    return mesh->GetBounds().Transformed(toWorld);
}

void Renderer::OnJoin() { DrawWorld::Get().Add(*this); }
void Renderer::OnLeave() { DrawWorld::Get().Remove(*this); }

void SkinnedMeshRenderer::SetRootBone(engine::Transform* bone) {
    rootBone = bone;
    MarkChanged();
}

void SkinnedMeshRenderer::SetUpdateWhenOffScreen(bool updates) {
    updateWhenOffScreen = updates;
    MarkChanged();
}

void SkinnedMeshRenderer::SetBlendShapeWeight(size_t slot, float weight) {
    if (weights.size() <= slot) weights.resize(slot + 1);
    weights[slot] = weight;
    ++m_weightsVersion;
}

}  // namespace engine
