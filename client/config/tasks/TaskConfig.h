#pragma once

#include <map>

#include "client/config/tasks/ChangingTable.h"
#include "client/config/tasks/TaskRecords.h"

namespace Telvo::Zuzi::QEL::Config::Define::Task {

/// Tasks for players. ParseJson() reads a JSON array of objects with the keys of TaskData.
class TaskConfig final : public ChangingTable {
public:
    TaskConfig();

    /// Tasks by id.
    std::map<uint64_t, std::shared_ptr<TaskData>> tasks;

    static std::shared_ptr<TaskData> ParseTask(const engine::JsonData& task);

private:
    void SetRow(uint64_t id, const engine::JsonData& row) override { tasks[id] = ParseTask(row); }
};

/// Activities: events that take place in the world for a limited time. ParseJson() reads a JSON array of
/// objects with the keys of TaskActivityData.
class TaskActivityConfig final : public ChangingTable {
public:
    TaskActivityConfig();

    /// Activities by id.
    std::map<uint64_t, std::shared_ptr<TaskActivityData>> Activities;

    static std::shared_ptr<TaskActivityData> ParseData(const engine::JsonData& activity);

private:
    void SetRow(uint64_t id, const engine::JsonData& row) override { Activities[id] = ParseData(row); }
    void LogDownloadedRow(const engine::JsonData& row) override;
};

struct TaskTypeDetail {
    int32_t Id = 0;
    std::string Name;
};
BOOST_DESCRIBE_STRUCT(TaskTypeDetail, (), (Id, Name))

/// The names of the types of tasks.
class TaskTypeConfig final : public Protocol::ZData {
public:
    std::map<int32_t, std::shared_ptr<TaskTypeDetail>> TypeDic;

    void ParseJson(const std::string& jsonStr) override;
};

struct TaskViewDetail {
    int32_t Id = 0;
    std::string Name;
    /// The catalog key of the view.
    std::string Adressable;
};
BOOST_DESCRIBE_STRUCT(TaskViewDetail, (), (Id, Name, Adressable))

/// The views in which tasks are shown.
class TaskViewConfig final : public Protocol::ZData {
public:
    std::map<int32_t, std::shared_ptr<TaskViewDetail>> PrefabDic;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Task
