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

/// Fixture with a fake back end for the tables of tasks and activities. A table asks the back end for changes
/// when it's created, and then every 60 seconds. The response lists files with changed rows, which the table
/// then downloads. Each test sets which files have changed, and what they contain. At first, there are none.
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

    /// Sets the server's response to requests for changes: the changed files, latest first, and `record`, the
    /// id of the latest change. The list of files is the same for tasks and for activities.
    void SetChanges(int record, const Lines& names) {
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
    /// Returns a file with one row, which can be a task or an activity.
    static std::string FileWithRow(int id, const std::string& name) {
        return engine::Format(R"({"items":[{"id":{0},"task_name":"{1}","activity_name":"{1}"}]})", id, name);
    }
    void AdvanceClock(double seconds) { app.RunFrame(seconds); }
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
    /// Returns the names of all files that were requested. Checks that these requests don't contain the
    /// login.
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
        /// Content of each file. A file with empty content is reported as missing, with status 404.
        std::map<std::string, std::string> files;
        /// HTTP status for all files that aren't in `files`.
        int busy = 503;
    };
    /// State of the fake back end. It's shared with the server's thread, which may still read it after this
    /// fixture's members have been destroyed.
    const std::shared_ptr<Peer> peer = std::make_shared<Peer>();

    /// Topics of the messages with which the tables report that they have changed.
    Lines posted;
};

// --- Rows

TEST_F(TaskConfigTest, TasksAndActivitiesAreReadFromText) {
    const auto tasks = Parse<TaskConfig>(R"([
        {"id":"7","activity_id":5,"task_type":2,"need_accept":1,"auto_submit":2,"task_name":"茶会","priority":9},
        {"id":8,"need_accept":0,"task_aim":null}])");
    const TaskData& task = *tasks->tasks.at(7);
    EXPECT_EQ(task.activity_Id, 5u);
    EXPECT_EQ(task.task_type, TaskType::ACHIEVEMENT);
    EXPECT_TRUE(task.need_accept);
    EXPECT_FALSE(task.auto_submit);  // only 1 means true
    EXPECT_EQ(task.task_name, "茶会");
    EXPECT_EQ(task.priority, 9);

    EXPECT_FALSE(tasks->tasks.at(8)->need_accept);

    const auto activities = Parse<TaskActivityConfig>(R"([{"id":1,"repeat_interval":3}])");
    const TaskActivityData& activity = *activities->Activities.at(1);
    EXPECT_EQ(activity.repeat_interval, ActivityAginType::WEEKLY);
    EXPECT_EQ(activity.activity_desc, "");
}

TEST_F(TaskConfigTest, NewActivityDataKeepsWhatTheUserHasReached) {
    const auto activities = Parse<TaskActivityConfig>(R"([{"id":1,"repeat_interval":3}])");
    TaskActivityData& activity = *activities->Activities.at(1);
    activity.isNew = true;
    activity.mapRewards = {{1, true}};

    TaskActivityData::SetData(activity, {.id = 2, .activity_name = "灯会"});
    EXPECT_EQ(activity.activity_name, "灯会");
    EXPECT_TRUE(activity.isNew);
    EXPECT_TRUE(activity.mapRewards.contains(1));
}

// --- Changes from the back end

TEST_F(TaskConfigTest, ChangedRowsAreMergedIntoTable) {
    peer->files = {{"a", FileWithRow(1, "A")}, {"b", FileWithRow(2, "B")}, {"c", FileWithRow(1, "C")}};
    SetChanges(5, {"a", "b", "c"});
    const auto table = Parse<TaskConfig>(R"([{"id":1,"task_name":"old"},{"id":3,"task_name":"other"}])");

    // The files are read from the oldest to the latest, so row 1 gets its name from "a", not from "c".
    ASSERT_TRUE(Await([&] { return !posted.empty(); }));
    EXPECT_THAT(RequestedFiles(), ElementsAre("c", "b", "a"));
    EXPECT_EQ(table->tasks.at(1)->task_name, "A");
    EXPECT_EQ(table->tasks.at(2)->task_name, "B");
    EXPECT_EQ(table->tasks.at(3)->task_name, "other");
    EXPECT_EQ(table->targetVersion, 5);
}

TEST_F(TaskConfigTest, ResponseWithoutUsableChangesIsIgnored) {
    peer->files = {{"a", FileWithRow(1, "A")}};
    SetChanges(5, {"a"});
    const auto table = Parse<TaskConfig>("[]");
    ASSERT_TRUE(Await([&] { return !posted.empty(); }));

    // Each minute, the client asks for changes after record 5. None of these responses changes anything.
    const std::pair<const char*, std::string> responses[] = {
        {"no files", R"({"code":0,"data":{"max_record_id":9,"list":[]}})"},
        {"an error code", R"({"code":1,"data":{"list":[{}]}})"},
        {"no data", R"({"code":0})"},
        {"outdated, because its record id is lower than the last one",
         R"({"code":0,"data":{"max_record_id":4,"list":[{}]}})"},
        {"damaged", "damage"},
    };
    for (const auto& [what, response] : responses) {
        server.Run([&] { peer->answer = response; });
        const size_t before = RequestedRecords().size();
        AdvanceClock(60);
        ASSERT_TRUE(Await([&] { return RequestedRecords().size() > before; })) << what;
    }
    EXPECT_TRUE(Await([&] { return !errors.empty(); }));
    EXPECT_THAT(RequestedRecords(), ElementsAre("0", "5", "5", "5", "5", "5"));
    EXPECT_THAT(posted, ElementsAre("TASK_CFG_UPDATE"));

    // Only the damaged response is an error.
    ASSERT_EQ(errors.size(), 1u);
    EXPECT_THAT(errors[0], HasSubstr("[TaskConfig]</color></b>: Exception Task Config message:"));
}

