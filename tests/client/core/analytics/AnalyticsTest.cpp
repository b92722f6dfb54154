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

/// Fixture with a local analytics server. The analysis hasn't started, and there are no records. `zid` is the
/// id that the account service has for this device.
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
        SwitchOnOnly(Start);
        server.Route("POST", SwitchPath, [this](const auto&, outside::Reply reply) { reply.Send(switches); });
        server.Route("POST", ReportPath, [this](const outside::Request& request, outside::Reply reply) {
            reply.Status(posts.size() < statuses.size() ? statuses[posts.size()] : 200).Send("{}");
            posts.push_back(JsonData::Parse(request.body));
        });
    }
    /// Sets the server's settings: it wants no reports but those about this subject.
    void SwitchOnOnly(DataSource subject) {
        // 1094100 is the main switch.
        switches = R"({"code":0,"data":{"1094100":"1",")" + engine::ToText(subject) + R"(":"1"}})";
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
    /// Returns records with the numbers from `first` to `end` - 1.
    static std::string CreateRecords(int first, int end) {
        std::string records;
        for (int i = first; i < end; ++i) records += engine::Format("{\"n\":\"{0}\"}\n", i);
        return records;
    }
    /// Runs frames of half a second until `done` returns true. Returns false if that takes too long.
    bool RunUntil(const std::function<bool()>& done) {
        for (int i = 0; i < 3000; ++i) {
            if (done()) return true;
            app.RunFrame(0.5);
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return false;
    }

    static constexpr const char* SwitchPath = "/ostrel/api/v2/client/sdk/switch";
    static constexpr const char* ReportPath = "/ostrel/api/v2/client/sdk/report";
    // Subjects of reports: steps of the client's start, and voice.
    static constexpr DataSource Start = DataSource::LOGID_1094136, Voice = DataSource::LOGID_1094135;

    static inline std::string zid;
    /// The server's settings.
    std::string switches;
    std::vector<JsonData> posts;
    /// The HTTP statuses with which the server answers the first posts. All others succeed.
    std::vector<int> statuses;
};

// --- Records

TEST_F(AnalyticsTest, RecordIsAsciiJsonWithItsNumberAsText) {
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
        {"table, whose numbers stay numbers", table, R"({"k":{"a":1, "b":["\n\\"]}})"},
    };
    for (const auto& [kind, value, record] : cases) {
        const std::string json = DataRecord::Parse("k", value);
        EXPECT_EQ(json, record) << kind;
        EXPECT_TRUE(JSONHelper::JsonDecode(json).has_value()) << kind;
    }
}

TEST_F(AnalyticsTest, TruthValuesAndNullAreNotRecorded) {
    EXPECT_EQ(DataRecord::Parse("k", true), "");
    EXPECT_EQ(DataRecord::Parse("k", nullptr), "");
    EXPECT_FALSE(JSONHelper::JsonDecode("").has_value());
}

// --- The header of a report, which describes the device

TEST_F(AnalyticsTest, HeaderHasOnlyTheFactsThatTheServerWants) {
    // The analytics server defines these keys.
    constexpr const char *Imei = "01001", *Memory = "02010", *IpAddress = "05001", *AccountKey = "99999";
    engine::Device::Get().memoryMegabytes = 7 * 1024 + 1;
    DataAnalysis analysis;
    Run(analysis.StartAnalysis("ostrel"));
    engine::Device::Get() = engine::Device();
    const auto createHeader = [&] {
        const std::string body = analysis.dataRecord.GetUploadImmediatelyData(JsonData::Object(), Start);
        // The Chinese name of the application, as ASCII.
        EXPECT_THAT(body, testing::HasSubstr(R"("app_name":"\u6b27\u65af\u695a")"));
        return JsonData::Parse(body).At("header");
    };

    JsonData header = createHeader();
    EXPECT_EQ(header.Count(), 21u);
    EXPECT_EQ(header.At(Memory).AsText(), "8GB");  // rounded up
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

TEST_F(AnalyticsTest, RecordsThatTheServerDoesNotWantAreDeletedAndNotWritten) {
    SwitchOnOnly(Start);
    engine::files::Write(DataCacheWriter::GetCacheFilePath(Voice), "{}\n");

    DataAnalysis analysis;
    Run(analysis.StartAnalysis("ostrel"));
    EXPECT_EQ(ReadRecords(Voice), "");

    // Records are written in order, so the second one tells when the first one would be there.
    analysis.Record("k", "1", Voice);
    analysis.Record("k", "1", Start);
    EXPECT_TRUE(Await([&] { return !ReadRecords(Start).empty(); }));
    EXPECT_EQ(ReadRecords(Voice), "");
}

TEST_F(AnalyticsTest, RecordsAreUploadedInBatchesAndKeptIfTheServerFails) {
    // 120 records are waiting, and the last upload was long ago.
    const std::string waiting = CreateRecords(0, 120);
    const std::string timeFile = engine::folders::Persistent() + "/cache/time.dat";
    engine::files::Write(DataCacheWriter::GetCacheFilePath(Start), waiting);
    engine::files::Write(timeFile, "1000");
    constexpr int Success = 200, ServerError = 500, BadRequest = 400;
    statuses = {Success, ServerError, BadRequest};

    // After each batch, make another record. It isn't written during the upload.
    DataAnalysis analysis;
    Run(analysis.StartAnalysis("ostrel"));
    EXPECT_TRUE(analysis.isServiceStart());
    std::vector<double> times;
    for (const int batch : {1, 2, 3}) {
        ASSERT_TRUE(RunUntil([&] { return ReadPosts().size() == static_cast<size_t>(batch); }));
        times.push_back(app.clock.Time());
        analysis.Record("late", batch, Start);
        EXPECT_EQ(ReadRecords(Start), waiting);
    }

    // A batch has up to 50 records. There are at least 10 seconds between two batches.
    const std::vector<JsonData> posts = ReadPosts();
    std::vector<size_t> batchSizes;
    for (const JsonData& post : posts) batchSizes.push_back(post.At("module_section").Count());
    EXPECT_THAT(batchSizes, ElementsAre(50, 50, 20));
    EXPECT_EQ(posts[2].At("module_section").At(size_t{0}).At("n").AsText(), "100");
    EXPECT_GE(times[1] - times[0], 10);
    EXPECT_GE(times[2] - times[1], 10);

    // The second batch stays. The third one is gone, because the server would refuse it again.
    const std::string late = "{\"late\":\"1\"}\n{\"late\":\"2\"}\n{\"late\":\"3\"}\n";
    EXPECT_TRUE(RunUntil([&] { return ReadRecords(Start).ends_with(late); }));
    EXPECT_EQ(ReadRecords(Start), CreateRecords(50, 100) + late);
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
        EXPECT_EQ(analysis.dataConfig.uploadTimeSpace, HalfAnHour) << answer;  // the default
    }
}

