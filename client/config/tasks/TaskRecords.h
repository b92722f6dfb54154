#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "client/world/records/PossessionRecords.h"
#include "engine/base/Describe.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::Config::Define::Task {

enum class TaskType : int32_t { NEWS = 0, DELEGATE = 1, ACHIEVEMENT = 2, ACTIVITY = 3 };
using TaskStatus = World::Protocol::Defines::TaskStatus;
enum class AgingType : int32_t { DEFAULT = 0, DAILY = 1, WEEKLY = 2, MONTHLY = 3 };
enum class ActivityAginType : int32_t { DEFAULT = 0, TIMELIMITED = 1, DAILY = 2, WEEKLY = 3 };
enum class TaskAttribute : int32_t { REPEATED = 0, TIME_LIMITED = 1 };
enum class TaskBtnState : int32_t {
    DEFAULT = 0,
    GETAWARD = 1,
    NAVIGATION = 2,
    STOP = 3,
    GOTAWARD = 4,
    GETTASK = 5
};

// The names of these values are message bus topics without payload. TaskConfig posts TASK_CFG_UPDATE,
// TaskActivityConfig posts ACTIVITY_CFG_UPDATE, and downloaded modules post the others.
BOOST_DEFINE_ENUM_CLASS(TaskMsg, TASK_COMPLETE, TASK_MODIFY, TASK_NAVI_START, TASK_NAVI_END, TASK_SERVER_MSG,
                        TASK_CFG_UPDATE, TASK_AREA_OK, TASK_DO_TASK)
BOOST_DEFINE_ENUM_CLASS(ActivityMsg, ACTIVITY_SERVER_MSG, ACTIVITY_CFG_UPDATE)
BOOST_DEFINE_ENUM_CLASS(TaskBtnMsg, Task_TabSelected)

/// A task, as read from the table. Conditions, rewards and dialogues are texts that downloaded modules
/// interpret.
struct TaskData {
    uint64_t id = 0;
    uint64_t activity_Id = 0;
    TaskType task_type{};
    int32_t successor_task_id = 0;
    AgingType aging_type{};
    int32_t cold_down = 0;
    std::string daily_start_time, daily_end_time;
    bool need_accept = false;
    int32_t auto_accept = 0;
    bool auto_submit = false;
    std::string accept_condition, finish_condition, reward;
    std::string task_name, task_aim, task_text, task_aim_track;
    int32_t accept_npc_id = 0;
    std::string accept_npc_track;
    int32_t submit_npc_id = 0;
    std::string pre_accept_dialog, unfinish_dialog, finish_dialog, submit_dialog, after_submit_dialog;
    int32_t order = 0;
    int32_t commit_action_task = 0;
    std::string commit_action;
    int64_t priority = 0;

    // --- Fields that downloaded modules fill in. They are reset when the servers change the task

    std::string submit_npc_track;
    TaskStatus status{};
    bool isNew = false;
    int32_t progressInt = 0;
    float progress = 0;
    std::string progressTxt;
    TaskBtnState btnState{};
    engine::Vector3 pos;
    bool isPosOk = false;
    int64_t update_time = 0;
};
// Members that are read from the JSON key with the same name. TaskConfig::ParseTask() also reads
// `activity_Id`, `need_accept` and `auto_submit`.
BOOST_DESCRIBE_STRUCT(TaskData, (),
                      (id, task_type, successor_task_id, aging_type, cold_down, daily_start_time,
                       daily_end_time, auto_accept, accept_condition, finish_condition, reward, task_name,
                       task_aim, task_text, task_aim_track, accept_npc_id, accept_npc_track, submit_npc_id,
                       pre_accept_dialog, unfinish_dialog, finish_dialog, submit_dialog, after_submit_dialog,
                       order, commit_action_task, commit_action, priority))

struct TaskActivityData {
    uint64_t id = 0;
    std::string activity_name;
    std::string activity_desc = " ";
    std::string start_time, end_time;
    std::string task_group, activity_reward, activity_require_condition;
    std::string activity_pic, activity_pic_clicknotice, activity_pic_link;
    ActivityAginType repeat_interval{};
    int64_t priority = 0;
    bool activity_pic_click = false;

    // --- Fields that downloaded modules fill in

    bool isNew = false;
    std::string condition_des;
    std::map<uint32_t, bool> mapRewards;
    std::map<uint32_t, uint32_t> mapConditions;

    /// Copies all members of `source` except `isNew`, `mapRewards` and `mapConditions`.
    static void SetData(TaskActivityData& destination, const TaskActivityData& source);
};
BOOST_DESCRIBE_STRUCT(TaskActivityData, (),
                      (id, activity_name, activity_desc, start_time, end_time, task_group, activity_reward,
                       activity_require_condition, activity_pic, activity_pic_clicknotice, activity_pic_link,
                       repeat_interval, priority, activity_pic_click))

}  // namespace Telvo::Zuzi::QEL::Config::Define::Task
