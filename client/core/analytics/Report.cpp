#include "client/core/analytics/Report.h"

#include "client/core/GlobalData.h"
#include "client/core/analytics/DataAnalysis.h"
#include "client/core/analytics/JSONHelper.h"
#include "engine/base/Errors.h"
#include "engine/base/Log.h"
#include "engine/scene/AwaitableCallback.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using engine::JsonData;

namespace {

// Keys that most reports contain.
constexpr const char* TimeKey = "999999";
constexpr const char* SpaceIdKey = "999998";
constexpr const char* SpaceNameKey = "999997";
/// The key of DataAnalysis::UUID(), the id of this run of the client.
constexpr const char* RunIdKey = "999996";

std::string TimeText() { return engine::ToText(GlobalData::Instance().GetCurrentTime()); }
std::string SpaceId() { return engine::ToText(GlobalData::Instance().curSpaceId); }

/// Adds a value to a report. Throws an InvalidArgumentError if the report already has one for `code`.
void Add(JsonData& table, const std::string& code, const std::string& value) {
    if (table.Has(code)) throw engine::InvalidArgumentError("A usage report has two values for " + code);
    table[code] = value;
}

void AddIfSet(JsonData& table, const std::string& code, const std::string& value) {
    if (!value.empty()) Add(table, code, value);
}

// Arguments of Report::SendReport().
constexpr float WithoutDelay = 0;
constexpr bool WithCurrentSpace = true, WithoutCurrentSpace = false;

// From here on, arguments are named after their keys in the report: `value1001` is the value for "001001".

/// Returns the values that the reports about the login queue and about developers' scenes have in common.
JsonData TableWithLoginTime(const std::string& value1001, const std::string& value1002,
                            const std::string& value1003) {
    JsonData table;
    Add(table, "001001", value1001);
    Add(table, "001002", value1002);
    AddIfSet(table, "001003", value1003);
    Add(table, "001004", engine::ToText(Report::beginLoginTimeStamp));
    Add(table, "001005", TimeText());
    return table;
}

}  // namespace

/// Reports any step of the client's start, not only the entry into a world.
void Report::ReportEnterWorld(const std::vector<std::string>& args) {
    const bool isValueMissing = args.size() % 2 != 0;
    if (args.empty() || isValueMissing) return;

    // Add() throws if a key occurs twice. The client's start then goes on without this report.
    engine::CatchAndLog("Usage report", [&] {
        JsonData table;
        for (size_t i = 0; i < args.size(); i += 2) Add(table, args[i], args[i + 1]);
        // In this report, the keys of the space's name and id stand for two times.
        constexpr const char* StartTimeKey = SpaceNameKey;
        constexpr const char* StepTimeKey = SpaceIdKey;
        Add(table, StartTimeKey, engine::ToText(beginTimeStamp));
        Add(table, StepTimeKey, TimeText());
        SendReport(std::move(table), DataSource::LOGID_1094136, WithoutDelay, WithoutCurrentSpace);
    });
}

void Report::ReportQueueLogin(const std::string& value1001, const std::string& value1002,
                              const std::string& value1003) {
    SendReport(TableWithLoginTime(value1001, value1002, value1003), DataSource::LOGID_1094126, WithoutDelay,
               WithoutCurrentSpace);
}

void Report::ReportEnterDevelopScene(const std::string& value1001, const std::string& value1002,
                                     const std::string& value1003) {
    constexpr float SecondsUntilSpaceIsKnown = 5;
    SendReport(TableWithLoginTime(value1001, value1002, value1003), DataSource::LOGID_1094125,
               SecondsUntilSpaceIsKnown, WithCurrentSpace);
}

void Report::ReportRTC(const std::string& value1001, const std::string& value1002,
                       const std::string& value1003, const std::string& value1004) {
    JsonData table;
    Add(table, "001001", value1001);
    AddIfSet(table, "001002", value1002);
    AddIfSet(table, "001003", value1003);
    AddIfSet(table, "001004", value1004);
    SendReport(std::move(table), DataSource::LOGID_1094135, WithoutDelay, WithCurrentSpace);
}

void Report::SendReport(JsonData table, DataSource source, float delay, bool withCurrentSpace) {
    Instance()->StartTask(_DataAnalysisUpload(std::move(table), source, delay, withCurrentSpace));
}

/// Sends a report in the next frame, or `delay` seconds later. Adds the values that all reports contain.
engine::Task<> Report::_DataAnalysisUpload(JsonData table, DataSource source, float delay,
                                           bool withCurrentSpace) {
    DataAnalysis& analysis = DataAnalysis::Get();
    // Makes WaitUntilSent() wait for this report, too.
    const std::shared_ptr<void> busyToken = analysis.dataUploader.BusyToken();
    co_await engine::NextFrame();
    if (delay > 0) co_await engine::Seconds(delay);

    Add(table, TimeKey, TimeText());
    if (withCurrentSpace) {
        Add(table, SpaceIdKey, SpaceId());
        AddIfSet(table, SpaceNameKey, GlobalData::Instance().GetCurSpace()->name.value_or(""));
    }
    Add(table, RunIdKey, analysis.UUID());
    analysis.UploadImmediately(table, source);
}

void Report::RecordTaskRisk(const std::string& cmd, const std::string& response) {
    const auto answer = JSONHelper::JsonDecode(response);
    const bool hasMembers = answer && answer->IsObject() && answer->Count() > 0;
    if (!hasMembers) return;

    JsonData table;
    table["001001"] = cmd;
    table["001003"] = answer->GetValue("l", "");
    table[TimeKey] = TimeText();
    DataAnalysis::Get().Record(table, DataSource::LOGID_1094115);
}

void Report::ReportApplicationPause(bool pause) {
    engine::CatchAndLog("Usage report", [&] {
        JsonData table;
        constexpr const char* Paused = "1";
        constexpr const char* Resumed = "2";
        table["100100"] = pause ? Paused : Resumed;
        table[TimeKey] = TimeText();
        table[SpaceIdKey] = SpaceId();
        table[RunIdKey] = DataAnalysis::Get().UUID();
        DataAnalysis::Get().UploadImmediately(table, DataSource::LOGID_1094136);
    });
}

engine::Task<> Report::WaitUntilSent(float limit) {
    co_await engine::UntilOrTimeout(limit, [] { return DataAnalysis::Get().dataUploader.IsIdle(); });
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
