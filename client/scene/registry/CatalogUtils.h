#pragma once

#include "client/scene/description/SCSceneModel.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

/// Each component brings a catalog of its own, which says what its asset needs and where that is.
class CatalogUtils {
public:
    /// The catalog isn't here, can't be read, or was made for another `vumUrl`, below which the component's
    /// files are.
    static bool IsUpdate(const SCGeneralComponentModel& componentModel, const std::string& vumUrl);
    /// Fetches it where IsUpdate() says so. One that can't be had, or that leads anywhere else than to
    /// addresses with checksums, is logged, and none is here then.
    static engine::Task<> UpdateCatalog(std::shared_ptr<SCGeneralComponentModel> componentModel,
                                        std::string vumUrl);
};

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
