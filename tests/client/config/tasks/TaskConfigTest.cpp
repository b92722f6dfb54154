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

// --- Rows

TEST(TaskTables, TaskIsReadFromText) {
    const auto task = TaskConfig::ParseTask(engine::JsonData::Parse(
        R"({"id":"7","activity_id":5,"task_type":2,"task_name":"茶会","task_aim":null,"priority":9})"));
    EXPECT_EQ(task->id, 7u);
    EXPECT_EQ(task->activity_Id, 5u);
    EXPECT_EQ(task->task_type, TaskType::ACHIEVEMENT);
    EXPECT_EQ(task->task_name, "茶会");
    EXPECT_EQ(task->task_aim, "");
    EXPECT_EQ(task->priority, 9);
}

TEST(TaskTables, TaskNeedsAcceptanceOnlyIfValueIsOne) {
    for (const auto& [text, expected] : {std::pair(R"({"need_accept":0,"auto_submit":0})", false),
                                         {R"({"need_accept":1,"auto_submit":1})", true},
                                         {R"({"need_accept":2,"auto_submit":2})", false}}) {
        const auto task = TaskConfig::ParseTask(engine::JsonData::Parse(text));
        EXPECT_EQ(task->need_accept, expected) << text;
        EXPECT_EQ(task->auto_submit, expected) << text;
    }
}

TEST(TaskTables, ActivityWithoutDescriptionIsReadFromText) {
    const auto activity =
        TaskActivityConfig::ParseData(engine::JsonData::Parse(R"({"id":1,"repeat_interval":3})"));
    EXPECT_EQ(activity->id, 1u);
    EXPECT_EQ(activity->repeat_interval, ActivityAginType::WEEKLY);
    EXPECT_EQ(activity->activity_desc, "");
}

TEST(TaskTables, SetDataKeepsTheUsersProgress) {
    TaskActivityData activity{.isNew = true, .mapRewards = {{1, true}}};
    TaskActivityData::SetData(activity, {.activity_name = "灯会"});
    EXPECT_EQ(activity.activity_name, "灯会");
    EXPECT_TRUE(activity.isNew);
    EXPECT_TRUE(activity.mapRewards.contains(1));
}

// --- Changes from the back end

/// Fixture with a fake back end for the tables of tasks and activities. A table asks the back end for changes
/// when it's created, and then every 60 seconds. The response lists files with changed rows, which the table
/// then downloads. At first, there are no changes.
class TaskConfigTest : public BackendTest {
protected:
    TaskConfigTest() {
        for (const char* kind : {"task", "activity"}) {
            server.Route("GET", "/ostrel/api/v2/vr/client/" + std::string(kind) + "/record/query",
                         [peer = peer](const Request&, Reply reply) { reply.Send(peer->response); });
        }
        server.Route("GET", "/files/*", [peer = peer](const Request& request, Reply reply) {
            const File& file = peer->files.at(request.path.substr(7));
            reply.Status(file.status).Send(file.content);
        });
        for (const char* topic : {"TASK_CFG_UPDATE", "ACTIVITY_CFG_UPDATE"}) {
            engine::MessageBus::Get().Subscribe(
                topic, [this](const engine::Message& message) { updates.push_back(message.topic); }, true);
        }
    }

    struct Changes {
        /// Id of the latest change.
        int lastId;
        /// Names of the changed files, latest first.
        Lines files;
    };
    /// Sets the changes that the back end reports, both for tasks and for activities.
    void SetChanges(const Changes& changes) {
        engine::JsonData json;
        json["code"] = 0;
        json["data"]["max_record_id"] = changes.lastId;
        json["data"]["list"] = engine::JsonData::Array();
        for (const std::string& name : changes.files) {
            engine::JsonData& entry = json["data"]["list"].Add(engine::JsonData::Object());
            for (const char* key : {"task_config_url", "activity_config_url"})
                entry[key] = server.Url("/files/" + name);
        }
        SetResponse(json.Write());
    }
    /// Sets the back end's response to requests for changes.
    void SetResponse(const std::string& text) {
        server.Run([&] { peer->response = text; });
    }
    /// Sets the rows in a file: the id and the name of each task or activity.
    void SetFile(const std::string& file, const std::map<int, std::string>& rows) {
        engine::JsonData json;
        for (const auto& [id, name] : rows) {
            engine::JsonData& row = json["items"].Add(engine::JsonData::Object());
            row["id"] = id;
            for (const char* key : {"task_name", "activity_name"}) row[key] = name;
        }
        server.Run([&] { peer->files[file] = {.status = 200, .content = json.Write()}; });
    }
    /// Makes requests for a file fail with this HTTP status.
    void SetFileError(const std::string& file, int status) {
        server.Run([&] { peer->files[file] = {.status = status, .content = ""}; });
    }

