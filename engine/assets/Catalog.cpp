#include "engine/assets/Catalog.h"

#include <algorithm>
#include <unordered_set>

#include "engine/assets/AssetLoader.h"
#include "engine/assets/CatalogFile.h"
#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/scene/Application.h"

namespace engine {

Catalog& Catalog::OfSpace() { return AssetLoader::Get().spaceCatalog; }
Catalog& Catalog::OfClient() { return AssetLoader::Get().clientCatalog; }
Event<const std::string&>& Catalog::OnUnreadableFile() { return AssetLoader::Get().unreadable; }

// --- File locations

void Catalog::RemoveLocationTransform(const LocationTransform& transform) {
    const auto last = std::find(m_transforms.rbegin(), m_transforms.rend(), transform);
    if (last == m_transforms.rend()) return;

    // base() of a reverse iterator refers to the element after it, so go one step further first.
    m_transforms.erase(std::next(last).base());
}

std::string Catalog::TransformLocation(std::string location) const {
    for (const LocationTransform& transform : m_transforms) location = transform(location);
    return location;
}

void Catalog::SetPackage(const std::string& folder, bool useLocal) {
    const bool onlyShipped = folder.empty() || useLocal;
    m_packageFolder = onlyShipped ? "" : folders::Persistent() + "/" + folder + "/";
}

void Catalog::Clear() {
    m_ownFile = nullptr;
    m_hasReadOwnFile = false;
    m_addedFiles.clear();
}

void Catalog::Reset() {
    Clear();
    SetPackage(/*folder=*/"", /*useLocal=*/false);
    ReadOwnFile();
}

/// Reads this catalog's own file: "catalog.json", or the one that "settings.json" names instead. Leaves
/// `m_ownFile` null if the file is missing or damaged.
void Catalog::ReadOwnFile() {
    m_hasReadOwnFile = true;

    std::string name = "catalog.json";
    const std::string settings = TransformLocation(folders::Content() + "/settings.json");
    CatchAndLog(settings, [&] {
        if (files::Exists(settings)) name = JsonData::Parse(files::Read(settings)).At("catalog").AsText();
    });

    const std::string path = TransformLocation(folders::Content() + "/" + name);
    // It isn't an error if the catalog file is missing: a space's package doesn't need one. This catalog then
    // has no keys of its own.
    const bool isUndamaged = CatchAndLog(path, [&] {
        if (files::Exists(path)) m_ownFile = CatalogFile::Read(path);
    });
    if (!isUndamaged) OnUnreadableFile().Raise(path);
}

/// Looks `key` up in the catalog files: first in the one at `catalogPath`, if that isn't empty, then in this
/// catalog's own file and in those from LoadCatalog(), at last in OfClient(). The result has no `entry` if
/// the key is unknown.
Catalog::Found Catalog::Find(const std::string& key, const std::string& catalogPath) {
    if (!catalogPath.empty()) {
        for (const auto& added : m_addedFiles) {
            if (added->Path() != catalogPath) continue;
            if (const Found found = FindIn(added, key); found.entry) return found;
        }
    }

    if (!m_hasReadOwnFile) ReadOwnFile();
    if (const Found found = FindIn(m_ownFile, key); found.entry) return found;

    // Of the files from LoadCatalog(), the one added last comes first.
    for (auto added = m_addedFiles.rbegin(); added != m_addedFiles.rend(); ++added) {
        if (const Found found = FindIn(*added, key); found.entry) return found;
    }

    const bool isClientCatalog = this == &OfClient();
    if (isClientCatalog) return Found();
    return OfClient().Find(key, /*catalogPath=*/"");
}

/// Looks `key` up in one catalog file, which may be null. The result has no `entry` if the key isn't there.
Catalog::Found Catalog::FindIn(const std::shared_ptr<const CatalogFile>& file, const std::string& key) const {
    return {.catalog = this, .file = file, .entry = file ? file->Find(key) : nullptr};
}

/// Returns the file of a catalog entry, which can be on the device or on a server.
std::unique_ptr<AssetFile> Catalog::FileOf(const Found& found) {
    const CatalogEntry& entry = *found.entry;
    std::vector<std::string> locations = found.catalog->LocationsOf(found);
    // Files with the same name and checksum are loaded only once. If there is no checksum, name the file
    // after its real location: the same catalog entry can lead to different files, because packages and
    // location transforms change.
    std::string name = entry.sha256.empty() ? locations.front() : found.file->Folder() + "/" + entry.url;
    return std::make_unique<AssetFile>(std::move(name), std::move(locations), entry.size, entry.sha256);
}

/// Returns the locations where the file of a catalog entry may be, in the order in which to try them.
std::vector<std::string> Catalog::LocationsOf(const Found& found) const {
    const CatalogEntry& entry = *found.entry;
    if (!entry.HasRelativeUrl()) return {TransformLocation(entry.url)};

    std::vector<std::string> locations;
    const std::string shippedFolder = folders::Content(), folder = found.file->Folder();
    const bool isShippedCatalog = folder == shippedFolder;

    // A file of the downloaded package replaces the shipped file with the same path.
    if (isShippedCatalog && !m_packageFolder.empty()) locations.push_back(m_packageFolder + entry.url);

    locations.push_back(TransformLocation(folder + "/" + entry.url));

    // Also look among the files that were shipped with the client. A downloaded catalog lists shipped files
    // that are still up to date, but its folder doesn't contain them.
    if (!isShippedCatalog) locations.push_back(shippedFolder + "/" + entry.url);
    return locations;
}

/// Returns the entries of the asset `key` and of all assets that it needs, each with its key. Dependencies
/// come first, `key` comes last.
std::vector<std::pair<std::string, Catalog::Found>> Catalog::NeededEntries(const std::string& key,
                                                                           const Found& found) {
    // This is a depth-first search. It keeps its own stack instead of calling itself, because chains of
    // dependencies can be long.
    struct Visited {
        std::string key;
        Found found;
        /// Index of the next dependency to visit.
        size_t nextDependency = 0;
    };
    std::vector<Visited> stack{{key, found}};
    std::unordered_set<std::string> seenKeys{key};
    std::vector<std::pair<std::string, Found>> needed;

    while (!stack.empty()) {
        Visited& asset = stack.back();
        const std::vector<std::string>& dependencies = asset.found.entry->deps;

        // All dependencies are in the result, so the asset itself can follow.
        if (asset.nextDependency == dependencies.size()) {
            needed.emplace_back(std::move(asset.key), std::move(asset.found));
            stack.pop_back();
            continue;
        }

        const std::string& dependency = dependencies[asset.nextDependency];
        ++asset.nextDependency;
        const bool isNew = seenKeys.insert(dependency).second;
        if (!isNew) continue;

        const std::string& catalogPath = asset.found.file->Path();
        Found foundDependency = Find(dependency, catalogPath);
        if (foundDependency.entry)
            stack.push_back({dependency, std::move(foundDependency)});
        else
            LogError("{0}: \"{1}\" needs \"{2}\", which isn't in any catalog", catalogPath, asset.key,
                     dependency);
    }
    return needed;
}

/// Returns the job that loads the asset `key`; null if no catalog has it. Throws if it isn't of this type.
std::shared_ptr<AssetJob> Catalog::JobFor(const std::string& key, std::type_index type,
                                          const std::string& catalogPath) {
    const Found found = Find(key, catalogPath);
    if (!found.entry) return nullptr;

    const AssetKinds::Entry* kind = AssetKinds::Find(found.entry->kind, type);
    if (!kind)
        throw InvalidArgumentError("\"" + key + "\" is a " + found.entry->kind +
                                   " and can't be loaded as another type");
    return AssetJob::FindOrCreate(key, kind, FileOf(found));
}

// --- Loading

/// Begins to load the asset `key` and everything that it needs. AssetLoader completes `load` in a frame after
/// `m_startFrame`, even if the request fails here.
void Catalog::Begin(const std::shared_ptr<LoadRequest>& load, const std::string& key, std::type_index type,
                    const std::string& catalogPath) {
    AssetLoader& loader = AssetLoader::Get();
    load->m_catalog = this;
    load->m_catalogPath = catalogPath;
    load->m_startFrame = Application::Get().clock.FrameCount();
    loader.Add(load);

    try {
        const std::shared_ptr<AssetJob> requestedJob = JobFor(key, type, catalogPath);
        if (!requestedJob) {
            load->End(LoadStatus::Failed, "No catalog has \"" + key + "\"");
            return;
        }

        // The last entry is the requested asset itself, which has its job already.
        auto dependencies = NeededEntries(key, Find(key, catalogPath));
        dependencies.pop_back();
        for (const auto& [assetKey, asset] : dependencies) {
            // Skip dependencies of an unknown kind, which nothing could load.
            if (const AssetKinds::Entry* kind = AssetKinds::FindFirst(asset.entry->kind))
                load->m_jobs.push_back(AssetJob::FindOrCreate(assetKey, kind, FileOf(asset)));
        }
        load->m_jobs.push_back(requestedJob);

        for (const auto& job : load->m_jobs) loader.FetchFile(*job);
    } catch (const InvalidArgumentError& error) {
        // JobFor() throws this error if the asset has another type.
        load->End(LoadStatus::Failed, error.what());
    }
}

std::shared_ptr<InstanceLoad> Catalog::Instantiate(const std::string& key, SceneObject* parent,
                                                   const std::string& catalogPath) {
    auto load = std::make_shared<InstanceLoad>();
    load->m_parent = parent;
    Begin(load, key, typeid(Template), catalogPath);
    return load;
}

/// Keeps the template `source` loaded for as long as the object that was made from it exists.
void Catalog::KeepTemplateLoaded(const Ref<SceneObject>& instance, const Asset<Template>& source) {
    m_instances[instance] = source;

    // Each time the number of entries has doubled, remove those of destroyed objects: many objects are
    // destroyed with their scene or parent, without ReleaseInstance().
    if (m_instances.size() < m_instanceLimit) return;
    std::erase_if(m_instances, [](const auto& entry) { return !entry.first; });
    m_instanceLimit = std::max(SmallestInstanceLimit, m_instances.size() * 2);
}

void Catalog::ReleaseInstance(SceneObject* instance) {
    if (!instance) return;
    m_instances.erase(instance);
    instance->Destroy();
}

std::shared_ptr<SceneLoad> Catalog::LoadScene(const std::string& key, SceneMode mode, bool activate) {
    auto load = std::make_shared<SceneLoad>();
    load->m_name = key;
    load->m_mode = mode;
    load->m_activate = activate;

    // Use the scene's version for this build profile (phone, desktop or headset), if it's in the same catalog
    // file as the plain scene. A version in another catalog file belongs to a different scene with the same
    // name.
    const std::string profileKey = key + "@" + Settings::Get().profile;
    const Found profileScene = Find(profileKey, /*catalogPath=*/"");
    const Found plainScene = Find(key, /*catalogPath=*/"");
    const bool usesProfileScene =
        profileScene.entry && (!plainScene.entry || plainScene.file == profileScene.file);

    Begin(load, usesProfileScene ? profileKey : key, typeid(JsonData), /*catalogPath=*/"");
    return load;
}

std::shared_ptr<PreloadedAssets> Catalog::Preload(const std::string& key) {
    auto assets = std::make_shared<PreloadedAssets>();
    assets->m_catalog = this;
    assets->m_startFrame = Application::Get().clock.FrameCount();
    AssetLoader& loader = AssetLoader::Get();
    loader.Add(assets);

    const Found found = Find(key, /*catalogPath=*/"");
    if (found.entry) {
        for (const auto& [assetKey, asset] : NeededEntries(key, found)) {
            const std::string& kindName = asset.entry->kind;
            const AssetKinds::Entry* kind = AssetKinds::FindFirst(kindName);
            // Scenes and templates have components, whose code may be in a module that isn't loaded yet.
            const bool canBePreloaded = kind && kindName != "scene" && kindName != "template";
            if (canBePreloaded)
                assets->m_jobs.push_back(AssetJob::FindOrCreate(assetKey, kind, FileOf(asset)));
        }
    }

    // If there is nothing to preload, the request succeeds, even if no catalog has this key.
    if (assets->m_jobs.empty()) assets->End(LoadStatus::Succeeded);

    for (const auto& job : assets->m_jobs) loader.FetchFile(*job);
    return assets;
}

std::shared_ptr<LoadRequest> Catalog::Download(const std::string& key, const std::string& catalogPath) {
    auto load = std::make_shared<LoadRequest>();
    // Fail if any of the files can't be downloaded.
    load->m_needsAll = true;
    load->m_startFrame = Application::Get().clock.FrameCount();
    AssetLoader& loader = AssetLoader::Get();
    loader.Add(load);

    const Found found = Find(key, catalogPath);
    if (!found.entry) {
        load->End(LoadStatus::Failed, "No catalog has \"" + key + "\"");
        return load;
    }

    // Jobs without a kind only download their file.
    constexpr const AssetKinds::Entry* OnlyDownload = nullptr;
    bool areAllOnDevice = true;
    for (const auto& [assetKey, asset] : NeededEntries(key, found)) {
        const auto job = AssetJob::FindOrCreate(assetKey, OnlyDownload, FileOf(asset));
        load->m_jobs.push_back(job);
        if (!job->GetFetch()->file->IsOnDevice()) areAllOnDevice = false;
    }

    if (areAllOnDevice) {
        load->End(LoadStatus::Succeeded);
    } else {
        for (const auto& job : load->m_jobs) loader.FetchFile(*job);
    }
    return load;
}

std::shared_ptr<LoadRequest> Catalog::LoadCatalog(const std::string& path) {
    auto load = std::make_shared<LoadRequest>();
    load->m_startFrame = Application::Get().clock.FrameCount();
    AssetLoader::Get().Add(load);

    try {
        auto file = CatalogFile::Read(path);
        // If the file was added before, replace it.
        std::erase_if(m_addedFiles, [&](const auto& known) { return known->Path() == path; });
        m_addedFiles.push_back(std::move(file));
        load->End(LoadStatus::Succeeded);
    } catch (const std::exception& error) {
        load->End(LoadStatus::Failed, error.what());
    }
    return load;
}

void Catalog::ClearCached(const std::string& key, const std::string& catalogPath) {
    const Found found = Find(key, catalogPath);
    if (!found.entry) return;
    for (const auto& [assetKey, asset] : NeededEntries(key, found)) FileOf(asset)->ClearCached();
}

bool Catalog::ClearDownloads() {
    return CatchAndLog("Deleting downloaded assets", [] { files::Remove(AssetFile::CacheFolder()); });
}

}  // namespace engine
