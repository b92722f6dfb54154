#include "client/core/analytics/DataAnalysis.h"
#include "client/core/analytics/JSONHelper.h"
#include "client/core/analytics/Report.h"
#include "client/framework/device/TesseraManager.h"
#include "engine/device/Device.h"
#include "engine/device/Folders.h"
#include "engine/device/Java.h"
#include "engine/net/HttpRequest.h"
#include "tests/client/backend/BackendTest.h"

namespace Telvo::Zuzi::QEL::test {

using engine::JsonData;
using MetaCore::DataAnalysis;
using MetaCore::DataCacheWriter;
using MetaCore::DataRecord;
using MetaCore::DataSource;
using MetaCore::JSONHelper;
using MetaCore::Report;
using testing::ElementsAre;

/// Fixture with a local analytics server. It wants the reports about the start and no others. The analysis
/// hasn't started, and there are no records. `zid` is the id that the account service has for this device.
class AnalyticsTest : public BackendTest {
protected:
    AnalyticsTest() {
        engine::java::CurrentActivity();
        static const bool ready = [] {
            const auto text = [](const std::string* value) -> engine::JavaObject::Method {
                return [value](const engine::JavaArguments&) { return engine::JavaValue(*value); };
            };
            static const std::string gel = "desktop";
            const engine::JavaObject sdk(
                "com.telvo.tesserasdk.TesseraManager",
                {{"initFromOrbix", [](const auto&) { return engine::JavaValue(); }},
                 {"isLoginFromOrbix", [](const auto&) { return engine::JavaValue(false); }},
                 {"getZid", text(&zid)},
                 {"getGelKey", [](const auto&) { return engine::JavaValue(int32_t{7}); }},
                 {"getGelValue", text(&gel)}});
            engine::java::RegisterClass("com.telvo.tesserasdk.TesseraManager",
                                        {{"new", [sdk](const auto&) { return engine::JavaValue(sdk); }}});
            VR::TesseraManager::Instance().Init("", "", "", "", "", "");
            return true;
        }();
        EXPECT_TRUE(ready);
        zid = "device";
        server.Route("POST", SwitchPath, [this](const auto&, outside::Reply reply) { reply.Send(switches); });
        server.Route("POST", ReportPath, [this](const outside::Request& request, outside::Reply reply) {
            const int status = posts.size() == failedPost ? 500 : posts.size() == refusedPost ? 400 : 200;
            reply.Status(status).Send("{}");
            posts.push_back(JsonData::Parse(request.body));
        });
    }
    /// Returns all reports that have been posted so far.
    std::vector<JsonData> ReadPosts() {
        std::vector<JsonData> copy;
        server.Run([&] { copy = posts; });
        return copy;
    }
    /// Returns the records of this subject that are waiting in their file for the next upload.
    std::string ReadRecords(DataSource source) {
        const std::string path = DataCacheWriter::GetCacheFilePath(source);
        return engine::files::Exists(path) ? engine::files::Read(path) : "";
    }

    static constexpr const char* SwitchPath = "/ostrel/api/v2/client/sdk/switch";
    static constexpr const char* ReportPath = "/ostrel/api/v2/client/sdk/report";
    // Subjects of reports: steps of the client's start, and voice.
    static constexpr DataSource Start = DataSource::LOGID_1094136, Voice = DataSource::LOGID_1094135;

