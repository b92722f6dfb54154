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
    if (last != m_transforms.rend()) m_transforms.erase(std::next(last).base());
}

std::string Catalog::TransformLocation(std::string location) const {
    for (const LocationTransform& transform : m_transforms) location = transform(location);
    return location;
}

void Catalog::SetPackage(const std::string& folder, bool useLocal) {
    m_package = folder.empty() || useLocal ? "" : folders::Persistent() + "/" + folder + "/";
}

void Catalog::Clear() {
    m_own = nullptr;
    m_ownRead = false;
    m_further.clear();
}

void Catalog::Reset() {
    Clear();
    SetPackage("", false);
    ReadOwnCatalog();
}

void Catalog::ReadOwnCatalog() {
    m_ownRead = true;
    std::string name = "catalog.json";
    const std::string settings = TransformLocation(folders::Content() + "/settings.json");
    CatchAndLog(settings, [&] {
        if (files::Exists(settings)) name = JsonData::Parse(files::Read(settings)).At("catalog").AsText();
    });
    const std::string path = TransformLocation(folders::Content() + "/" + name);
    // It isn't an error if the catalog file is missing: a package doesn't need one. This catalog then has no
    // keys of its own.
    const bool readable = CatchAndLog(path, [&] {
        if (files::Exists(path)) m_own = CatalogFile::Read(path);
    });
    if (!readable) OnUnreadableFile().Raise(path);
}

Catalog::Found Catalog::Find(const std::string& key, const std::string& file) {
    const auto in = [&](const std::shared_ptr<const CatalogFile>& catalog) {
        return Found{this, catalog, catalog ? catalog->Find(key) : nullptr};
    };
    if (!file.empty()) {
        for (const auto& catalog : m_further) {
            if (catalog->Path() != file) continue;
            if (const Found found = in(catalog); found.entry) return found;
        }
    }
    if (!m_ownRead) ReadOwnCatalog();
    if (const Found found = in(m_own); found.entry) return found;
    for (size_t i = m_further.size(); i-- > 0;) {
        if (const Found found = in(m_further[i]); found.entry) return found;
    }
    return this == &OfClient() ? Found() : OfClient().Find(key, "");
}

std::unique_ptr<AssetFile> Catalog::FileOf(const Found& found) {
    const CatalogEntry& entry = *found.entry;
    std::vector<std::string> places = found.catalog->LocationsOf(found);
    // AssetJob takes files with the same name and checksum for the same file. Without a checksum, the name
    // alone must tell them apart. So use the first place to read from as the name: packages and location
    // transforms can put different files behind the same catalog entry.
    std::string name = entry.sha256.empty() ? places.front() : found.file->Folder() + "/" + entry.url;
    return std::make_unique<AssetFile>(std::move(name), std::move(places), entry.size, entry.sha256);
}

std::vector<std::string> Catalog::LocationsOf(const Found& found) const {
    const CatalogEntry& entry = *found.entry;
    std::vector<std::string> places;
    if (entry.HasRelativeUrl()) {
        const std::string content = folders::Content(), folder = found.file->Folder();
        if (folder == content && !m_package.empty()) places.push_back(m_package + entry.url);
        places.push_back(TransformLocation(folder + "/" + entry.url));
        // Also look among the files that were shipped with the client. A downloaded catalog lists shipped
        // files that are still up to date, but its folder doesn't contain them.
        if (folder != content) places.push_back(content + "/" + entry.url);
    } else {
        places.push_back(TransformLocation(entry.url));
    }
    return places;
}

