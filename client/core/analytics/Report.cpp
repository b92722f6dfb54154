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

std::string TimeText() { return engine::ToText(GlobalData::Instance().GetCurrentTime()); }
std::string SpaceId() { return engine::ToText(GlobalData::Instance().curSpaceId); }

void Add(JsonData& table, const std::string& code, const std::string& value) {
    if (table.Has(code)) throw engine::InvalidArgumentError("A usage report has two values for " + code);
    table[code] = value;
}

void AddIfSet(JsonData& table, const std::string& code, const std::string& value) {
    if (!value.empty()) Add(table, code, value);
}

JsonData LoginTable(const std::string& p1001, const std::string& p1002, const std::string& p1003) {
    JsonData table;
    Add(table, "001001", p1001);
    Add(table, "001002", p1002);
    AddIfSet(table, "001003", p1003);
    Add(table, "001004", engine::ToText(Report::beginLoginTimeStamp));
    Add(table, "001005", TimeText());
    return table;
}

}  // namespace

void Report::ReportEnterWorld(const std::vector<std::string>& args) {
    if (args.empty() || args.size() % 2 != 0) return;
    engine::CatchAndLog("Usage report", [&] {
        JsonData table;
        for (size_t i = 0; i < args.size(); i += 2) Add(table, args[i], args[i + 1]);
        Add(table, "999997", engine::ToText(beginTimeStamp));
        Add(table, "999998", TimeText());
        SendReport(std::move(table), DataSource::LOGID_1094136, 0, false);
    });
}

void Report::ReportQueueLogin(const std::string& p1001, const std::string& p1002, const std::string& p1003) {
    SendReport(LoginTable(p1001, p1002, p1003), DataSource::LOGID_1094126, 0, false);
}

void Report::ReportEnterDevelopScene(const std::string& p1001, const std::string& p1002,
                                     const std::string& p1003) {
    SendReport(LoginTable(p1001, p1002, p1003), DataSource::LOGID_1094125, 5, true);
}

void Report::ReportRTC(const std::string& p1001, const std::string& p1002, const std::string& p1003,
                       const std::string& p1004) {
    JsonData table;
    Add(table, "001001", p1001);
    AddIfSet(table, "001002", p1002);
    AddIfSet(table, "001003", p1003);
    AddIfSet(table, "001004", p1004);
    SendReport(std::move(table), DataSource::LOGID_1094135, 0, true);
}

void Report::SendReport(JsonData table, DataSource source, float delay, bool withSpace) {
    Instance()->StartTask(_DataAnalysisUpload(std::move(table), source, delay, withSpace));
}

engine::Task<> Report::_DataAnalysisUpload(JsonData table, DataSource source, float delay, bool withSpace) {
    DataAnalysis& analysis = DataAnalysis::Get();
    const auto underWay = analysis.dataUploader.BusyToken();
    co_await engine::NextFrame();
    if (delay > 0) co_await engine::Seconds(delay);
    Add(table, "999999", TimeText());
    if (withSpace) {
        Add(table, "999998", SpaceId());
        AddIfSet(table, "999997", GlobalData::Instance().GetCurSpace()->name.value_or(""));
    }
    Add(table, "999996", analysis.UUID());
    analysis.UploadImmediately(table, source);
}

void Report::RecordTaskRisk(const std::string& cmd, const std::string& response) {
    const auto answer = JSONHelper::JsonDecode(response);
    if (!answer || !answer->IsObject() || answer->Count() == 0) return;
    JsonData table;
    table["001001"] = cmd;
    table["001003"] = answer->GetValue("l", "");
    table["999999"] = TimeText();
    DataAnalysis::Get().Record(table, DataSource::LOGID_1094115);
}

void Report::ReportApplicationPause(bool pause) {
    engine::CatchAndLog("Usage report", [&] {
        JsonData table;
        table["100100"] = pause ? "1" : "2";
        table["999999"] = TimeText();
        table["999998"] = SpaceId();
        table["999996"] = DataAnalysis::Get().UUID();
        DataAnalysis::Get().UploadImmediately(table, DataSource::LOGID_1094136);
    });
}

engine::Task<> Report::WaitUntilSent(float limit) {
    co_await engine::UntilOrTimeout(limit, [] { return DataAnalysis::Get().dataUploader.IsIdle(); });
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
