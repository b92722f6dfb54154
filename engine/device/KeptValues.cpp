#include "engine/device/KeptValues.h"

#include <unistd.h>

#include <cstdio>

#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"

namespace engine {

JsonData ReadKeptValues(const std::string& path, const std::string& what) {
    if (!files::Exists(path)) return JsonData::Object();
    try {
        JsonData values = JsonData::Parse(files::Read(path));
        if (values.IsObject()) return values;
    } catch (const JsonError&) {
        // Its text could quote a value.
    } catch (const FileError&) {
        // After a start with sudo it may belong to root. Whatever else is in the way may pass.
        if (access(path.c_str(), R_OK) == 0) throw;
    }
    std::rename(path.c_str(), (path + ".damaged").c_str());
    LogError("The file of the {0} can't be read. It is kept as \"{1}.damaged\", and they start anew", what,
             path.substr(path.rfind('/') + 1));
    return JsonData::Object();
}

JsonData ChangeKeptValues(const std::string& path, const std::string& what,
                          const std::function<bool(JsonData& values)>& change) {
    JsonData values;
    const auto write = [&]() -> std::optional<std::string> {
        values = ReadKeptValues(path, what);
        if (!change(values)) return std::nullopt;
        return values.Write();
    };
    files::Change(path, write, 0600);
    return values;
}

}  // namespace engine
