#include "client/framework/update/VersionList.h"

#include <algorithm>

#include "client/framework/update/Assets.h"
#include "engine/base/Errors.h"
#include "engine/base/JsonData.h"
#include "engine/base/Text.h"
#include "engine/net/Url.h"

namespace Telvo::APPFramework::Core {

namespace {

/// Most texts need no escaping, and lists are long and written often.
void WriteText(std::string& out, const std::string& text) {
    const auto plain = [](unsigned char c) { return c >= ' ' && c < 0x7F && c != '"' && c != '\\'; };
    if (std::all_of(text.begin(), text.end(), plain))
        out.append(1, '"').append(text).append(1, '"');
    else
        engine::JsonData(text).WriteTo(out);
}

}  // namespace

std::vector<int32_t> ParseVersion(const std::string& text) {
    std::vector<int32_t> numbers;
    for (const std::string& part : engine::Split(text, ".")) {
        const auto number = engine::ParseInteger<int32_t>(part);
        if (!number || part.find_first_not_of("0123456789") != part.npos)
            throw engine::InvalidArgumentError("\"" + text + "\" is no version");
        numbers.push_back(*number);
    }
    if (numbers.size() < 2 || numbers.size() > 4)
        throw engine::InvalidArgumentError("\"" + text + "\" is no version");
    return numbers;
}

VersionList VersionList::Parse(std::string_view text, const std::string& netRoot,
                               const std::string& localRoot) {
    const engine::JsonData data = engine::JsonData::Parse(text);
    VersionList list{.version = data.GetValue("version_num", ""),
                     .unfinished = data.GetValue("unfinished", false)};
    const engine::JsonData* contents = data.GetValue("contents");
    // A server may say in JSON, too, that it has none.
    if (!contents && list.version.empty()) throw engine::InvalidArgumentError("The text is no version list");
    if (!contents) return list;
    int64_t total = 0;
    for (const engine::JsonData& entry : contents->Elements()) {
        const std::string path = entry.GetValue("path", "");
        const int64_t size = entry.GetValue("size", int64_t{0});
        if (!StaysInFolder(path))
            throw engine::InvalidArgumentError("The version list names a place outside its folder");
        if (size < 0 || __builtin_add_overflow(total, size, &total))
            throw engine::InvalidArgumentError("The version list names a size that can't be");
        // Names of files may hold what means something else in an address.
        list.files.Set(path, {entry.GetValue("md5", ""), size, path, localRoot + "/" + path,
                              netRoot + "/" + engine::EscapePath(path)});
    }
    return list;
}

std::string VersionList::Write(const std::string& version, const UpdateItems& files, bool unfinished) {
    std::string out = "{\"version_num\":";
    WriteText(out, version);
    out += ",\"contents\":[";
    for (const auto& [path, item] : files) {
        out += out.back() == '[' ? "{\"path\":" : ",{\"path\":";
        WriteText(out, path);
        out += ",\"md5\":";
        WriteText(out, item.Md5);
        out += ",\"size\":" + std::to_string(item.Size) + "}";
    }
    return out + (unfinished ? "],\"unfinished\":true}" : "]}");
}

}  // namespace Telvo::APPFramework::Core
