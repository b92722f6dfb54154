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
    m_package = onlyShipped ? "" : folders::Persistent() + "/" + folder + "/";
}

void Catalog::Clear() {
    m_own = nullptr;
    m_wasOwnRead = false;
    m_further.clear();
}

void Catalog::Reset() {
    Clear();
    SetPackage(/*folder=*/"", /*useLocal=*/false);
    ReadOwnCatalog();
}

void Catalog::ReadOwnCatalog() {
    m_wasOwnRead = true;

    // The file "settings.json" can name another catalog file.
    std::string name = "catalog.json";
    const std::string settings = TransformLocation(folders::Content() + "/settings.json");
    CatchAndLog(settings, [&] {
        if (files::Exists(settings)) name = JsonData::Parse(files::Read(settings)).At("catalog").AsText();
    });

    const std::string path = TransformLocation(folders::Content() + "/" + name);
    // It isn't an error if the catalog file is missing: a package doesn't need one. This catalog then has no
    // keys of its own.
    const bool isUndamaged = CatchAndLog(path, [&] {
        if (files::Exists(path)) m_own = CatalogFile::Read(path);
    });
    if (!isUndamaged) OnUnreadableFile().Raise(path);
}

Catalog::Found Catalog::Find(const std::string& key, const std::string& file) {
    if (!file.empty()) {
        for (const auto& further : m_further) {
            if (further->Path() != file) continue;
            if (const Found found = FindIn(further, key); found.entry) return found;
        }
    }

    if (!m_wasOwnRead) ReadOwnCatalog();
    if (const Found found = FindIn(m_own, key); found.entry) return found;

    // Of the further files, the one added last comes first.
    for (auto further = m_further.rbegin(); further != m_further.rend(); ++further) {
        if (const Found found = FindIn(*further, key); found.entry) return found;
    }

    const bool isClientCatalog = this == &OfClient();
    if (isClientCatalog) return Found();
    return OfClient().Find(key, /*file=*/"");
}

Catalog::Found Catalog::FindIn(const std::shared_ptr<const CatalogFile>& file, const std::string& key) const {
    return {.catalog = this, .file = file, .entry = file ? file->Find(key) : nullptr};
}

std::unique_ptr<AssetFile> Catalog::FileOf(const Found& found) {
    const CatalogEntry& entry = *found.entry;
    std::vector<std::string> locations = found.catalog->LocationsOf(found);
    // AssetJob takes files with the same name and checksum for the same file. Without a checksum, the name
    // alone must tell them apart. So use the first location as the name: packages and location transforms can
    // put different files behind the same catalog entry.
    std::string name = entry.sha256.empty() ? locations.front() : found.file->Folder() + "/" + entry.url;
    return std::make_unique<AssetFile>(std::move(name), std::move(locations), entry.size, entry.sha256);
}

std::vector<std::string> Catalog::LocationsOf(const Found& found) const {
    const CatalogEntry& entry = *found.entry;
    if (!entry.HasRelativeUrl()) return {TransformLocation(entry.url)};

    std::vector<std::string> locations;
    const std::string shippedFolder = folders::Content(), folder = found.file->Folder();
    const bool isShippedCatalog = folder == shippedFolder;

    // Files of the downloaded package replace shipped ones.
    if (isShippedCatalog && !m_package.empty()) locations.push_back(m_package + entry.url);

    locations.push_back(TransformLocation(folder + "/" + entry.url));

    // Also look among the files that were shipped with the client. A downloaded catalog lists shipped files
    // that are still up to date, but its folder doesn't contain them.
    if (!isShippedCatalog) locations.push_back(shippedFolder + "/" + entry.url);
    return locations;
}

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

        const std::string& file = asset.found.file->Path();
        Found foundDependency = Find(dependency, file);
        if (foundDependency.entry)
            stack.push_back({dependency, std::move(foundDependency)});
        else
            LogError("{0}: \"{1}\" needs \"{2}\", which isn't in any catalog", file, asset.key, dependency);
    }
    return needed;
}

std::shared_ptr<AssetJob> Catalog::JobFor(const std::string& key, std::type_index type,
                                          const std::string& file) {
    const Found found = Find(key, file);
    if (!found.entry) return nullptr;

    const AssetKinds::Entry* kind = AssetKinds::Find(found.entry->kind, type);
    if (!kind)
        throw InvalidArgumentError("\"" + key + "\" is a " + found.entry->kind +
                                   " and can't be loaded as another type");
    return AssetJob::FindOrCreate(key, kind, FileOf(found));
}

// --- Loading