std::vector<std::pair<std::string, Catalog::Found>> Catalog::NeededEntries(const std::string& key,
                                                                           const Found& found) {
    struct Visit {
        std::string key;
        Found found;
        size_t next = 0;
    };
    std::vector<std::pair<std::string, Found>> needs;
    std::unordered_set<std::string> seen{key};
    std::vector<Visit> path{{key, found}};
    while (!path.empty()) {
        Visit& user = path.back();
        if (user.next == user.found.entry->deps.size()) {
            needs.emplace_back(std::move(user.key), std::move(user.found));
            path.pop_back();
            continue;
        }
        const std::string& name = user.found.entry->deps[user.next++];
        if (!seen.insert(name).second) continue;
        const std::string& file = user.found.file->Path();
        if (Found needed = Find(name, file); needed.entry)
            path.push_back({name, std::move(needed)});
        else
            LogError("{0}: \"{1}\" needs \"{2}\", which isn't in any catalog", file, user.key, name);
    }
    return needs;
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
    load->m_frame = Application::Get().clock.FrameCount();
    loader.Add(load);
    try {
        const std::shared_ptr<AssetJob> job = JobFor(key, type, file);
        if (!job) return load->End(LoadStatus::Failed, "No catalog has \"" + key + "\"");
        auto needs = NeededEntries(key, Find(key, file));
        needs.pop_back();
        for (const auto& [name, found] : needs) {
            if (const AssetKinds::Entry* kind = AssetKinds::FindFirst(found.entry->kind))
                load->m_jobs.push_back(AssetJob::FindOrCreate(name, kind, FileOf(found)));
        }
        load->m_jobs.push_back(job);
        for (const auto& needed : load->m_jobs) loader.FetchFile(*needed);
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
    const std::string own = key + "@" + Settings::Get().profile;
    const Found form = Find(own, ""), plain = Find(key, "");
    const bool isOwn = form.entry && (!plain.entry || plain.file == form.file);
    Begin(load, isOwn ? own : key, typeid(JsonData), "");
    return load;
}

std::shared_ptr<PreloadedAssets> Catalog::Preload(const std::string& key) {
    auto assets = std::make_shared<PreloadedAssets>();
    assets->m_catalog = this;
    assets->m_frame = Application::Get().clock.FrameCount();
    AssetLoader& loader = AssetLoader::Get();
    loader.Add(assets);
    const Found found = Find(key, "");
    if (found.entry) {
        for (const auto& [name, needed] : NeededEntries(key, found)) {
            const std::string& kind = needed.entry->kind;
            const AssetKinds::Entry* entry = AssetKinds::FindFirst(kind);
            if (entry && kind != "scene" && kind != "template")
                assets->m_jobs.push_back(AssetJob::FindOrCreate(name, entry, FileOf(needed)));
        }
    }
    if (assets->m_jobs.empty()) assets->End(LoadStatus::Succeeded);
    for (const auto& needed : assets->m_jobs) loader.FetchFile(*needed);
    return assets;
}

std::shared_ptr<LoadRequest> Catalog::Download(const std::string& key, const std::string& file) {
    auto load = std::make_shared<LoadRequest>();
    load->m_needsAll = true;
    load->m_frame = Application::Get().clock.FrameCount();
    AssetLoader& loader = AssetLoader::Get();
    loader.Add(load);
    const Found found = Find(key, file);
    if (!found.entry) {
        load->End(LoadStatus::Failed, "No catalog has \"" + key + "\"");
        return load;
    }
    bool complete = true;
    for (const auto& [name, needed] : NeededEntries(key, found)) {
        load->m_jobs.push_back(AssetJob::FindOrCreate(name, nullptr, FileOf(needed)));
        complete &= load->m_jobs.back()->GetFetch()->file->IsOnDevice();
    }
    if (complete) {
        load->End(LoadStatus::Succeeded);
    } else {
        for (const auto& job : load->m_jobs) loader.FetchFile(*job);
    }
    return load;
}

std::shared_ptr<LoadRequest> Catalog::LoadCatalog(const std::string& path) {
    auto load = std::make_shared<LoadRequest>();
    load->m_frame = Application::Get().clock.FrameCount();
    AssetLoader::Get().Add(load);
    try {
        auto file = CatalogFile::Read(path);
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
