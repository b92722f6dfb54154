#include "client/config/tasks/TaskConfig.h"

#include "engine/scene/MessageBus.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using namespace Config::Define::Task;
using outside::Reply;
using outside::Request;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

/// Fixture with a fake back end. Each test sets which files have changed, and what they contain.
class TaskConfigTest : public BackendTest {
protected:
    TaskConfigTest() {
        for (const char* kind : {"task", "activity"}) {
            server.Route("GET", "/ostrel/api/v2/vr/client/" + std::string(kind) + "/record/query",
                         [peer = peer](const Request&, Reply reply) { reply.Send(peer->answer); });
        }
        server.Route("GET", "/files/*", [peer = peer](const Request& request, Reply reply) {
            const auto file = peer->files.find(request.path.substr(7));
            if (file == peer->files.end()) return reply.Status(peer->busy).Send("");
            if (file->second.empty()) return reply.Status(404).Send("");
            reply.Send(file->second);
        });
        for (const char* topic : {"TASK_CFG_UPDATE", "ACTIVITY_CFG_UPDATE"}) {
            engine::MessageBus::Get().Subscribe(
                topic, [this](const engine::Message& message) { posted.push_back(message.topic); }, true);
        }
    }

    /// Sets the server's response to requests for changes: the changed files, and `record`, the id of the
    /// latest change. The list of files is the same for tasks and for activities.
    void Change(int record, const Lines& names) {
        engine::JsonData json;
        json["code"] = 0;
        json["data"]["max_record_id"] = record;
        json["data"]["list"] = engine::JsonData::Array();
        for (const std::string& name : names) {
            engine::JsonData& entry = json["data"]["list"].Add(engine::JsonData::Object());
            entry["task_config_url"] = entry["activity_config_url"] = server.Url("/files/" + name);
        }
        server.Run([&] { peer->answer = json.Write(); });
    }
    static std::string File(int id, const std::string& name) {
        return engine::Format(R"({"items":[{"id":{0},"task_name":"{1}","activity_name":"{1}"}]})", id, name);
    }
    void Pass(double seconds) { app.RunFrame(seconds); }
    template <typename Table>
    std::shared_ptr<Table> Parse(const std::string& text) {
        const auto table = std::make_shared<Table>();
        table->ParseJson(text);
        return table;
    }
    /// Returns the `record_id` of each request for changes. The client asks for all changes after this id.
    Lines RequestedRecords() const {
        Lines records;
        for (const Request& request : server.Requests()) {
            if (request.path.ends_with("/record/query")) records.push_back(request.Query("record_id"));
        }
        return records;
    }
    Lines RequestedFiles() const {
        Lines names;
        for (const Request& request : server.Requests()) {
            if (!request.path.starts_with("/files/")) continue;
            names.push_back(request.path.substr(7));
            EXPECT_EQ(request.Header("Cookie"), "");
        }
        return names;
    }

    struct Peer {
        std::string answer = "{}";
        std::map<std::string, std::string> files;
        /// HTTP status for all files that aren't in `files`.
        int busy = 503;
    };
    /// State of the fake back end. It's shared with the server's thread, which may still read it after this
    /// fixture's members have been destroyed.
    const std::shared_ptr<Peer> peer = std::make_shared<Peer>();

    Lines posted;
};

TEST_F(TaskConfigTest, ReadsItsRows) {
    const auto tasks = Parse<TaskConfig>(R"([
        {"id":"7","activity_id":5,"task_type":2,"need_accept":1,"auto_submit":2,"task_name":"茶会","priority":9},
        {"id":8,"need_accept":0,"task_aim":null}])");
    const TaskData& task = *tasks->tasks.at(7);
    EXPECT_EQ(task.activity_Id, 5u);
    EXPECT_EQ(task.task_type, TaskType::ACHIEVEMENT);
    EXPECT_TRUE(task.need_accept);
    EXPECT_FALSE(task.auto_submit);
    EXPECT_EQ(task.task_name, "茶会");
    EXPECT_EQ(task.priority, 9);
    EXPECT_FALSE(tasks->tasks.at(8)->need_accept);

    const auto activities = Parse<TaskActivityConfig>(R"([{"id":1,"repeat_interval":3}])");
    TaskActivityData& activity = *activities->Activities.at(1);
    EXPECT_EQ(activity.repeat_interval, ActivityAginType::WEEKLY);
    EXPECT_EQ(activity.activity_desc, "");
    activity.isNew = true;
    activity.mapRewards = {{1, true}};
    TaskActivityData::SetData(activity, {.id = 2, .activity_name = "灯会"});
    EXPECT_EQ(activity.activity_name, "灯会");
    EXPECT_TRUE(activity.isNew && activity.mapRewards.contains(1));
}

