#include "client/framework/modules/PackageFiles.h"

#include "client/framework/PathUtils.h"
#include "client/framework/update/Assets.h"
#include "engine/base/Errors.h"
#include "engine/device/Files.h"

namespace Telvo::APPFramework::Core {

std::string FindPackageFile(const std::string& resourceDir, const std::string& relative) {
    if (!StaysInFolder(relative))
        throw engine::InvalidArgumentError("\"" + relative + "\" isn't a valid path in a package");
    const std::string downloaded = Utility::PathUtils::GetPersistentDataPath(resourceDir + "/" + relative);
    if (engine::files::Exists(downloaded)) return downloaded;
    return Utility::PathUtils::GetStreamingFilePath(relative);
}

}  // namespace Telvo::APPFramework::Core
