#include "engine/assets/Resources.h"

#include "engine/assets/AssetJob.h"
#include "engine/assets/CatalogFile.h"
#include "engine/base/Log.h"
#include "engine/base/Settings.h"
#include "engine/device/Folders.h"

namespace engine {

namespace {

/// The list that the build writes; none when nothing was shipped.
const CatalogFile* ShippedList() {
    static auto& list = *new std::shared_ptr<const CatalogFile>;
    static auto& read = *new std::string;
    const std::string path = folders::Content() + "/resources.json";
    if (path != read) {
        read = path;
        list = nullptr;
        Guarded(path, [&] { list = CatalogFile::Read(path); });
    }
    return list.get();
}

}  // namespace

std::any Resources::Find(const std::string& path, std::type_index type) {
    const CatalogFile* list = ShippedList();
    if (!list) return {};
    const CatalogEntry* entry = list->Find(path + "@" + Settings::Get().profile);
    if (!entry) entry = list->Find(path);
    const AssetKinds::Entry* kind = entry ? AssetKinds::Find(entry->kind, type) : nullptr;
    if (!kind) return {};
    std::any asset;
    Guarded("\"" + path + "\"", [&] {
        std::vector<std::string> places{list->Folder() + "/" + entry->url};
        asset = AssetJob::For(path, kind,
                              std::make_unique<AssetFile>(std::move(places), entry->size, entry->sha256))
                    ->Take();
    });
    return asset;
}

}  // namespace engine
