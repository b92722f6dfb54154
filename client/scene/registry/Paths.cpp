#include "client/scene/registry/Paths.h"

#include <algorithm>

#include "client/backend/HttpProtocol.h"
#include "engine/base/Errors.h"
#include "engine/device/Folders.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

std::string PathUtils::ComponentFolderPath() {
    return engine::folders::Persistent() + "/SCScene/SCComponent";
}

std::string PathUtils::CatalogFolderPath(const std::string& ID) {
    const bool isName =
        !ID.empty() && ID.size() <= 200 && ID != "." && ID != ".." &&
        std::ranges::none_of(ID, [](unsigned char c) { return c < ' ' || c == '/' || c == '\\'; });
    if (!isName) throw engine::InvalidArgumentError("Invalid component id: " + ID);
    return ComponentFolderPath() + "/" + ID + "/assets";
}

std::string PathUtils::RemoveBackSlash(const std::string& path) {
    const bool ends = path.ends_with('/') || path.ends_with('\\');
    return path.substr(0, path.size() - (ends ? 1 : 0));
}

std::string EnvUtils::Domain() { return RestApi::Protocol::HttpProtocol::CUSTOM_BUSINESS_DOMAIN(); }

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
