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
    // Both are never destroyed, so that this function works until the process ends.
    static auto& catalog = *new std::shared_ptr<const CatalogFile>;
    // The path from which `catalog` was read. Tests change the content folder, so compare the path each time.
    static auto& catalogPath = *new std::string;

    const std::string path = folders::Content() + "/resources.json";
    if (path != catalogPath) {
        catalogPath = path;
        catalog = nullptr;
        CatchAndLog(path, [&] { catalog = CatalogFile::Read(path); });
    }
    return catalog.get();
}

}  // namespace

/// Returns the job that loads the resource, or null if there is no resource of this type at `path`.
std::shared_ptr<AssetJob> Resources::JobFor(const std::string& path, std::type_index type) {
    const CatalogFile* catalog = ResourceCatalog();
    if (!catalog) return nullptr;

    // Prefer the asset's version for this build profile (phone, desktop or headset), if there is one.
    const CatalogEntry* entry = catalog->Find(path + "@" + Settings::Get().profile);
    if (!entry) entry = catalog->Find(path);
    if (!entry) return nullptr;

    const AssetKinds::Entry* kind = AssetKinds::Find(entry->kind, type);
    if (!kind) return nullptr;

    const std::string location = catalog->Folder() + "/" + entry->url;
    auto file = std::make_unique<AssetFile>(/*name=*/location, /*locations=*/std::vector{location},
                                            entry->size, entry->sha256);
    return AssetJob::FindOrCreate(path, kind, std::move(file));
}

/// Returns the resource as an `Asset<T>`. Blocks until it's loaded. Returns an empty `std::any` if there is
/// no resource of this type at `path`, or if it's damaged.
std::any Resources::Find(const std::string& path, std::type_index type) {
    std::any asset;
    CatchAndLog("\"" + path + "\"", [&] {
        if (const auto job = JobFor(path, type)) asset = job->GetAsset();
    });
    return asset;
}

/// Begins to load a resource in the background. AssetLoader completes `load` in a frame after `m_startFrame`,
/// even if there is no such resource.
void Resources::Begin(const std::shared_ptr<LoadRequest>& load, const std::string& path,
                      std::type_index type) {
    AssetLoader& loader = AssetLoader::Get();
    load->m_startFrame = Application::Get().clock.FrameCount();
    loader.Add(load);
    const auto job = JobFor(path, type);
    if (!job) {
        load->End(LoadStatus::Failed, "There is no resource \"" + path + "\"");
        return;
    }

    load->m_jobs.push_back(job);
    loader.FetchFile(*job);
}

std::vector<std::string> Resources::List(const std::string& folder, std::type_index type) {
    const CatalogFile* catalog = ResourceCatalog();
    if (!catalog) return {};

    std::vector<std::string> paths = catalog->KeysWithPrefix(folder + "/");
    std::erase_if(paths, [&](const std::string& path) {
        // Versions for a build profile have keys such as "path@profile". JobFor() chooses among them.
        const bool isProfileVersion = path.find('@') != std::string::npos;
        return isProfileVersion || !AssetKinds::Find(catalog->Find(path)->kind, type);
    });
    return paths;
}

}  // namespace engine