void Catalog::Begin(const std::shared_ptr<LoadRequest>& load, const std::string& key, std::type_index type,
                    const std::string& file) {
    AssetLoader& loader = AssetLoader::Get();
    load->m_catalog = this;
    load->m_file = file;
    load->m_startFrame = Application::Get().clock.FrameCount();
    loader.Add(load);

    try {
        const std::shared_ptr<AssetJob> requestedJob = JobFor(key, type, file);
        if (!requestedJob) {
            load->End(LoadStatus::Failed, "No catalog has \"" + key + "\"");
            return;
        }

        // The last entry is the requested asset itself, which has its job already.
        auto dependencies = NeededEntries(key, Find(key, file));
        dependencies.pop_back();
        for (const auto& [name, found] : dependencies) {
            if (const AssetKinds::Entry* kind = AssetKinds::FindFirst(found.entry->kind))
                load->m_jobs.push_back(AssetJob::FindOrCreate(name, kind, FileOf(found)));
        }
        load->m_jobs.push_back(requestedJob);

        for (const auto& job : load->m_jobs) loader.FetchFile(*job);
    } catch (const InvalidArgumentError& error) {
        load->End(LoadStatus::Failed, error.what());
    }
}

std::shared_ptr<InstanceLoad> Catalog::Instantiate(const std::string& key, SceneObject* parent,
                                                   const std::string& file) {
    auto load = std::make_shared<InstanceLoad>();
    load->m_parent = parent;
    Begin(load, key, typeid(Template), file);
    return load;
}

void Catalog::RegisterInstance(const Ref<SceneObject>& instance, const Asset<Template>& source) {
    m_instances[instance] = source;

    // Remove the entries of destroyed objects now and then: many objects are destroyed with their scene or
    // parent, without ReleaseInstance().
    if (m_instances.size() < m_instanceLimit) return;
    std::erase_if(m_instances, [](const auto& entry) { return !entry.first; });
    m_instanceLimit = std::max<size_t>(64, m_instances.size() * 2);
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
    const Found profileScene = Find(profileKey, /*file=*/""), plainScene = Find(key, /*file=*/"");
    const bool usesProfileScene =
        profileScene.entry && (!plainScene.entry || plainScene.file == profileScene.file);

    Begin(load, usesProfileScene ? profileKey : key, typeid(JsonData), /*file=*/"");
    return load;
}

std::shared_ptr<PreloadedAssets> Catalog::Preload(const std::string& key) {
    auto assets = std::make_shared<PreloadedAssets>();
    assets->m_catalog = this;
    assets->m_startFrame = Application::Get().clock.FrameCount();
    AssetLoader& loader = AssetLoader::Get();
    loader.Add(assets);

    const Found found = Find(key, /*file=*/"");
    if (found.entry) {
        for (const auto& [name, needed] : NeededEntries(key, found)) {
            const std::string& kindName = needed.entry->kind;
            const AssetKinds::Entry* kind = AssetKinds::FindFirst(kindName);
            // The components of scenes and templates may belong to a code module that isn't loaded yet.
            const bool canBePreloaded = kind && kindName != "scene" && kindName != "template";
            if (canBePreloaded) assets->m_jobs.push_back(AssetJob::FindOrCreate(name, kind, FileOf(needed)));
        }
    }

    // There is nothing to preload, or no catalog has this key.
    if (assets->m_jobs.empty()) assets->End(LoadStatus::Succeeded);
    for (const auto& job : assets->m_jobs) loader.FetchFile(*job);
    return assets;
}

std::shared_ptr<LoadRequest> Catalog::Download(const std::string& key, const std::string& file) {
    auto load = std::make_shared<LoadRequest>();
    load->m_needsAll = true;
    load->m_startFrame = Application::Get().clock.FrameCount();
    AssetLoader& loader = AssetLoader::Get();
    loader.Add(load);

    const Found found = Find(key, file);
    if (!found.entry) {
        load->End(LoadStatus::Failed, "No catalog has \"" + key + "\"");
        return load;
    }

    // Jobs without a kind only download their file.
    constexpr const AssetKinds::Entry* OnlyDownload = nullptr;
    bool areAllOnDevice = true;
    for (const auto& [name, needed] : NeededEntries(key, found)) {
        const auto job = AssetJob::FindOrCreate(name, OnlyDownload, FileOf(needed));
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
        std::erase_if(m_further, [&](const auto& known) { return known->Path() == path; });
        m_further.push_back(std::move(file));
        load->End(LoadStatus::Succeeded);
    } catch (const std::exception& error) {
        load->End(LoadStatus::Failed, error.what());
    }
    return load;
}

void Catalog::ClearCached(const std::string& key, const std::string& file) {
    const Found found = Find(key, file);
    if (!found.entry) return;
    for (const auto& [name, needed] : NeededEntries(key, found)) FileOf(needed)->ClearCached();
}

bool Catalog::ClearDownloads() {
    return CatchAndLog("Deleting downloaded assets", [] { files::Remove(AssetFile::CacheFolder()); });
}

}  // namespace engine
