#pragma once

#include <memory>
#include <string>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "engine/assets/Loading.h"
#include "engine/base/Event.h"

namespace engine {

class AssetFile;
class CatalogFile;
struct CatalogEntry;

/// Finds things by key: templates, texts, textures, scenes and all other kinds of AssetKinds.h.
///
/// There are two: the internal one for what belongs to the client, and the shared one for packages of worlds,
/// which also has whatever the internal one has and it doesn't. Each reads its "settings.json" and
/// "catalog.json" when it is first asked; without a transform those are the shipped ones. content/README.md
/// describes the files. Main thread only, between assets::Start() and the application's end.
class Catalog {
public:
    static Catalog& Shared();
    static Catalog& Internal();
    /// Raised with the place of each file, of either catalog, that is needed and can't be read, or isn't what
    /// its catalog says. Whoever has brought it here may bring it again.
    static Event<const std::string&>& Unreadable();

    // --- Where things are

    /// Turns the location of a file, an address or a path, into the one to read. The transforms run in the
    /// order added over every location, the catalog's own files included.
    using Transform = Delegate<std::string(const std::string& location)>;
    void AddTransform(Transform transform) { m_transforms.push_back(std::move(transform)); }
    /// Takes away the last equal one; none is no mistake.
    void RemoveTransform(const Transform& transform);

    /// The package below the persistent data whose files stand in for shipped ones of the same path, unless
    /// `useLocal` says that only shipped ones count.
    void SetPackage(const std::string& folder, bool useLocal);
    /// Forgets all catalog files; the next request reads the own one again. What is loaded stays.
    void Clear();
    /// Back to the start: no package, and the own file as the transforms lead to it now.
    void Reset();

    // --- Loading. `file` names a file given to LoadCatalog() whose keys come before all others.

    template <typename T>
    std::shared_ptr<AssetLoad<T>> LoadAsset(const std::string& key, const std::string& file = {}) {
        auto load = std::make_shared<AssetLoad<T>>();
        Begin(load, key, typeid(T), file);
        return load;
    }
    /// A new object below `parent`, in local placement, or at the root of the active scene. Fails when the
    /// parent is gone by then.
    std::shared_ptr<InstanceLoad> Instantiate(const std::string& key, SceneObject* parent = nullptr,
                                              const std::string& file = {});
    /// Destroys the object, and lets go of its template with the last one.
    void ReleaseInstance(SceneObject* instance);
    /// Without `activate` it is read but not opened; see SceneLoad::Activate().
    std::shared_ptr<SceneLoad> LoadScene(const std::string& key, SceneMode mode, bool activate = true);
    /// Loads ahead what a scene needs: pictures, models and all else but templates, whose components may come with a
    /// module that isn't there yet.
    std::shared_ptr<Preparation> Prepare(const std::string& key);
    /// Brings everything that the key needs onto the device. Done at once when all is there.
    std::shared_ptr<Loading> Download(const std::string& key, const std::string& file = {});
    /// Adds the keys of a local file; a file that was added before is read anew.
    std::shared_ptr<Loading> LoadCatalog(const std::string& path);

    /// Deletes the downloaded files that the key needs.
    void ClearCached(const std::string& key, const std::string& file = {});
    /// Deletes all downloaded files of both catalogs. False when some could not be deleted.
    static bool ClearDownloads();

private:
    friend class AssetLoader;
    friend class InstanceLoad;
    friend class SceneLoad;

    struct Found {
        /// The one that knows where the file is.
        const Catalog* catalog = nullptr;
        std::shared_ptr<const CatalogFile> file;
        const CatalogEntry* entry = nullptr;
    };

    Catalog() = default;

    void Begin(const std::shared_ptr<Loading>& load, const std::string& key, std::type_index type,
               const std::string& file);
    Found Find(const std::string& key, const std::string& file);
    /// All that the key needs, dependencies first and the key itself last.
    std::vector<std::pair<std::string, Found>> Needs(const std::string& key, const Found& found);
    /// Where an entry's file may be, best place first.
    static std::unique_ptr<AssetFile> FileOf(const Found& found);
    std::vector<std::string> PlacesOf(const Found& found) const;
    /// None when the key is unknown here; throws when it's of another kind.
    std::shared_ptr<AssetJob> JobFor(const std::string& key, std::type_index type, const std::string& file);

    void ReadOwn();
    std::string TransformLocation(std::string location) const;
    void Keep(const Ref<SceneObject>& instance, const Asset<Template>& source);

    std::vector<Transform> m_transforms;
    /// The folder with its last slash; empty when only shipped files count.
    std::string m_package;
    std::shared_ptr<const CatalogFile> m_own;
    bool m_ownRead = false;
    /// In the order added.
    std::vector<std::shared_ptr<const CatalogFile>> m_further;
    /// Keeps templates for as long as their instances live.
    std::unordered_map<Ref<SceneObject>, Asset<Template>> m_instances;
    size_t m_instanceLimit = 64;
};

}  // namespace engine