TEST_F(AnalyticsTest, NumbersBelowOneInTheServersSettingsAreReplacedByDefaults) {
    // These are the minutes between uploads, the size of a batch, and the seconds between batches.
    switches = R"({"code":"0","data":{"1094100":"1","001001":"-5","001002":0,"001003":"3"}})";

    DataAnalysis analysis;
    Run(analysis.StartAnalysis("ostrel"));

    EXPECT_EQ(analysis.dataConfig.uploadTimeSpace, HalfAnHour);
    EXPECT_EQ(analysis.dataConfig.uploadNumberOnce, 50);
    EXPECT_EQ(analysis.dataConfig.uploadWaitTimeSpace, 3);
    // These settings are valid, and have no switch for voice.
    EXPECT_FALSE(analysis.dataConfig.GetSwitch(Voice));
}

// --- Reports that are sent without a record

TEST_F(AnalyticsTest, StepsOfTheStartAndPausesAreReported) {
    // The local server's own routes store the reports and show them.
    AddRoutes(server);
    const auto readReports = [&] {
        const auto request = engine::HttpRequest::Send(
            {.url = server.Url("/control/reports"), .headers = {{"X-Control-Key", keys.controlKey}}});
        Lines lines = engine::Split(request->Wait().body, "\n");
        std::erase(lines, "");

        // Each line has the number of the subject and the report's values as JSON.
        std::vector<JsonData> reports;
        for (const std::string& line : lines) {
            EXPECT_TRUE(line.starts_with("1094136 ")) << line;
            reports.push_back(JsonData::Parse(line.substr(8)));
        }
        return reports;
    };
    // The client itself adds these keys.
    constexpr const char *RunId = "999996", *BeginOfStart = "999997", *TimeOfStep = "999998",
                         *TimeOfReport = "999999";

    // The first two steps are invalid, so they aren't reported.
    Report::beginTimeStamp = 5;
    Report::ReportEnterWorld({"003001", "1", "key without value"});
    Report::ReportEnterWorld({TimeOfReport, "2"});
    Report::ReportEnterWorld({"003001", "3"});
    Run(Report::WaitUntilSent());
    std::vector<JsonData> reports = readReports();
    ASSERT_EQ(reports.size(), 1u);
    EXPECT_THAT(reports[0].Keys(),
                testing::UnorderedElementsAre("003001", RunId, BeginOfStart, TimeOfStep, TimeOfReport));
    EXPECT_EQ(reports[0].At("003001").AsText(), "3");
    EXPECT_EQ(reports[0].At(BeginOfStart).AsText(), "5");
    EXPECT_EQ(reports[0].At(RunId).AsText().size(), 32u);

    // No frames run while the application is paused, so this report is sent without waiting for one.
    const size_t requestsBefore = server.Requests().size();
    Report::ReportApplicationPause(true);
    server.WaitForRequests(requestsBefore + 1);
    reports = readReports();
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_EQ(reports[1].At("100100").AsText(), "1");
}

}  // namespace Telvo::Zuzi::QEL::test