    template <typename Table>
    std::shared_ptr<Table> Parse(const std::string& text) {
        const auto table = std::make_shared<Table>();
        table->ParseJson(text);
        return table;
    }
    void AdvanceClock(double seconds) { app.RunFrame(seconds); }
    bool AwaitUpdates(size_t count) {
        return Await([&] { return updates.size() >= count; });
    }
    bool AwaitRequestsForChanges(size_t count) {
        return Await([&] { return LastKnownChanges().size() >= count; });
    }
    /// Runs 50 frames. Call it before you check that something has not happened.
    void RunFiftyFrames() {
        int frames = 0;
        Await([&] { return ++frames > 50; });
    }

    /// Returns a line for each request for changes: the id of the last change that the table knew.
    Lines LastKnownChanges() const {
        Lines ids;
        for (const Request& request : server.Requests()) {
            if (request.path.ends_with("/record/query")) ids.push_back(request.Query("record_id"));
        }
        return ids;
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

    struct File {
        int status;
        std::string content;
    };
    struct Peer {
        std::string response = "{}";
        std::map<std::string, File> files;
    };
    /// State of the fake back end. It's shared with the server's thread, which may still read it after this
    /// fixture's members have been destroyed.
    const std::shared_ptr<Peer> peer = std::make_shared<Peer>();

    /// Topics of the messages with which the tables report that they have processed changes.
    Lines updates;
};

TEST_F(TaskConfigTest, ChangedRowsAreMergedIntoTableFromOldestToLatestFile) {
    SetFile("latest", {{1, "latest"}});
    SetFile("middle", {{2, "added"}});
    SetFile("oldest", {{1, "oldest"}});
    SetChanges({.lastId = 5, .files = {"latest", "middle", "oldest"}});
    const auto table =
        Parse<TaskConfig>(R"([{"id":"1","task_name":"old"},{"id":"3","task_name":"unchanged"}])");
    ASSERT_TRUE(AwaitUpdates(1));
    EXPECT_THAT(RequestedFiles(), ElementsAre("oldest", "middle", "latest"));
    EXPECT_EQ(table->tasks.at(1)->task_name, "latest");
    EXPECT_EQ(table->tasks.at(2)->task_name, "added");
    EXPECT_EQ(table->tasks.at(3)->task_name, "unchanged");
    EXPECT_EQ(table->targetVersion, 5);
}

TEST_F(TaskConfigTest, ResponseWithoutUsableChangesIsIgnored) {
    SetFile("changes", {{1, "new"}});
    SetChanges({.lastId = 5, .files = {"changes"}});
    const auto table = Parse<TaskConfig>("[]");
    ASSERT_TRUE(AwaitUpdates(1));

    const std::pair<const char*, std::string> responses[] = {
        {"no files", R"({"code":0,"data":{"max_record_id":9,"list":[]}})"},
        {"an error code", R"({"code":1,"data":{"list":[{}]}})"},
        {"no data", R"({"code":0})"},
        {"older than the last change", R"({"code":0,"data":{"max_record_id":4,"list":[{}]}})"},
        {"damaged", "damage"},
    };
    size_t requests = 1;
    for (const auto& [what, response] : responses) {
        SetResponse(response);
        AdvanceClock(60);
        ASSERT_TRUE(AwaitRequestsForChanges(++requests)) << what;
    }
    // Only the last response is logged as an error.
    ASSERT_TRUE(Await([&] { return !errors.empty(); }));
    EXPECT_THAT(errors, ElementsAre(HasSubstr("[TaskConfig]</color></b>: Exception Task Config message:")));
    // The last known change is still the one with the id 5.
    EXPECT_THAT(LastKnownChanges(), ElementsAre("0", "5", "5", "5", "5", "5"));
    EXPECT_THAT(updates, ElementsAre("TASK_CFG_UPDATE"));
}

// --- Files that can't be downloaded

TEST_F(TaskConfigTest, FailedDownloadIsRepeatedEachMinuteButKeepsNewerRows) {
    constexpr int NotFound = 404, TooManyRequests = 429, ServiceUnavailable = 503;
    SetFileError("late", ServiceUnavailable);
    SetFileError("missing", NotFound);
    SetChanges({.lastId = 5, .files = {"late", "missing"}});
    const auto table = Parse<TaskActivityConfig>("[]");
    ASSERT_TRUE(AwaitUpdates(1));
    const auto isFileError = HasSubstr("@ActivityConfig, DownLoadConfigs Error, jd[items] is null!");
    EXPECT_THAT(errors, ElementsAre(isFileError, isFileError));

    SetFileError("late", TooManyRequests);
    SetFile("newer", {{1, "newer"}});
    SetChanges({.lastId = 6, .files = {"newer"}});
    AdvanceClock(60);
    ASSERT_TRUE(AwaitUpdates(2));

    SetFile("late", {{1, "late"}, {2, "late"}});
    SetChanges({.lastId = 6, .files = {}});
    AdvanceClock(60);
    ASSERT_TRUE(AwaitUpdates(3));
    EXPECT_EQ(table->Activities.at(1)->activity_name, "newer");
    EXPECT_EQ(table->Activities.at(2)->activity_name, "late");
    EXPECT_EQ(table->targetVersion, 6);
    EXPECT_EQ(std::ranges::count(RequestedFiles(), "missing"), 1);  // isn't requested again
}

TEST_F(TaskConfigTest, FilesFromInsecureUrlsAreIgnored) {
    const std::string localFile = root + "/tasks.json";
    engine::files::Write(localFile, R"({"items":[{"id":1}]})");
    const auto table = Parse<TaskConfig>("[]");
    const Lines insecureUrls = {localFile, "file://" + localFile, "", "http://192.0.2.1/tasks.json"};
    table->MergeNetTask(insecureUrls, /*recordId=*/1);
    ASSERT_TRUE(AwaitUpdates(1));
    EXPECT_THAT(table->tasks, IsEmpty());
    EXPECT_EQ(errors.size(), 4u);

    // Unlike other failed downloads, these aren't repeated after a minute.
    AdvanceClock(60);
    ASSERT_TRUE(AwaitRequestsForChanges(2));
    RunFiftyFrames();
    EXPECT_EQ(errors.size(), 4u);
}

// --- The time between requests

TEST_F(TaskConfigTest, SyncConfigSendsOneRequestInTwentySeconds) {
    const auto table = Parse<TaskConfig>("[]");
    ASSERT_TRUE(AwaitRequestsForChanges(1));  // every new table sends one

    table->polling->SyncConfig();
    ASSERT_TRUE(AwaitRequestsForChanges(2));

    AdvanceClock(10);
    table->polling->SyncConfig();
    RunFiftyFrames();
    EXPECT_EQ(LastKnownChanges().size(), 2u);

    AdvanceClock(15);
    table->polling->SyncConfig();
    EXPECT_TRUE(AwaitRequestsForChanges(3));
}

TEST_F(TaskConfigTest, DeletedTableSendsNoMoreRequests) {
    auto table = Parse<TaskConfig>("[]");
    ASSERT_TRUE(AwaitRequestsForChanges(1));

    table = nullptr;
    AdvanceClock(61);  // a table sends a request every minute
    RunFiftyFrames();
    EXPECT_EQ(LastKnownChanges().size(), 1u);
}

}  // namespace Telvo::Zuzi::QEL::test
