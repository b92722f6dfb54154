#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/OrderedMap.h"

namespace Telvo::APPFramework::Core {

/// One file of a version list.
struct UpdateItemInfo {
    /// MD5 as 32 lower-case hexadecimal digits. In the version list on the device, it's empty if an update
    /// has to replace the file.
    std::string Md5;
    int64_t Size = 0;
    /// Path relative to the package's folder, with "/" between names.
    std::string Path;
    std::string LocalPath;
    std::string NetPath;
};

/// Files by their paths, in the order of the list.
using UpdateItems = engine::OrderedMap<std::string, UpdateItemInfo>;

/// Splits a version such as "1.0.0.12" into its two to four numbers. The results can be compared: "1.0" is
/// less than "1.0.0". Throws an InvalidArgumentError if the text isn't a version.
std::vector<int32_t> ParseVersion(const std::string& text);

/// Version and files of a content package, as stored in its "version_config.json".
struct VersionList {
    /// Version, such as "1.0.0.12". May be empty.
    std::string version;
    UpdateItems files;
    /// Whether the package can't be used until an update has succeeded. Either an update to another version
    /// was running when the list was written, so there may be files of two versions. Or the package's catalog
    /// is damaged.
    bool unfinished = false;

    /// Parses the text of a version list. `netRoot` and `localRoot` are the web address and the path of the
    /// package's folder; NetPath and LocalPath of the files begin with them. Leave them out if these two
    /// aren't needed. Throws if the text isn't a version list, or if the list contains an invalid size or a
    /// path that leads out of the folder.
    static VersionList Parse(std::string_view text, const std::string& netRoot = "",
                             const std::string& localRoot = "");
    /// Returns the list as compact JSON text, with the files in their order.
    static std::string Write(const std::string& version, const UpdateItems& files, bool unfinished = false);
};

}  // namespace Telvo::APPFramework::Core
