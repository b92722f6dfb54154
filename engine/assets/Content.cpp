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

/// Registers how to load the files of each kind. A "json" file can be loaded as either of two types. If
/// another asset needs the file, it's loaded as a TextFile, which is registered first.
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
    // Read the shipped catalog files now, before other code adds location transforms, which can lead to
    // downloaded files instead. Each catalog uses the shipped files until its first Clear().
    loader->spaceCatalog.Reset();
    loader->clientCatalog.Reset();
    application.AddStep(FrameMoment::Devices, [loader] { loader->Update(); });
}

std::shared_ptr<SceneLoad> LoadScene(const std::string& name, SceneMode mode) {
    auto load = Catalog::OfClient().LoadScene(name, mode);
    // A request for a wrong name fails at once, without a log line. Later errors, such as a damaged file, are
    // logged by the request itself.
    if (load->Status() == LoadStatus::Failed) LogError("The scene can't be opened: {0}", load->Error());
    return load;
}

}  // namespace engine
