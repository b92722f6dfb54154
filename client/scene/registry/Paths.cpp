#include "client/scene/registry/Paths.h"

#include <algorithm>

#include "client/backend/HttpProtocol.h"
#include "engine/base/Errors.h"
#include "engine/device/Folders.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

namespace {

/// Returns whether `name` can be the name of a folder, and not a path that leads elsewhere.
bool IsFolderName(const std::string& name) {
    constexpr size_t MaxLength = 200;
    if (name.empty() || name.size() > MaxLength || name == "." || name == "..") return false;
    return std::ranges::none_of(name, [](unsigned char c) {
        const bool isControlCharacter = c < ' ';
        return isControlCharacter || c == '/' || c == '\\';
    });
}

}  // namespace

std::string PathUtils::ComponentFolderPath() {
    return engine::folders::Persistent() + "/SCScene/SCComponent";
}

std::string PathUtils::CatalogFolderPath(const std::string& ID) {
    if (!IsFolderName(ID)) throw engine::InvalidArgumentError("Invalid component id: " + ID);
    return ComponentFolderPath() + "/" + ID + "/assets";
}

std::string PathUtils::RemoveBackSlash(const std::string& path) {
    const bool endsWithSlash = path.ends_with('/') || path.ends_with('\\');
    return endsWithSlash ? path.substr(0, path.size() - 1) : path;
}

std::string EnvUtils::Domain() { return RestApi::Protocol::HttpProtocol::CUSTOM_BUSINESS_DOMAIN(); }

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
