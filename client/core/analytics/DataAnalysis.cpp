#include "client/core/analytics/DataAnalysis.h"

#include "client/core/GlobalData.h"
#include "client/framework/App.h"
#include "engine/base/Crypto.h"
#include "engine/base/Log.h"
#include "engine/scene/Clock.h"

namespace Telvo::Zuzi::QEL::MetaCore {

DataAnalysis::DataAnalysis() : _uuid(engine::ToHex(engine::RandomBytes(16))) {}

DataAnalysis& DataAnalysis::Get() {
    // Never destroyed, because other code may still use it while the process exits.
    static DataAnalysis* const instance = new DataAnalysis;
    return *instance;
}

engine::Task<> DataAnalysis::StartAnalysis(std::string tenantName) {
    if (isServiceStart()) co_return;
    co_await dataConfig.Request(dataCommon);

    // Only log errors here: the client has to start even if usage reports don't work.
    engine::CatchAndLog("Usage reports", [&] { dataCommon.Init(tenantName, dataConfig); });
    engine::CatchAndLog("Usage reports", [&] { dataUploader.InitUploader(); });

    // End what another call may have started while this one was waiting for the response.
    StopAnalysis();
    thread = std::jthread([this](std::stop_token stop) { cacheWriter.Run(stop); });
    m_uploads = APPFramework::Utility::App::Instance()->StartTask(dataUploader.Run());
}

void DataAnalysis::StopAnalysis() {
    m_uploads.Stop();
    // The stopped upload may have kept new records in memory. Let the thread write them to their file.
    cacheWriter.ResumeWriting();
    // Stop the thread, and wait until it has written the remaining records.
    thread = {};
}

void DataAnalysis::Record(const std::string& key, const engine::JsonData& value, DataSource source) {
    if (dataConfig.GetSwitch(source)) dataRecord.Record(key, value, source);
}

void DataAnalysis::Record(const engine::JsonData& value, DataSource source) {
    if (dataConfig.GetSwitch(source)) dataRecord.Record(value, source);
}

void DataAnalysis::UploadImmediately(const engine::JsonData& table, DataSource source) {
    dataUploader.UploadImmediately(table, source);
}

void DataAnalysis::UploadDailyData() {
    if (CheckFirstLogin()) dataUploader.UploadDaily();
}

bool DataAnalysis::CheckFirstLogin() const {
    if (!dataConfig.switch_daily) return false;
    if (is_first_login) return true;

    const auto getDay = [](int64_t milliseconds) {
        const std::tm date = engine::Clock::LocalTime(milliseconds);
        return std::pair(date.tm_year, date.tm_yday);
    };
    // If the last login's time is unknown, assume that it was today.
    int64_t lastLogin = engine::ParseInteger<int64_t>(last_login_time).value_or(currentTime());
    // A time in seconds has ten digits, one in milliseconds has more.
    const bool isInSeconds = last_login_time.size() == 10;
    if (isInSeconds) lastLogin *= 1000;
    return getDay(lastLogin) != getDay(currentTime());
}

int64_t DataAnalysis::currentTime() { return GlobalData::Instance().GetCurrentTime(); }

}  // namespace Telvo::Zuzi::QEL::MetaCore
