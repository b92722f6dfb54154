#include "client/framework/update/VersionList.h"

#include <algorithm>

#include "client/framework/update/Assets.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/net/Url.h"

namespace Telvo::APPFramework::Core {

namespace {

/// Appends a text as a JSON string. Version lists are long and written often, so texts that need no escaping
/// are copied directly.
void WriteQuoted(std::string& out, const std::string& text) {
    const auto needsNoEscaping = [](unsigned char c) {
        return c >= ' ' && c < 0x7F && c != '"' && c != '\\';
    };
    if (std::all_of(text.begin(), text.end(), needsNoEscaping)) {
        out += '"';
        out += text;
        out += '"';
    } else {
        engine::JsonData(text).WriteTo(out);
    }
}

}  // namespace

std::vector<int32_t> ParseVersion(const std::string& text) {
    std::vector<int32_t> numbers;
    for (const std::string& part : engine::Split(text, ".")) {
        // ParseInteger() also accepts signs and white space, which versions can't contain.
        const auto number = engine::ParseInteger<int32_t>(part);
        const bool hasOnlyDigits = part.find_first_not_of("0123456789") == part.npos;
        if (!number || !hasOnlyDigits)
            throw engine::InvalidArgumentError("\"" + text + "\" isn't a version number");
        numbers.push_back(*number);
    }
    if (numbers.size() < 2 || numbers.size() > 4)
        throw engine::InvalidArgumentError("\"" + text + "\" isn't a version number");
    return numbers;
}

VersionList VersionList::Parse(std::string_view text, const std::string& netRoot,
                               const std::string& localRoot) {
    const engine::JsonData data = engine::JsonData::Parse(text);
    VersionList list{.version = data.GetValue("version_num", ""),
                     .unfinished = data.GetValue("unfinished", false)};
    const engine::JsonData* contents = data.GetValue("contents");
    if (!contents) {
        // Reject JSON that has neither files nor a version: it may be a server's error message.
        if (list.version.empty()) throw engine::InvalidArgumentError("The text isn't a version list");
        return list;
    }

    int64_t totalSize = 0;
    for (const engine::JsonData& entry : contents->Elements()) {
        const std::string path = entry.GetValue("path", "");
        const int64_t size = entry.GetValue("size", int64_t{0});
        if (!StaysInFolder(path))
            throw engine::InvalidArgumentError("The version list contains a path outside its folder");
        // The sizes are added up later, so their sum must fit into an int64_t.
        const bool isTotalTooLarge = __builtin_add_overflow(totalSize, size, &totalSize);
        if (size < 0 || isTotalTooLarge)
            throw engine::InvalidArgumentError("The version list contains an impossible file size");
        // Escape the path: names of files may contain characters that have a meaning in addresses.
        list.files.Set(path, {.Md5 = entry.GetValue("md5", ""),
                              .Size = size,
                              .Path = path,
                              .LocalPath = localRoot + "/" + path,
                              .NetPath = netRoot + "/" + engine::EscapePath(path)});
    }
    return list;
}

std::string VersionList::Write(const std::string& version, const UpdateItems& files, bool unfinished) {
    std::string out = "{\"version_num\":";
    WriteQuoted(out, version);
    out += ",\"contents\":[";
    const char* separator = "";
    for (const auto& [path, item] : files) {
        out += separator;
        separator = ",";
        out += "{\"path\":";
        WriteQuoted(out, path);
        out += ",\"md5\":";
        WriteQuoted(out, item.Md5);
        out += ",\"size\":" + std::to_string(item.Size) + "}";
    }
    return out + (unfinished ? "],\"unfinished\":true}" : "]}");
}

}  // namespace Telvo::APPFramework::Core
