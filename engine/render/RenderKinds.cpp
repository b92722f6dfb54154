#include "engine/render/RenderKinds.h"

#include "engine/assets/AssetKinds.h"
#include "engine/render/Material.h"
#include "engine/render/Renderer.h"
#include "engine/render/Texture.h"
#include "engine/render/model/Model.h"
#include "engine/scene/FieldValues.h"

namespace engine::render {

namespace {

Asset<Texture> FindTexture(const std::string& key) {
    const std::any found = FieldReader::LoadAsset(typeid(Texture), key);
    const auto* texture = std::any_cast<Asset<Texture>>(&found);
    if (!texture || !*texture) return nullptr;
    // The graphics card gets it while things load, not in the frame that shows them all.
    (*texture)->Native();
    return *texture;
}

}  // namespace

void RegisterAssetKinds() {
    AssetKinds::Register<Texture>(
        "texture", [](std::string bytes, const std::string& key) { return Texture::Decode(bytes, key); });
    AssetKinds::Register<Shader>("shader", &AssetKinds::Bytes, &Shader::Parse);
    AssetKinds::Register<Material>("material", &AssetKinds::Bytes, [](std::string json, const std::string&) {
        return Material::Load(json, &FindTexture);
    });
    AssetKinds::Register<Template>(
        "model", [](std::string bytes, const std::string&) { return model::Read(bytes); },
        [](const std::shared_ptr<const model::Parts>& parts, const std::string& key) {
            return model::Build(*parts, key);
        });
    // For those who choose among several meshes: a model's first one alone.
    AssetKinds::RegisterForm<Mesh, Template>("model", [](const Asset<Template>& model) {
        const auto renderer = model->Root().GetComponentBelow<Renderer>(true);
        return renderer ? renderer->Mesh() : nullptr;
    });
}

}  // namespace engine::render
