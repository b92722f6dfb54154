#pragma once

#include "client/scene/description/SCSceneModel.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Keeps the components' catalogs on this device up to date. Each component has a catalog of its own, which
/// lists the files that its asset needs, with their addresses.
class CatalogUtils {
public:
    /// Returns true if the component's catalog has to be fetched, because it is missing, can't be read, or
    /// was made for another `vumUrl` (the base address of the component's files).
    static bool IsUpdate(const SCGeneralComponentModel& componentModel, const std::string& vumUrl);
    /// Fetches the catalog if IsUpdate() returns true. Rejects a catalog unless all its files have a secure
    /// address (see engine::Url::IsSecure()), a size and a checksum. If no usable catalog can be fetched,
    /// logs an error and deletes the old one.
    static engine::Task<> UpdateCatalog(std::shared_ptr<SCGeneralComponentModel> componentModel,
                                        std::string vumUrl);
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
