#include "engine/assets/Resources.h"

#include "engine/assets/AssetJob.h"
#include "engine/assets/AssetLoader.h"
#include "engine/assets/CatalogFile.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Folders.h"
#include "engine/scene/Application.h"

namespace engine {

namespace {

/// Returns the catalog file that the build writes for all resources, or null if it's missing or damaged.
const CatalogFile* ResourceCatalog() {
    static auto& list = *new std::shared_ptr<const CatalogFile>;
    static auto& read = *new std::string;
    const std::string path = folders::Content() + "/resources.json";
    if (path != read) {
        read = path;
        list = nullptr;
        CatchAndLog(path, [&] { list = CatalogFile::Read(path); });
    }
    return list.get();
}

}  // namespace

std::shared_ptr<AssetJob> Resources::JobFor(const std::string& path, std::type_index type) {
    const CatalogFile* list = ResourceCatalog();
    if (!list) return nullptr;
    const CatalogEntry* entry = list->Find(path + "@" + Settings::Get().profile);
    if (!entry) entry = list->Find(path);
    const AssetKinds::Entry* kind = entry ? AssetKinds::Find(entry->kind, type) : nullptr;
    if (!kind) return nullptr;
    const std::string place = list->Folder() + "/" + entry->url;
    return AssetJob::FindOrCreate(
        path, kind, std::make_unique<AssetFile>(place, std::vector{place}, entry->size, entry->sha256));
}

std::any Resources::Find(const std::string& path, std::type_index type) {
    std::any asset;
    CatchAndLog("\"" + path + "\"", [&] {
        if (const auto job = JobFor(path, type)) asset = job->GetAsset();
    });
    return asset;
}

void Resources::Begin(const std::shared_ptr<LoadRequest>& load, const std::string& path,
                      std::type_index type) {
    AssetLoader& loader = AssetLoader::Get();
    load->m_frame = Application::Get().clock.FrameCount();
    loader.Add(load);
    const auto job = JobFor(path, type);
    if (!job) return load->End(LoadStatus::Failed, "There is no resource \"" + path + "\"");
    load->m_jobs.push_back(job);
    loader.FetchFile(*job);
}

std::vector<std::string> Resources::List(const std::string& folder, std::type_index type) {
    const CatalogFile* list = ResourceCatalog();
    std::vector<std::string> paths = list ? list->KeysBelow(folder + "/") : std::vector<std::string>();
    std::erase_if(paths, [&](const std::string& path) {
        return path.find('@') != std::string::npos || !AssetKinds::Find(list->Find(path)->kind, type);
    });
    return paths;
}

}  // namespace engine
