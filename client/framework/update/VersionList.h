#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/OrderedMap.h"

namespace Telvo::APPFramework::Core {

/// One file of a version list.
struct UpdateItemInfo {
    /// 32 lower-case digits; empty for a file of the device that an update has to replace.
    std::string Md5;
    int64_t Size = 0;
    /// Relative to the package, with "/" between folders.
    std::string Path;
    std::string LocalPath;
    std::string NetPath;
};

/// By path, in list order.
using UpdateItems = engine::OrderedMap<std::string, UpdateItemInfo>;

/// Two to four numbers. Compares number by number; a missing one ranks below any other.
std::vector<int32_t> ParseVersion(const std::string& text);

/// What a "version_config.json" says.
struct VersionList {
    /// May be empty.
    std::string version;
    UpdateItems files;
    /// An update was under way when the list was written: files of two versions may lie beside it.
    bool unfinished = false;

    /// The roots are what the files' addresses and places begin with. Throws for text that is no version list,
    /// and for a list that names a place outside its folder or sizes that can't be.
    static VersionList Parse(std::string_view text, const std::string& netRoot, const std::string& localRoot);
    /// Compact, in the order of the files.
    static std::string Write(const std::string& version, const UpdateItems& files, bool unfinished = false);
};

}  // namespace Telvo::APPFramework::Core