    static inline std::string zid;
    /// The server's settings: the main switch and the one for reports about the start are on.
    std::string switches = R"({"code":0,"data":{"1094100":"1","1094136":"1"}})";
    std::vector<JsonData> posts;
    /// Indexes of the posts that the server answers with the status 500 or 400. There are never as many
    /// posts.
    size_t failedPost = 1000, refusedPost = 1000;
};

// --- Records

TEST_F(AnalyticsTest, RecordIsAsciiJsonWithNumbersAsTexts) {
    JsonData table;
    table["a"] = 1;
    table["b"].Add("\n\\");
    const struct {
        const char* kind;
        JsonData value;
        const char* record;
    } cases[] = {
        {"text", "中\"", R"({"k":"\u4e2d\""})"},
        {"emoji, which needs two escapes", "😀", R"({"k":"\ud83d\ude00"})"},
        {"integer", 4, R"({"k":"4"})"},
        {"large integer", int64_t{5'000'000'000}, R"({"k":"5000000000"})"},
        {"float", 0.1f, R"({"k":"0.1"})"},
        {"float with more than seven digits", 85.000002f, R"({"k":"85"})"},
        {"table", table, R"({"k":{"a":1, "b":["\n\\"]}})"},
    };
    for (const auto& [kind, value, record] : cases) {
        EXPECT_EQ(DataRecord::Parse("k", value), record) << kind;
        EXPECT_TRUE(JSONHelper::JsonDecode(record).has_value()) << kind;
    }
}

TEST_F(AnalyticsTest, TruthValuesAndNullAreNotRecorded) {
    EXPECT_EQ(DataRecord::Parse("k", true), "");
    EXPECT_EQ(DataRecord::Parse("k", nullptr), "");
    EXPECT_FALSE(JSONHelper::JsonDecode("").has_value());
}

// --- The header of a report, which describes the device

TEST_F(AnalyticsTest, HeaderHasOnlyTheFactsThatTheServerWants) {
    DataAnalysis analysis;
    engine::Device::Get().memoryMegabytes = 7169;
    engine::Device::Get().applicationVersion = "1.2.3.4";
    Run(analysis.StartAnalysis("ostrel"));
    engine::Device::Get() = engine::Device();
    const auto createHeader = [&] {
        const std::string body = analysis.dataRecord.GetUploadImmediatelyData(JsonData::Object(), Start);
        // The Chinese name of the application, as ASCII.
        EXPECT_THAT(body, testing::HasSubstr(R"("app_name":"\u6b27\u65af\u695a")"));
        return JsonData::Parse(body).At("header");
    };
    constexpr const char *Imei = "01001", *Memory = "02010", *IpAddress = "05001", *AccountKey = "99999";

    JsonData header = createHeader();
    EXPECT_EQ(header.Count(), 21u);
    // 7169 MB are one more than 7 GB, and are rounded up.
    EXPECT_EQ(header.At(Memory).AsText(), "8GB");
    // The server's settings don't ask for this number.
    EXPECT_EQ(header.At(Imei).AsText(), "");
    // The address is only read before an upload.
    EXPECT_TRUE(header.At(IpAddress).IsNone());

    // If the device has no id, the header also has the key 7 and the value "desktop" of the account service.
    zid = "";
    header = createHeader();
    EXPECT_EQ(header.Count(), 22u);
    EXPECT_EQ(header.At(AccountKey).AsText(), R"({"01008":"7_desktop"})");
}

// --- Uploads

TEST_F(AnalyticsTest, ReportsThatTheServerDoesNotWantAreDeletedAndNotRecorded) {
    engine::files::Write(DataCacheWriter::GetCacheFilePath(Voice), "{}\n");

    DataAnalysis analysis;
    Run(analysis.StartAnalysis("ostrel"));
    EXPECT_EQ(ReadRecords(Voice), "");

    // Records are written in order. So when the second one is there, the first one has been left out.
    analysis.Record("off", "1", Voice);
    analysis.Record("on", "1", Start);
    EXPECT_TRUE(Await([&] { return !ReadRecords(Start).empty(); }));
    EXPECT_EQ(ReadRecords(Voice), "");
}

TEST_F(AnalyticsTest, RecordsAreUploadedInBatchesAndKeptIfTheServerFails) {
    // 120 records are waiting, and the last upload was long ago.
    std::string waiting;
    for (int i = 0; i < 120; ++i) waiting += engine::Format("{\"n\":\"{0}\"}\n", i);
    engine::files::Write(DataCacheWriter::GetCacheFilePath(Start), waiting);
    const std::string timeFile = engine::folders::Persistent() + "/cache/time.dat";
    engine::files::Write(timeFile, "1000");
    // The server fails for the second batch, and refuses the third one.
    failedPost = 1;
    refusedPost = 2;

    // Wait for three posts. After each of them, make another record: it isn't written during the upload.
    DataAnalysis analysis;
    Run(analysis.StartAnalysis("ostrel"));
    std::vector<double> postTimes;
    while (postTimes.size() < 3) {
        app.RunFrame(0.5);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        if (ReadPosts().size() == postTimes.size()) continue;
        postTimes.push_back(app.clock.Time());
        analysis.Record("late", static_cast<int32_t>(postTimes.size()), Start);
        EXPECT_EQ(ReadRecords(Start), waiting);
    }

    // A batch has up to 50 records. There are at least 10 seconds between two batches.
    EXPECT_GE(postTimes[1] - postTimes[0], 10);
    EXPECT_GE(postTimes[2] - postTimes[1], 10);
    app.RunFrame(0);
    const std::vector<JsonData> posts = ReadPosts();
    std::vector<size_t> batchSizes;
    for (const JsonData& post : posts) batchSizes.push_back(post.At("module_section").Count());
    EXPECT_THAT(batchSizes, ElementsAre(50, 50, 20));
    EXPECT_EQ(posts[2].At("module_section").At(size_t{0}).At("n").AsText(), "100");

    // After the upload, the new records are written behind those of the second batch, 50 to 99. The refused
    // ones are gone, because the server would refuse them again.
    const std::string late = "{\"late\":\"1\"}\n{\"late\":\"2\"}\n{\"late\":\"3\"}\n";
    for (int i = 0; i < 2000 && !ReadRecords(Start).ends_with(late); ++i) {
        app.RunFrame(0.1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    const size_t secondBatch = waiting.find("{\"n\":\"50\"}"), thirdBatch = waiting.find("{\"n\":\"100\"}");
    EXPECT_EQ(ReadRecords(Start), waiting.substr(secondBatch, thirdBatch - secondBatch) + late);
    EXPECT_GT(std::stoll(engine::files::Read(timeFile)), 1000);

    analysis.StopAnalysis();
    EXPECT_FALSE(analysis.isServiceStart());
}

// --- The settings of the server

constexpr int64_t HalfAnHour = 1'800'000;  // In milliseconds.

TEST_F(AnalyticsTest, AllReportsAreOnIfTheServersSettingsAreInvalid) {
    for (const char* answer : {"", "<html>", "[]", R"({"code":1})", R"({"code":0,"data":7})",
                               R"({"code":0,"data":{"001001":"soon"}})"}) {
        switches = answer;
        DataAnalysis analysis;
        Run(analysis.StartAnalysis("ostrel"));
        EXPECT_TRUE(analysis.dataConfig.GetSwitch(Voice)) << answer;
        EXPECT_EQ(analysis.dataConfig.uploadTimeSpace, HalfAnHour) << answer;
    }
}

TEST_F(AnalyticsTest, NumbersBelowOneInTheServersSettingsAreReplacedByDefaults) {
    // 001001 is the time between uploads, in minutes; 001002 is the size of a batch, and 001003 the pause
    // between two batches, in seconds.
    switches = R"({"code":"0","data":{"1094100":"1","001001":"-5","001002":0,"001003":"3"}})";

    DataAnalysis analysis;
    Run(analysis.StartAnalysis("ostrel"));

    EXPECT_EQ(analysis.dataConfig.uploadTimeSpace, HalfAnHour);
    EXPECT_EQ(analysis.dataConfig.uploadNumberOnce, 50);
    EXPECT_EQ(analysis.dataConfig.uploadWaitTimeSpace, 3);
    // These settings are valid, and have no switch for voice.
    EXPECT_FALSE(analysis.dataConfig.GetSwitch(Voice));
}

TEST_F(AnalyticsTest, ServerShowsStepsOfTheStartAndPauses) {
    // The local server's own routes store the reports and show them.
    AddRoutes(server);
    const auto readReports = [&] {
        const auto request = engine::HttpRequest::Send(
            {.url = server.Url("/control/reports"), .headers = {{"X-Control-Key", keys.controlKey}}});
        Lines lines = engine::Split(request->Wait().body, "\n");
        // The text ends with a line break, behind which is nothing.
        lines.pop_back();

        // Each line has the subject of the report and its values as JSON.
        std::vector<JsonData> reports;
        for (const std::string& line : lines) {
            EXPECT_TRUE(line.starts_with("1094136 ")) << line;
            reports.push_back(JsonData::Parse(line.substr(8)));
        }
        return reports;
    };

    // The first report has a key without a value, and the second one a key that all reports use. Both are
    // left out.
    Report::beginTimeStamp = 5;
    Report::ReportEnterWorld({"003001", "1", "odd"});
    Report::ReportEnterWorld({"999999", "taken"});
    Report::ReportEnterWorld({"003001", "0"});
    Run(Report::WaitUntilSent());
    std::vector<JsonData> reports = readReports();
    ASSERT_EQ(reports.size(), 1u);
    const JsonData& step = reports[0];
    EXPECT_THAT(step.Keys(), testing::UnorderedElementsAre("003001", "999996", "999997", "999998", "999999"));
    EXPECT_EQ(step.At("003001").AsText(), "0");
    // The time at which the start began.
    EXPECT_EQ(step.At("999997").AsText(), "5");
    // The id of this run of the client.
    EXPECT_EQ(step.At("999996").AsText().size(), 32u);

    // No frames run while the application is paused. So this report has to be sent at once.
    const size_t requestsBefore = server.Requests().size();
    Report::ReportApplicationPause(true);
    server.WaitForRequests(requestsBefore + 1);
    reports = readReports();
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_EQ(reports[1].At("100100").AsText(), "1");
}

}  // namespace Telvo::Zuzi::QEL::test
