#include "client/config/avatar/ModelHandlers.h"

#include <algorithm>

#include "client/config/Rows.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "engine/base/TypeName.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using engine::JsonData;

namespace {

template <typename T>
auto MakeLoadOperation(const std::string& name) {
    return std::make_shared<LoadSingleConfigOperation>(name, engine::TypeName<T>());
}

template <typename T>
std::shared_ptr<T> LoadedTable(const LoadSingleConfigOperation& load) {
    return std::dynamic_pointer_cast<T>(load.data);
}

}  // namespace

std::string AuthoringFiles::Folder() {
    return engine::folders::Content() + "/assets/Assets/Arts/Configs/common/AvatarEditorData";
}

std::string AuthoringFiles::Read(const std::string& name) {
    constexpr const char* LogTag = "CustomizationAvatarDataDefine";
    std::string text;
    try {
        text = engine::files::Read(Folder() + "/" + name);
    } catch (const std::exception& error) {
        LoggerUtils::LogError(error.what(), LogTag);
    }
    LoggerUtils::Log(text, LogTag);
    return text;
}

// --- Models and editors

template <typename T>
void TableLoader<T>::ParseJson(const std::string& jsonStr) {
    const Rows rows = ReadRows(jsonStr);
    if (syncLoad) {
        // The caller needs all tables when this function returns.
        for (const Row& row : rows) row.load->SyncLoad();
        Register(rows);
        return;
    }
    for (const Row& row : rows) row.load->AsyncLoad();
    // This task waits for the tables, and then makes them available to Find().
    App::Instance()->StartTask(LoadConfigs(this->shared_from_this(), rows));
}

/// Reads which tables to load, but doesn't start loading them. Also sets `count`.
template <typename T>
typename TableLoader<T>::Rows TableLoader<T>::ReadRows(const std::string& text) {
    const JsonData list = JsonData::Parse(text);
    count = static_cast<int32_t>(list.Count());
    Rows rows;
    ForEachRow<TableLoader<T>>(list, [&](const JsonData& row) {
        rows.push_back({row.GetValue("id", 0), MakeLoadOperation<T>(row.GetValue(m_nameKey, ""))});
    });
    return rows;
}

/// Waits until the tables of all rows have been loaded, then makes them available to Find(). `isDoneAll`
/// becomes true one frame earlier.
template <typename T>
engine::Task<> TableLoader<T>::LoadConfigs(std::shared_ptr<TableLoader> self, Rows rows) {
    while (!self->isDoneAll) {
        self->isDoneAll = std::ranges::all_of(rows, [](const Row& row) { return row.load->IsDone(); });
        co_await engine::NextFrame();
    }
    self->Register(rows);
}

template <typename T>
void TableLoader<T>::Register(const Rows& rows) {
    for (const Row& row : rows) Add(row.id, LoadedTable<T>(*row.load));
}

template <typename T>
void TableLoader<T>::Add(int32_t id, std::shared_ptr<T> description) {
    const bool isNew = m_all.try_emplace(id, std::move(description)).second;
    if (!isNew) throw engine::JsonError("two rows with the id " + engine::ToText(id));
}

template <typename T>
std::shared_ptr<T> TableLoader<T>::Find(int32_t id) const {
    const auto found = m_all.find(id);
    return found == m_all.end() ? nullptr : found->second;
}

template <typename T>
void TableLoader<T>::ReadAuthoringFiles() {
    // The rows' load operations are never started. They only provide the names of the files.
    for (const Row& row : ReadRows(AuthoringFiles::Read("CustomizationAvatarHandler.json"))) {
        const auto description = std::make_shared<T>();
        description->ParseJson(AuthoringFiles::Read(row.load->name));
        Add(row.id, description);
    }
}

template class TableLoader<CustomizationAvatarModelData>;
template class TableLoader<CustomizationAvatarEditorData>;

void AvatarModelHandlerData::ParseJson(const std::string& jsonStr) {
    if (!debugAvatarEditor) TableLoader::ParseJson(jsonStr);
}

/// Returns the table of all avatar models.
std::shared_ptr<AvatarModelHandlerData> AvatarModelHandlerData::GetConfig(
    Protocol::IConfigManager& configManager) {
    // In avatar editor mode, the models come from the source files of the authoring tools.
    if (!debugAvatarEditor) return configManager.GetConfig<AvatarModelHandlerData>();
    if (!editorHandlerData) ReloadData();
    return editorHandlerData;
}

void AvatarModelHandlerData::ReloadData() {
    editorHandlerData = std::make_shared<AvatarModelHandlerData>();
    editorHandlerData->ReadAuthoringFiles();
}

std::span<const Protocol::Property> AvatarModelHandlerData::Properties() const {
    return Protocol::PropertiesOf<AvatarModelHandlerData>();
}

std::shared_ptr<CustomizationAvatarHandlerData> CustomizationAvatarHandlerData::GetConfig(
    Protocol::IConfigManager& configManager) {
    return configManager.GetConfig<CustomizationAvatarHandlerData>();
}

void CustomizationAvatarHandlerData::ReloadData() {
    editorHandlerData = std::make_shared<CustomizationAvatarHandlerData>();
    editorHandlerData->ReadAuthoringFiles();
}

std::span<const Protocol::Property> CustomizationAvatarHandlerData::Properties() const {
    return Protocol::PropertiesOf<CustomizationAvatarHandlerData>();
}

// --- Templates

namespace {

std::shared_ptr<AvatarTemplateData> ReadTemplate(int32_t id, const JsonData& row) {
    const auto data = std::make_shared<AvatarTemplateData>();
    data->id = id;
    data->configName = row.GetValue("configName", "");
    data->icon = row.GetValue("icon", "");
    data->gender = AvatarGender(row.GetValue("gender", 0));
    data->type = row.GetValue("type", 0);
    // Type 0 stands for bodies, the other types for faces.
    data->controlType = data->type != 0 ? ControlItem::CONTROL_HEAD : ControlItem::CONTROL_BODY;
    return data;
}

}  // namespace

void TemplateAvatarHandlerData::ParseJson(const std::string& jsonStr) {
    const JsonData rows = JsonData::Parse(jsonStr);
    count = static_cast<int32_t>(rows.Count());
    Loads loads;
    ForEachIndexedRow<TemplateAvatarHandlerData>(rows, [&](int32_t index, const JsonData& row) {
        const auto data = ReadTemplate(index, row);
        // Load each file only once: templates with the same file share its model.
        auto& load = loads[data->configName];
        if (!load) load = MakeLoadOperation<CustomizationAvatarModelData>(data->configName)->AsyncLoad();

        AllTemplateData[static_cast<int32_t>(data->gender)][data->type].push_back(data);
    });
    App::Instance()->StartTask(LoadConfigs(shared_from_this(), std::move(loads)));
}

/// Waits until all models have been loaded, then gives each template its model.
engine::Task<> TemplateAvatarHandlerData::LoadConfigs(std::shared_ptr<TemplateAvatarHandlerData> self,
                                                      Loads loads) {
    bool isDoneAll = false;
    while (!isDoneAll) {
        isDoneAll = std::ranges::all_of(loads, [](const auto& entry) { return entry.second->IsDone(); });
        co_await engine::NextFrame();
    }

    for (const auto& [gender, types] : self->AllTemplateData) {
        for (const auto& [type, templates] : types) {
            for (const auto& data : templates)
                data->model = LoadedTable<CustomizationAvatarModelData>(*loads.at(data->configName));
        }
    }
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