TEST_F(TaskConfigTest, FailedDownloadIsRetriedButKeepsNewerRows) {
    // "b" can be downloaded. "gone" doesn't exist. "a" fails for now, because the server is busy.
    peer->files = {{"b", FileWithRow(2, "B1")}, {"gone", ""}};
    SetChanges(5, {"a", "b", "gone"});
    const auto table = Parse<TaskActivityConfig>("[]");
    ASSERT_TRUE(Await([&] { return posted.size() == 1; }));
    EXPECT_THAT(errors,
                testing::Each(HasSubstr("@ActivityConfig, DownLoadConfigs Error, jd[items] is null!")));

    // The newer file "c" changes row 1, while "a" fails again.
    SetChanges(6, {"c"});
    server.Run([&] {
        peer->files["c"] = FileWithRow(1, "C");
        peer->files.erase("b");
        peer->busy = 429;
    });
    AdvanceClock(60);
    ASSERT_TRUE(Await([&] { return posted.size() == 2; }));

    // Now "a" can be downloaded. It adds row 4, but doesn't replace the newer row 1.
    SetChanges(6, {});
    server.Run([&] {
        peer->files["a"] = R"({"items":[{"id":1,"activity_name":"A"},{"id":4,"activity_name":"A"}]})";
    });
    AdvanceClock(60);
    ASSERT_TRUE(Await([&] { return posted.size() == 3; }));
    EXPECT_EQ(table->Activities.at(1)->activity_name, "C");
    EXPECT_EQ(table->Activities.at(4)->activity_name, "A");
    EXPECT_EQ(table->targetVersion, 6);

    // The file that doesn't exist was never requested again.
    EXPECT_EQ(std::ranges::count(RequestedFiles(), "gone"), 1);
}

TEST_F(TaskConfigTest, SyncConfigSendsOneRequestInTwentySeconds) {
    const auto table = Parse<TaskConfig>("[]");
    ASSERT_TRUE(Await([&] { return RequestedRecords().size() == 1; }));

    const struct {
        const char* what;
        double secondsBefore;
        size_t requestsInAll;
    } calls[] = {
        {"the first call", 0, 2},
        {"10 seconds after the first call", 10, 2},
        {"25 seconds after the first call", 15, 3},
    };
    for (const auto& [what, secondsBefore, requestsInAll] : calls) {
        AdvanceClock(secondsBefore);
        table->polling->SyncConfig();
        EXPECT_TRUE(Await([&] { return RequestedRecords().size() >= requestsInAll; })) << what;
        // Give a request that shouldn't be sent some time to arrive.
        for (int i = 0; i < 20; ++i) app.RunFrame(0);
        EXPECT_EQ(RequestedRecords().size(), requestsInAll) << what;
    }
}

TEST_F(TaskConfigTest, DeletedTableSendsNoMoreRequests) {
    auto table = Parse<TaskConfig>("[]");
    ASSERT_TRUE(Await([&] { return RequestedRecords().size() == 1; }));

    table = nullptr;
    AdvanceClock(61);  // the next request would be due after 60 seconds
    for (int i = 0; i < 20; ++i) app.RunFrame(0);
    EXPECT_EQ(RequestedRecords().size(), 1u);
}

TEST_F(TaskConfigTest, FilesFromInsecureUrlsAreIgnored) {
    engine::files::Write(root + "/tasks.json", FileWithRow(1, "own"));
    const auto table = Parse<TaskConfig>("[]");

    // A path and a URL of a file on this device, an empty URL, and one without TLS.
    table->MergeNetTask(
        {root + "/tasks.json", "file://" + root + "/tasks.json", "", "http://192.0.2.1/tasks.json"}, 1);
    ASSERT_TRUE(Await([&] { return !posted.empty(); }));
    EXPECT_THAT(table->tasks, IsEmpty());
    EXPECT_EQ(errors.size(), 4u);

    // After a minute, the client asks for changes again, but doesn't retry these four.
    AdvanceClock(60);
    ASSERT_TRUE(Await([&] { return RequestedRecords().size() == 2; }));
    for (int i = 0; i < 20; ++i) app.RunFrame(0);
    EXPECT_EQ(errors.size(), 4u);
}

}  // namespace Telvo::Zuzi::QEL::test
