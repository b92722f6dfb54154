#include "client/scene/registry/SCComponentLocalStorage.h"

#include "client/scene/registry/Paths.h"
#include "engine/base/JsonData.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"

namespace Telvo::Zuzi::QEL::SCSceneLoader {

using engine::JsonData;

SCComponentLocalStorage::SCComponentLocalStorage() {
    try {
        Read();
    } catch (const std::exception& error) {
        engine::LogError("[SC][SCComponentLocalStorage][Init] error message:{0}", error.what());
    }
}

/// Reads the list of components whose catalogs are on this device.
void SCComponentLocalStorage::Read() {
    engine::files::CreateFolder(PathUtils::ComponentFolderPath());
    const std::string path = PathUtils::ComponentConfigPath();
    if (!engine::files::Exists(path)) return;
    const JsonData list = JsonData::Parse(engine::files::Read(path));
    for (const JsonData& entry : list.Elements()) {
        const std::string& id = entry.At("component_id").AsText();
        configMap.Set(id, {id, entry.At("vum_url").AsText(), entry.GetValue("is_downloaded", false)});
    }
}

/// Writes the list of components whose catalogs are on this device.
void SCComponentLocalStorage::Save() const {
    try {
        JsonData list = JsonData::Array();
        for (const auto& [id, model] : configMap) {
            JsonData& entry = list.Add(JsonData::Object());
            entry["component_id"] = id;
            entry["vum_url"] = model.VumUrl;
            entry["is_downloaded"] = model.IsDownloaded;
        }
        engine::files::Write(PathUtils::ComponentConfigPath(), list.Write());
    } catch (const std::exception& error) {
        engine::LogError("[SC][SCComponentLocalStorage][Save] error message:{0}", error.what());
    }
}

SCComponentLocalStorageModel SCComponentLocalStorage::Query(const std::string& componentID) const {
    const auto* found = configMap.Find(componentID);
    return found ? *found : SCComponentLocalStorageModel();
}

void SCComponentLocalStorage::Add(const SCComponentLocalStorageModel& model) {
    configMap.Set(model.ComponentID, model);
    Save();
}

void SCComponentLocalStorage::Remove(const std::string& componentID) {
    configMap.Remove(componentID);
    Save();
}

void SCComponentLocalStorage::MarkDownloaded(const std::string& componentID) {
    SCComponentLocalStorageModel* model = configMap.Find(componentID);
    if (!model || model->IsDownloaded) return;
    model->IsDownloaded = true;
    Save();
}

}  // namespace Telvo::Zuzi::QEL::SCSceneLoader
