#include "engine/assets/Content.h"

#include "engine/assets/AssetKinds.h"
#include "engine/assets/AssetLoader.h"
#include "engine/base/Log.h"
#include "engine/scene/Application.h"
#include "engine/scene/FieldValues.h"

namespace engine {

namespace {

Asset<TextFile> ReadText(std::string bytes, const std::string& /*key*/) {
    return Asset<TextFile>::Make(TextFile{std::move(bytes)});
}

Asset<JsonData> ReadData(std::string bytes, const std::string& /*key*/) {
    return Asset<JsonData>::Make(JsonData::Parse(TextFile{std::move(bytes)}.Text()));
}

Asset<Template> BuildTemplate(const Asset<JsonData>& data, const std::string& key) {
    return Asset<Template>::Make(*data, key);
}

void RegisterKinds() {
    AssetKinds::Register<Template>("template", &ReadData, &BuildTemplate);
    AssetKinds::Register<JsonData>("scene", &ReadData);
    AssetKinds::Register<TextFile>("text", &ReadText);
    AssetKinds::Register<TextFile>("json", &ReadText);
    AssetKinds::Register<JsonData>("json", &ReadData);
}

}  // namespace

void assets::Start(Application& application) {
    RegisterKinds();
    FieldReader::SetAssetLoader(&AssetLoader::LoadField);
    const auto loader = std::make_shared<AssetLoader>();
    // Before any transform: until it's cleared, each catalog has what was shipped.
    loader->shared.Reset();
    loader->internal.Reset();
    application.AddStep(FrameMoment::Devices, [loader] { loader->Step(); });
}

std::shared_ptr<SceneLoad> LoadScene(const std::string& name, SceneMode mode) {
    auto load = Catalog::Internal().LoadScene(name, mode);
    // Damage is reported where it's found; nobody else would tell of a wrong name.
    if (load->Status() == LoadStatus::Failed) LogError("The scene can't be opened: {0}", load->Error());
    return load;
}

}  // namespace engine
