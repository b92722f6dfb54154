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
void CheckCatalog(const JsonData& catalog) {
    constexpr size_t ChecksumLength = 64;  // SHA-256 in hexadecimal digits
    for (const JsonData& entry : catalog.At("entries").Elements()) {
        const std::string& address = entry.At("url").AsText();
        const auto url = engine::Url::Parse(address);
        if (!url || !url->IsSecure()) throw engine::JsonError("This address isn't secure: " + address);
        if (entry.At("size").AsLong() <= 0 || entry.At("sha256").AsText().size() != ChecksumLength)
            throw engine::JsonError("Size or checksum is missing: " + address);
    }
}

/// Downloads a catalog. Replaces the placeholders in its address, and then those in its text. Throws an
/// exception if the catalog can't be downloaded or doesn't pass CheckCatalog().
engine::Task<std::string> DownloadCatalog(std::string addressTemplate, std::string vumUrl) {
    // `addressTemplate` has a slash after "{uri}", so don't insert another. In the catalog's text, `vumUrl`
    // keeps its slash.
    std::string url = engine::ReplaceAll(addressTemplate, "{uri}", PathUtils::RemoveBackSlash(vumUrl));
    url = engine::ReplaceAll(url, "{platform}", EnvUtils::GetPlatform());
    engine::Task<std::string> download = DownloadWithRetry(url);
    const std::string downloaded = co_await std::move(download);

    const std::string catalog = engine::ReplaceAll(downloaded, "{uri}", vumUrl);
    CheckCatalog(JsonData::Parse(catalog));
    co_return catalog;
}

/// Returns whether the catalog `file` exists and passes CheckCatalog().
bool IsUsableCatalog(const std::string& file) {
    if (!engine::files::Exists(file)) return false;
    try {
        CheckCatalog(JsonData::Parse(engine::files::Read(file)));
        return true;
    } catch (const std::exception& error) {
        engine::LogWarning("[SC][CatalogUtils] {0} is damaged: {1}", file, error.what());
        return false;
    }
}

}  // namespace

bool CatalogUtils::IsUpdate(const SCGeneralComponentModel& componentModel, const std::string& vumUrl) {
    const SCComponentLocalStorage& storage = SCComponentLocalStorage::Instance();
    const bool hasCatalog = storage.Contain(componentModel.ID);
    if (!hasCatalog) return true;

    const bool haveFilesMoved = storage.Query(componentModel.ID).VumUrl != vumUrl;
    if (haveFilesMoved) return true;

    return !IsUsableCatalog(PathUtils::CatalogFilePath(componentModel.ID));
}

engine::Task<> CatalogUtils::UpdateCatalog(std::shared_ptr<SCGeneralComponentModel> componentModel,
                                           std::string vumUrl) {
    const std::string id = componentModel->ID;
    try {
        const bool mustFetch = componentModel->AssetModel && IsUpdate(*componentModel, vumUrl);
        if (!mustFetch) co_return;
        const std::string file = PathUtils::CatalogFilePath(id);

        engine::Task<std::string> download = DownloadCatalog(componentModel->AssetModel->Path, vumUrl);
        const std::string catalog = co_await std::move(download);
        engine::files::Write(file, catalog);
        // `IsDownloaded` is false because the asset that the new catalog lists hasn't been downloaded yet.
        SCComponentLocalStorage::Instance().Add({.ComponentID = id, .VumUrl = vumUrl, .IsDownloaded = false});
    } catch (const std::exception& error) {
        engine::LogError("[SC][CatalogUtils][UpdateCatalog] {0}: {1}", id, error.what());
        // Delete the old catalog, which may belong to an older version of the component. But keep it if
        // another call has replaced it with the new one in the meantime.
        engine::CatchAndLog("Can't delete an old catalog", [&] {
            if (IsUpdate(*componentModel, vumUrl)) engine::files::Remove(PathUtils::CatalogFilePath(id));
        });
    }
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
