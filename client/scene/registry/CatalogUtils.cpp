#include "client/scene/registry/CatalogUtils.h"

#include "client/scene/registry/Patience.h"
#include "client/scene/registry/Places.h"
#include "client/scene/registry/SCComponentLocalStorage.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/net/Url.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using engine::JsonData;

namespace {

/// A catalog may name any file of this device, and what comes without a checksum would be kept for ever.
void Check(const JsonData& catalog) {
    for (const JsonData& entry : catalog.At("entries").Elements()) {
        const std::string& place = entry.At("url").AsText();
        const auto address = engine::Url::Parse(place);
        if (!address || !address->IsSecure()) throw engine::JsonError("No safe address: " + place);
        if (entry.At("size").AsLong() <= 0 || entry.At("sha256").AsText().size() != 64)
            throw engine::JsonError("Without size and checksum: " + place);
    }
}

bool IsReadable(const std::string& file) {
    if (!engine::files::Exists(file)) return false;
    try {
        Check(JsonData::Parse(engine::files::Read(file)));
        return true;
    } catch (const std::exception& error) {
        engine::LogWarning("[SC][CatalogUtils] {0} is damaged: {1}", file, error.what());
        return false;
    }
}

}  // namespace

bool CatalogUtils::IsUpdate(const SCGeneralComponentModel& componentModel, const std::string& vumUrl) {
    const SCComponentLocalStorage& storage = SCComponentLocalStorage::Instance();
    return !storage.Contain(componentModel.ID) || storage.Query(componentModel.ID).VumUrl != vumUrl ||
           !IsReadable(PathUtils::CatalogFilePath(componentModel.ID));
}

engine::Task<> CatalogUtils::UpdateCatalog(std::shared_ptr<SCGeneralComponentModel> componentModel,
                                           std::string vumUrl) {
    const std::string id = componentModel->ID;
    try {
        if (!componentModel->AssetModel || !IsUpdate(*componentModel, vumUrl)) co_return;
        const std::string file = PathUtils::CatalogFilePath(id);
        std::string url =
            engine::ReplaceAll(componentModel->AssetModel->Path, "{uri}", PathUtils::RemoveBackSlash(vumUrl));
        url = engine::ReplaceAll(url, "{platform}", EnvUtils::GetPlatform());
        engine::Task<std::string> read = ReadPatiently(url);
        const std::string catalog = engine::ReplaceAll(co_await std::move(read), "{uri}", vumUrl);
        Check(JsonData::Parse(catalog));
        engine::files::Write(file, catalog);
        SCComponentLocalStorage::Instance().Add({id, vumUrl, false});
    } catch (const std::exception& error) {
        engine::LogError("[SC][CatalogUtils][UpdateCatalog] {0}: {1}", id, error.what());
        // Another call may have brought the new one meanwhile.
        engine::Guarded("Old catalog", [&] {
            if (IsUpdate(*componentModel, vumUrl)) engine::files::Remove(PathUtils::CatalogFilePath(id));
        });
    }
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
