#include "client/config/tasks/TaskConfig.h"

#include "client/backend/HttpProtocol.h"
#include "client/config/Rows.h"
#include "client/framework/LoggerUtils.h"

namespace Telvo::Zuzi::QEL::Config::Define::Task {

using engine::JsonData;
using RestApi::Protocol::HttpProtocol;

namespace {

const ChangingTable::Kind& TaskTableKind() {
    static const ChangingTable::Kind kind = {
        .address = &HttpProtocol::TASK_CONFIG,
        .urlKey = "task_config_url",
        .topic = engine::EnumName(TaskMsg::TASK_CFG_UPDATE),
        .badAnswer = {.text = "Exception Task Config message:", .tag = "TaskConfig"},
        .noAnswer = {.text = "Task Config Requet Error:", .tag = "TaskConfig"},
        .badFile = {.text = "DownLoadConfigs Error, jd[items] is null!", .tag = "TaskConfig"}};
    return kind;
}

const ChangingTable::Kind& ActivityTableKind() {
    static const ChangingTable::Kind kind = {
        .address = &HttpProtocol::ACTIVITY_CONFIG,
        .urlKey = "activity_config_url",
        .topic = engine::EnumName(ActivityMsg::ACTIVITY_CFG_UPDATE),
        .badAnswer = {.text = "【Vask Exception】 Task Config message:", .tag = ""},
        .noAnswer = {.text = "【Vask Error】 Activity Config Requet Error:", .tag = "ActivityConfig"},
        .badFile = {.text = "@ActivityConfig, DownLoadConfigs Error, jd[items] is null!", .tag = ""}};
    return kind;
}

/// Reads a list of rows into a map by id. If several rows have the same id, the last one counts.
template <typename Table, typename Row>
void ReadRows(const std::string& text, std::map<int32_t, std::shared_ptr<Row>>& rows) {
    ForEachRow<Table>(JsonData::Parse(text), [&](const JsonData& json) {
        const auto row = std::make_shared<Row>();
        ReadRow(json, *row);
        rows[row->Id] = row;
    });
}

}  // namespace

/// Updates `destination` with the values of `source`. Keeps `isNew`, `mapRewards` and `mapConditions`, which
/// aren't in the table: downloaded modules have set them.
void TaskActivityData::SetData(TaskActivityData& destination, const TaskActivityData& source) {
    TaskActivityData copy = source;
    copy.isNew = destination.isNew;
    copy.mapRewards = std::move(destination.mapRewards);
    copy.mapConditions = std::move(destination.mapConditions);
    destination = std::move(copy);
}

TaskConfig::TaskConfig() : ChangingTable(TaskTableKind()) {}

std::shared_ptr<TaskData> TaskConfig::ParseTask(const JsonData& task) {
    const auto data = std::make_shared<TaskData>();
    ReadRow(task, *data);
    // ReadRow() finds only keys that have exactly the member's name.
    ReadField(task, "activity_id", data->activity_Id);
    // The table has these two as numbers, of which only 1 means true.
    data->need_accept = task.GetValue("need_accept", 0) == 1;
    data->auto_submit = task.GetValue("auto_submit", 0) == 1;
    return data;
}

TaskActivityConfig::TaskActivityConfig() : ChangingTable(ActivityTableKind()) {}

std::shared_ptr<TaskActivityData> TaskActivityConfig::ParseData(const JsonData& activity) {
    const auto data = std::make_shared<TaskActivityData>();
    // The default description is a space. A row without a description gets an empty one instead.
    data->activity_desc.clear();
    ReadRow(activity, *data);
    return data;
}

void TaskActivityConfig::LogDownloadedRow(const JsonData& row) {
    APPFramework::Utility::LoggerUtils::Log(row.Write(), "ActivityConfig");
}

void TaskTypeConfig::ParseJson(const std::string& jsonStr) { ReadRows<TaskTypeConfig>(jsonStr, TypeDic); }

void TaskViewConfig::ParseJson(const std::string& jsonStr) { ReadRows<TaskViewConfig>(jsonStr, PrefabDic); }

}  // namespace Telvo::Zuzi::QEL::Config::Define::Task