TEST_F(TaskConfigTest, EveryMinuteItTakesOverWhatHasChanged) {
    peer->files = {{"a", File(1, "A")}, {"b", File(2, "B")}, {"c", File(1, "C")}};
    Change(5, {"a", "b", "c"});
    const auto table = Parse<TaskConfig>(R"([{"id":1,"task_name":"old"},{"id":3,"task_name":"other"}])");
    ASSERT_TRUE(Await([&] { return !posted.empty(); }));
    EXPECT_THAT(RequestedFiles(), ElementsAre("c", "b", "a"));
    EXPECT_EQ(table->tasks.at(1)->task_name, "A");
    EXPECT_EQ(table->tasks.at(2)->task_name, "B");
    EXPECT_EQ(table->tasks.at(3)->task_name, "other");
    EXPECT_EQ(table->targetVersion, 5);

    for (const std::string quiet : {R"({"code":0,"data":{"max_record_id":9,"list":[]}})",
                                    R"({"code":1,"data":{"list":[{}]}})", R"({"code":0})",
                                    // An outdated response: its record id is lower than the last one.
                                    R"({"code":0,"data":{"max_record_id":4,"list":[{}]}})", "damage"}) {
        server.Run([&] { peer->answer = quiet; });
        const size_t before = RequestedRecords().size();
        Pass(60);
        ASSERT_TRUE(Await([&] { return RequestedRecords().size() > before; }));
    }
    EXPECT_TRUE(Await([&] { return !errors.empty(); }));
    EXPECT_THAT(RequestedRecords(), ElementsAre("0", "5", "5", "5", "5", "5"));
    EXPECT_THAT(posted, ElementsAre("TASK_CFG_UPDATE"));
    ASSERT_EQ(errors.size(), 1u);
    EXPECT_THAT(errors[0], HasSubstr("[TaskConfig]</color></b>: Exception Task Config message:"));
}

TEST_F(TaskConfigTest, WhatCouldNotBeFetchedComesLaterButNeverWinsOverNewerRows) {
    peer->files = {{"b", File(2, "B1")}, {"gone", ""}};
    Change(5, {"a", "b", "gone"});
    const auto table = Parse<TaskActivityConfig>("[]");
    ASSERT_TRUE(Await([&] { return posted.size() == 1; }));
    EXPECT_THAT(errors,
                testing::Each(HasSubstr("@ActivityConfig, DownLoadConfigs Error, jd[items] is null!")));

    // The older file "a" can't be downloaded until the newer file "c" has changed row 1. Then "a" must add
    // row 4, but must not replace row 1.
    Change(6, {"c"});
    server.Run([&] {
        peer->files["c"] = File(1, "C");
        peer->files.erase("b");
        peer->busy = 429;
    });
    Pass(60);
    ASSERT_TRUE(Await([&] { return posted.size() == 2; }));
    Change(6, {});
    server.Run([&] {
        peer->files["a"] = R"({"items":[{"id":1,"activity_name":"A"},{"id":4,"activity_name":"A"}]})";
    });
    Pass(60);
    ASSERT_TRUE(Await([&] { return posted.size() == 3; }));
    EXPECT_EQ(table->Activities.at(1)->activity_name, "C");
    EXPECT_EQ(table->Activities.at(4)->activity_name, "A");
    EXPECT_EQ(table->targetVersion, 6);
    EXPECT_EQ(std::ranges::count(RequestedFiles(), "gone"), 1);
}

TEST_F(TaskConfigTest, OnDemandItAsksOnceInTwentySeconds) {
    const auto table = Parse<TaskConfig>("[]");
    ASSERT_TRUE(Await([&] { return RequestedRecords().size() == 1; }));
    const auto ask = [&](double wait, size_t count) {
        Pass(wait);
        table->polling->SyncConfig();
        EXPECT_TRUE(Await([&] { return RequestedRecords().size() >= count; }));
        for (int i = 0; i < 20; ++i) app.RunFrame(0);
        EXPECT_EQ(RequestedRecords().size(), count) << wait;
    };
    ask(0, 2);
    ask(10, 2);
    ask(15, 3);
}

TEST_F(TaskConfigTest, AReplacedTableAsksNoMore) {
    auto table = Parse<TaskConfig>("[]");
    ASSERT_TRUE(Await([&] { return RequestedRecords().size() == 1; }));
    table = nullptr;
    Pass(61);
    for (int i = 0; i < 20; ++i) app.RunFrame(0);
    EXPECT_EQ(RequestedRecords().size(), 1u);
}

TEST_F(TaskConfigTest, FilesOfThisDeviceAreNoneOfTheServers) {
    engine::files::Write(root + "/tasks.json", File(1, "own"));
    const auto table = Parse<TaskConfig>("[]");
    table->MergeNetTask(
        {root + "/tasks.json", "file://" + root + "/tasks.json", "", "http://192.0.2.1/tasks.json"}, 1);
    ASSERT_TRUE(Await([&] { return !posted.empty(); }));
    EXPECT_THAT(table->tasks, IsEmpty());
    EXPECT_EQ(errors.size(), 4u);
    Pass(60);
    ASSERT_TRUE(Await([&] { return RequestedRecords().size() == 2; }));
    for (int i = 0; i < 20; ++i) app.RunFrame(0);
    EXPECT_EQ(errors.size(), 4u) << "none of them is worth another try";
}

}  // namespace Telvo::Zuzi::QEL::test
