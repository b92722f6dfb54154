#include "engine/render/RenderKinds.h"

#include "engine/assets/AssetKinds.h"
#include "engine/render/Material.h"
#include "engine/render/Renderer.h"
#include "engine/render/Texture.h"
#include "engine/render/model/Model.h"
#include "engine/scene/FieldValues.h"

namespace engine::render {

namespace {

/// Loads a texture for Material::Load(). Returns null if there is none with this key.
Asset<Texture> FindTexture(const std::string& key) {
    const std::any found = FieldReader::LoadAsset(typeid(Texture), key);
    const auto* texture = std::any_cast<Asset<Texture>>(&found);
    if (!texture || !*texture) return nullptr;
    // Upload the texture now, while the scene is loading, instead of in the frame that first shows it.
    (*texture)->Native();
    return *texture;
}

}  // namespace

void RegisterAssetKinds() {
    // The first function of a kind runs on a background thread. Where there is a second one, it makes the
    // asset on the main thread, because it uses other assets.
    AssetKinds::Register<Texture>(
        "texture", [](std::string bytes, const std::string& key) { return Texture::Decode(bytes, key); });
    AssetKinds::Register<Shader>("shader", &AssetKinds::ReadBytes, &Shader::Parse);
    AssetKinds::Register<Material>(
        "material", &AssetKinds::ReadBytes,
        [](std::string json, const std::string&) { return Material::Load(json, &FindTexture); });
    AssetKinds::Register<Template>(
        "model", [](std::string bytes, const std::string&) { return model::Read(bytes); },
        [](const std::shared_ptr<const model::ModelData>& data, const std::string& key) {
            return model::Build(*data, key);
        });
    // A model can also be loaded as a Mesh, which is then the first mesh of the model. Components with a list
    // of meshes use this, for example for levels of detail.
    AssetKinds::RegisterConversion<Mesh, Template>("model", [](const Asset<Template>& model) {
        const auto renderer = model->Root().GetComponentBelow<Renderer>(/*withInactive=*/true);
        return renderer ? renderer->Mesh() : nullptr;
    });
}

}  // namespace engine::render
