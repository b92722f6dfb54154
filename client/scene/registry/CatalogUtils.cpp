#include "client/scene/registry/CatalogUtils.h"

#include "client/scene/registry/Paths.h"
#include "client/scene/registry/Retry.h"
#include "client/scene/registry/SCComponentLocalStorage.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"
#include "engine/net/Url.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using engine::JsonData;

namespace {

/// Throws an error unless every file in the catalog has a secure address, a size and a checksum. Without this
/// check, a catalog could name any file on this device, and a damaged download would be kept forever.
void Check(const JsonData& catalog) {
    for (const JsonData& entry : catalog.At("entries").Elements()) {
        const std::string& place = entry.At("url").AsText();
        const auto address = engine::Url::Parse(place);
        if (!address || !address->IsSecure()) throw engine::JsonError("This address isn't secure: " + place);
        if (entry.At("size").AsLong() <= 0 || entry.At("sha256").AsText().size() != 64)
            throw engine::JsonError("Size or checksum is missing: " + place);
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
        engine::Task<std::string> read = DownloadWithRetry(url);
        const std::string catalog = engine::ReplaceAll(co_await std::move(read), "{uri}", vumUrl);
        Check(JsonData::Parse(catalog));
        engine::files::Write(file, catalog);
        SCComponentLocalStorage::Instance().Add({id, vumUrl, false});
    } catch (const std::exception& error) {
        engine::LogError("[SC][CatalogUtils][UpdateCatalog] {0}: {1}", id, error.what());
        // Delete the old catalog, unless another call has replaced it with the new one in the meantime.
        engine::CatchAndLog("Can't delete an old catalog", [&] {
            if (IsUpdate(*componentModel, vumUrl)) engine::files::Remove(PathUtils::CatalogFilePath(id));
        });
    }
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
