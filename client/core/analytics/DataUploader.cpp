#include "client/core/analytics/DataUploader.h"

#include <algorithm>

#include "client/backend/HttpProtocol.h"
#include "client/backend/HttpStatus.h"
#include "client/backend/NetUtils.h"
#include "client/core/analytics/DataAnalysis.h"
#include "client/framework/App.h"
#include "client/framework/device/DeviceInterface.h"
#include "engine/device/Files.h"
#include "engine/device/Folders.h"
#include "engine/net/HttpRequest.h"
#include "engine/scene/Application.h"

namespace Telvo::Zuzi::QEL::MetaCore {

using RestApi::Protocol::HttpProtocol;
using Lines = std::vector<std::string>;

namespace {

/// Milliseconds until the next attempt if an upload wasn't possible, for example without a network.
constexpr int64_t UPLOAD_TIME_DELAY = 300'000;

std::string TimeFile() { return engine::folders::Persistent() + "/cache/time.dat"; }

engine::Task<> Send(std::string body, std::shared_ptr<void>) {
    co_await DataUploader::Post(HttpProtocol::DATA_UPLOAD(), std::move(body));
}

}  // namespace

void DataUploader::InitUploader() {
    sources.clear();
    for (const DataSource source : AllDataSources) {
        if (config.GetSwitch(source))
            sources.push_back(source);
        else
            writer.DeleteLocalCache(source);
    }
    lastUploadTime = GetLastUploadTime();
}

engine::Task<> DataUploader::Run() {
    while (true) {
        co_await engine::Until(
            [this] { return DataAnalysis::currentTime() - lastUploadTime > config.uploadTimeSpace; });
        const bool online =
            APPFramework::Native::DeviceInterface::Instance()->CheckNet() != engine::Reachability::None;
        try {
            if (online) co_await UploadData();
        } catch (const std::exception& error) {
            engine::LogException("Usage reports", error);
            writer.ResumeWriting();
        }
        if (DataAnalysis::currentTime() - lastUploadTime > config.uploadTimeSpace)
            lastUploadTime = DataAnalysis::currentTime() - config.uploadTimeSpace + UPLOAD_TIME_DELAY;
    }
}

engine::Task<> DataUploader::UploadData() {
    common.InitDynamic();
    for (const DataSource source : sources) co_await UploadSource(source);
    RecordUploadTime();
}

engine::Task<> DataUploader::UploadSource(DataSource source) {
    writer.StopWriteCache(source);
    const Lines lines = DataCacheWriter::GetCacheData(source);
    Lines unsent;
    for (auto begin = lines.begin(); begin != lines.end();) {
        const auto end = begin + std::min<ptrdiff_t>(config.uploadNumberOnce, lines.end() - begin);
        const engine::HttpAnswer answer =
            co_await Post(HttpProtocol::DATA_UPLOAD(), record.GetRecordData(source, {begin, end}));
        // Keep these records for the next upload if the request failed. If the server refused them, drop
        // them: it would refuse them again.
        if (!answer.Succeeded() && !RestApi::Protocol::IsPermanentError(answer.status))
            unsent.insert(unsent.end(), begin, end);
        co_await engine::Seconds(config.uploadWaitTimeSpace);
        begin = end;
    }
    writer.DeleteLocalCache(source, unsent);
}

engine::Task<engine::HttpAnswer> DataUploader::Post(std::string url, std::string body) {
    const auto request = engine::HttpRequest::Send({.method = "POST",
                                                    .url = std::move(url),
                                                    .headers = {{"Content-Type", "application/json"}},
                                                    .body = std::move(body),
                                                    .timeout = std::chrono::seconds(5)});
    const std::time_t asked = RestApi::NetUtils::Now();
    co_await request;
    // Remember the servers' time from the response: later requests are signed with it. The client first posts
    // here before the sign-in, which already needs this time.
    RestApi::NetUtils::ReadServerTime(request->Answer().headers, asked);
    co_return request->Answer();
}

void DataUploader::UploadImmediately(const engine::JsonData& table, DataSource source) {
    Upload(record.GetUploadImmediatelyData(table, source));
}

void DataUploader::UploadDaily() {
    common.InitDynamic();
    Upload(record.GetRecordDailyData());
}

void DataUploader::Upload(std::string body) {
    APPFramework::Utility::App::Instance()->StartTask(Send(std::move(body), BusyToken()));
}

int64_t DataUploader::GetLastUploadTime() {
    const int64_t now = DataAnalysis::currentTime();
    if (!engine::files::Exists(TimeFile())) {
        engine::files::Write(TimeFile(), engine::ToText(now));
        return now;
    }
    const int64_t stored = engine::ParseInteger<int64_t>(engine::files::Read(TimeFile())).value_or(0);
    return stored ? stored : now;
}

void DataUploader::RecordUploadTime() {
    lastUploadTime = DataAnalysis::currentTime();
    engine::files::Write(TimeFile(), engine::ToText(lastUploadTime));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
