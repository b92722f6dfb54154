#pragma once

#include <memory>
#include <string>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "engine/assets/LoadRequest.h"
#include "engine/base/Event.h"

namespace engine {

class AssetFile;
class CatalogFile;
struct CatalogEntry;

/// Loads assets by key: templates, texts, textures, scenes and all other kinds in AssetKinds.
///
/// There are two catalogs. OfClient() has the client's own assets. OfSpace() has the assets of the current
/// space's package, and looks up all other keys in OfClient(). At start, and at the first request after
/// Clear(), each catalog reads "settings.json" and the catalog file that it names, usually "catalog.json".
/// These are the shipped files, unless a LocationTransform replaces their paths. content/README.md describes
/// them.
///
/// Use catalogs on the main thread only, between assets::Start() and the end of the application.
class Catalog {
public:
    static Catalog& OfSpace();
    static Catalog& OfClient();
    /// Raised when a file of either catalog is needed but can't be loaded, or doesn't match its size or
    /// checksum in the catalog. The argument is the file's location, so that a listener can have it
    /// downloaded again.
    static Event<const std::string&>& OnUnreadableFile();

    // --- File locations

    /// Changes where a file is read: gets the file's location, which is a URL or a path, and returns the
    /// location to read instead. All transforms run in the order in which they were added, for each location
    /// in a catalog, for "settings.json" and for the catalog file.
    using LocationTransform = Delegate<std::string(const std::string& location)>;
    void AddLocationTransform(LocationTransform transform) { m_transforms.push_back(std::move(transform)); }
    /// Removes a transform that equals `transform`; if there are several, the one added last. Does nothing if
    /// there is none.
    void RemoveLocationTransform(const LocationTransform& transform);

    /// Sets the downloaded package of this catalog. Its files replace shipped files with the same path.
    /// `folder` is relative to folders::Persistent(). If `folder` is empty or `useLocal` is true, only
    /// shipped files are used.
    void SetPackage(const std::string& folder, bool useLocal);
    /// Forgets all catalog files, including those from LoadCatalog(). The next request reads "settings.json"
    /// again, and the catalog file that it names. Assets that are already loaded stay loaded.
    void Clear();
    /// Forgets the package and all catalog files, but keeps the location transforms. Then reads
    /// "settings.json" again, and the catalog file that it names.
    void Reset();

    // --- Loading. `catalogPath`: path of a file from LoadCatalog(), which is searched before all others.

    template <typename T>
    std::shared_ptr<AssetLoad<T>> LoadAsset(const std::string& key, const std::string& catalogPath = {}) {
        auto load = std::make_shared<AssetLoad<T>>();
        Begin(load, key, typeid(T), catalogPath);
        return load;
    }
    /// Loads a template and creates an object from it below `parent`, placed relative to the parent. If
    /// `parent` is null, the object goes to the root of the active scene. Fails if `parent` has been
    /// destroyed before the template is loaded.
    std::shared_ptr<InstanceLoad> Instantiate(const std::string& key, SceneObject* parent = nullptr,
                                              const std::string& catalogPath = {});
    /// Destroys an object from Instantiate(). Its template is freed with the last object made from it.
    void ReleaseInstance(SceneObject* instance);
    /// Loads a scene and opens it. If `activate` is false, the scene stays closed until
    /// SceneLoad::Activate().
    std::shared_ptr<SceneLoad> LoadScene(const std::string& key, SceneMode mode, bool activate = true);
    /// Preloads the assets that a scene needs, such as textures and models. They stay loaded while the result
    /// exists. Templates are left out, because their components may belong to a code module that isn't loaded
    /// yet.
    std::shared_ptr<PreloadedAssets> Preload(const std::string& key);
    /// Downloads the files of the asset `key` and of all assets that it needs. Succeeds at once if they are
    /// on the device.
    std::shared_ptr<LoadRequest> Download(const std::string& key, const std::string& catalogPath = {});
    /// Adds the keys of another catalog file on this device. Reads the file at once, even if it was added
    /// before.
    std::shared_ptr<LoadRequest> LoadCatalog(const std::string& path);

    /// Deletes the downloaded files of the asset `key` and of all assets that it needs.
    void ClearCached(const std::string& key, const std::string& catalogPath = {});
    /// Deletes all downloaded files of both catalogs. Returns false if some can't be deleted.
    static bool ClearDownloads();

private:
    friend class AssetLoader;
    friend class InstanceLoad;
    friend class SceneLoad;

    struct Found {
        /// The catalog that contains `entry`. Its package and location transforms determine where the entry's
        /// file is.
        const Catalog* catalog = nullptr;
        std::shared_ptr<const CatalogFile> file;
        const CatalogEntry* entry = nullptr;
    };

    Catalog() = default;

    void Begin(const std::shared_ptr<LoadRequest>& load, const std::string& key, std::type_index type,
               const std::string& catalogPath);
    Found Find(const std::string& key, const std::string& catalogPath);
    Found FindIn(const std::shared_ptr<const CatalogFile>& file, const std::string& key) const;
    std::vector<std::pair<std::string, Found>> NeededEntries(const std::string& key, const Found& found);
    static std::unique_ptr<AssetFile> FileOf(const Found& found);
    std::vector<std::string> LocationsOf(const Found& found) const;
    std::shared_ptr<AssetJob> JobFor(const std::string& key, std::type_index type,
                                     const std::string& catalogPath);

    void ReadOwnFile();
    std::string TransformLocation(std::string location) const;
    void KeepTemplateLoaded(const Ref<SceneObject>& instance, const Asset<Template>& source);

    std::vector<LocationTransform> m_transforms;
    /// Folder of the package from SetPackage(), ending in a slash. Empty if only shipped files are used.
    std::string m_packageFolder;
    /// The file "catalog.json", or the one that "settings.json" names instead. Null if it hasn't been read,
    /// is missing or is damaged.
    std::shared_ptr<const CatalogFile> m_ownFile;
    /// Whether ReadOwnFile() has been called since the last Clear().
    bool m_hasReadOwnFile = false;
    /// Catalog files from LoadCatalog(), in the order in which they were added.
    std::vector<std::shared_ptr<const CatalogFile>> m_addedFiles;
    /// Objects from Instantiate() and their templates, which stay loaded while the objects exist.
    std::unordered_map<Ref<SceneObject>, Asset<Template>> m_instances;
    static constexpr size_t SmallestInstanceLimit = 64;
    /// Number of instances at which KeepTemplateLoaded() removes the entries of destroyed objects.
    size_t m_instanceLimit = SmallestInstanceLimit;
};

}  // namespace engine
