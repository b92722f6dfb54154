#include "engine/device/JsonFile.h"

#include <unistd.h>

#include <cstdio>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"

namespace engine {

JsonData ReadJsonFile(const std::string& path, const std::string& valuesName) {
    if (!files::Exists(path)) return JsonData::Object();
    try {
        JsonData values = JsonData::Parse(files::Read(path));
        if (values.IsObject()) return values;
    } catch (const JsonError&) {
        // The file is damaged. It's renamed and logged below.
    } catch (const FileError&) {
        // If this user may not read the file, start a new one: the file may belong to root, after a start
        // with sudo. Other errors may be temporary, so pass them on.
        if (access(path.c_str(), R_OK) == 0) throw;
    }

    std::rename(path.c_str(), (path + ".damaged").c_str());
    const std::string fileName = path.substr(path.rfind('/') + 1);
    LogError(
        "Can't read the file with the {0}. It was renamed to \"{1}.damaged\", and a new file will replace it",
        valuesName, fileName);
    return JsonData::Object();
}

JsonData ChangeJsonFile(const std::string& path, const std::string& valuesName,
                        const std::function<bool(JsonData& values)>& change) {
    JsonData values;
    const auto rewriteFile = [&]() -> std::optional<std::string> {
        values = ReadJsonFile(path, valuesName);
        const bool hasChanged = change(values);
        if (!hasChanged) return std::nullopt;  // leaves the file as it is
        return values.Write();
    };
    constexpr unsigned OnlyForOwner = 0600;
    files::Change(path, rewriteFile, OnlyForOwner);
    return values;
}

}  // namespace engine
