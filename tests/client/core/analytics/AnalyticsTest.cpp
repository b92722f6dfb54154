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
            reply.Status(posts.size() == failing ? 500 : posts.size() == refused ? 400 : 200).Send("{}");
            posts.push_back(JsonData::Parse(request.body));
        });
    }
    /// Returns all reports that have been posted so far.
    std::vector<JsonData> Posts() {
        std::vector<JsonData> copy;
        server.Run([&] { copy = posts; });
        return copy;
    }
    std::string File(DataSource source) {
        const std::string path = DataCacheWriter::GetCacheFilePath(source);
        return engine::files::Exists(path) ? engine::files::Read(path) : "";
    }

    static constexpr const char* SwitchPath = "/ostrel/api/v2/client/sdk/switch";
    static constexpr const char* ReportPath = "/ostrel/api/v2/client/sdk/report";
    static constexpr DataSource Start = DataSource::LOGID_1094136, Voice = DataSource::LOGID_1094135;

    static inline std::string zid;
    std::string switches = R"({"code":0,"data":{"1094100":"1","1094136":"1"}})";
    std::vector<JsonData> posts;
    size_t failing = 1000, refused = 1000;
};

TEST_F(AnalyticsTest, RecordsAreAsciiJsonWithNumbersAsText) {
    JsonData table;
    table["a"] = 1;
    table["b"].Add("\n\\");
    const std::pair<JsonData, const char*> cases[] = {
        {"中\"", R"({"k":"\u4e2d\""})"},
        {"😀", R"({"k":"\ud83d\ude00"})"},
        {4, R"({"k":"4"})"},
        {int64_t{5'000'000'000}, R"({"k":"5000000000"})"},
        {0.1f, R"({"k":"0.1"})"},
        {85.000002f, R"({"k":"85"})"},
        {true, ""},
        {nullptr, ""},
        {table, R"({"k":{"a":1, "b":["\n\\"]}})"},
    };
    for (const auto& [value, line] : cases) {
        EXPECT_EQ(DataRecord::Parse("k", value), line);
        EXPECT_EQ(JSONHelper::JsonDecode(line).has_value(), *line != 0) << line;
    }
}

TEST_F(AnalyticsTest, TheHeaderSaysWhatIsKnown) {
    DataAnalysis analysis;
    engine::Device::Get().memoryMegabytes = 7169;
    engine::Device::Get().applicationVersion = "1.2.3.4";
    Run(analysis.StartAnalysis("ostrel"));
    engine::Device::Get() = engine::Device();
    const auto header = [&] {
        const std::string body = analysis.dataRecord.GetUploadImmediatelyData(JsonData::Object(), Start);
        EXPECT_THAT(body, testing::HasSubstr(R"("app_name":"\u6b27\u65af\u695a")"));
        return JsonData::Parse(body).At("header");
    };
    EXPECT_EQ(header().Count(), 21u);
    EXPECT_EQ(header().At("02010").AsText(), "8GB");
    EXPECT_EQ(header().At("01001").AsText(), "") << "nobody wants to know";
    EXPECT_TRUE(header().At("05001").IsNone()) << "nobody has asked";
    zid = "";
    EXPECT_EQ(header().Count(), 22u);
    EXPECT_EQ(header().At("99999").AsText(), R"({"01008":"7_desktop"})");
}

TEST_F(AnalyticsTest, WhatWaitsIsSentInBatchesAndAFailedOneStays) {
    std::string waiting;
    for (int i = 0; i < 120; ++i) waiting += engine::Format("{\"n\":\"{0}\"}\n", i);
    engine::files::Write(DataCacheWriter::GetCacheFilePath(Start), waiting);
    engine::files::Write(DataCacheWriter::GetCacheFilePath(Voice), "{}\n");
    const std::string time = engine::folders::Persistent() + "/cache/time.dat";
    engine::files::Write(time, "1000");
    failing = 1;
    refused = 2;

    DataAnalysis analysis;
    Run(analysis.StartAnalysis("ostrel"));
    EXPECT_EQ(File(Voice), "") << "it's switched off";
    analysis.Record("off", "1", Voice);
    std::vector<double> times;
    while (times.size() < 3) {
        app.RunFrame(0.5);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        if (Posts().size() == times.size()) continue;
        times.push_back(app.clock.Time());
        analysis.Record("late", static_cast<int32_t>(times.size()), Start);
        EXPECT_EQ(File(Start), waiting) << "it's being sent";
    }
    EXPECT_GE(times[1] - times[0], 10);
    EXPECT_GE(times[2] - times[1], 10);
    app.RunFrame(0);
    std::vector<size_t> sizes;
    for (const JsonData& post : Posts()) sizes.push_back(post.At("module_section").Count());
    EXPECT_THAT(sizes, ElementsAre(50, 50, 20));
    EXPECT_EQ(Posts()[2].At("module_section").At(size_t{0}).At("n").AsText(), "100");

    const std::string late = "{\"late\":\"1\"}\n{\"late\":\"2\"}\n{\"late\":\"3\"}\n";
    for (int i = 0; i < 2000 && !File(Start).ends_with(late); ++i) {
        app.RunFrame(0.1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_EQ(File(Start), waiting.substr(waiting.find("{\"n\":\"50\"}"),
                                          waiting.find("{\"n\":\"100\"}") - waiting.find("{\"n\":\"50\"}")) +
                               late);
    EXPECT_EQ(File(Voice), "");
    EXPECT_GT(std::stoll(engine::files::Read(time)), 1000);
    analysis.StopAnalysis();
    EXPECT_FALSE(analysis.isServiceStart());
}

TEST_F(AnalyticsTest, ACollectorThatTalksNonsenseGetsEverythingNowAndThen) {
    for (const char* answer : {"", "<html>", "[]", R"({"code":1})", R"({"code":0,"data":7})",
                               R"({"code":0,"data":{"001001":"soon"}})"}) {
        switches = answer;
        DataAnalysis analysis;
        Run(analysis.StartAnalysis("ostrel"));
        EXPECT_TRUE(analysis.dataConfig.GetSwitch(Voice)) << answer;
        EXPECT_EQ(analysis.dataConfig.uploadTimeSpace, 1'800'000) << answer;
    }
    switches = R"({"code":"0","data":{"1094100":"1","001001":"-5","001002":0,"001003":"3"}})";
    DataAnalysis analysis;
    Run(analysis.StartAnalysis("ostrel"));
    EXPECT_FALSE(analysis.dataConfig.GetSwitch(Voice));
    EXPECT_EQ(analysis.dataConfig.uploadTimeSpace, 1'800'000);
    EXPECT_EQ(analysis.dataConfig.uploadNumberOnce, 50);
    EXPECT_EQ(analysis.dataConfig.uploadWaitTimeSpace, 3);
}

TEST_F(AnalyticsTest, TheServerShowsTheStepsOfAStart) {
    AddRoutes(server);
    const auto read = [&] {
        const auto request = engine::HttpRequest::Send(
            {.url = server.Url("/control/reports"), .headers = {{"X-Control-Key", keys.controlKey}}});
        Lines lines = engine::Split(request->Wait().body, "\n");
        lines.pop_back();
        return lines;
    };
    const auto record = [](const std::string& line) {
        EXPECT_TRUE(line.starts_with("1094136 ")) << line;
        return JsonData::Parse(line.substr(8));
    };
    Report::beginTimeStamp = 5;
    Report::ReportEnterWorld({"003001", "1", "odd"});
    Report::ReportEnterWorld({"999999", "taken"});
    Report::ReportEnterWorld({"003001", "0"});
    Run(Report::WaitUntilSent());
    ASSERT_EQ(read().size(), 1u);
    const JsonData step = record(read()[0]);
    EXPECT_THAT(step.Keys(), testing::UnorderedElementsAre("003001", "999996", "999997", "999998", "999999"));
    EXPECT_EQ(step.At("003001").AsText(), "0");
    EXPECT_EQ(step.At("999997").AsText(), "5");
    EXPECT_EQ(step.At("999996").AsText().size(), 32u);

    // When the application is paused, no more frames run. So the report has to be sent at once.
    const size_t before = server.Requests().size();
    Report::ReportApplicationPause(true);
    server.WaitForRequests(before + 1);
    ASSERT_EQ(read().size(), 2u);
    EXPECT_EQ(record(read()[1]).At("100100").AsText(), "1");
}

}  // namespace Telvo::Zuzi::QEL::test
