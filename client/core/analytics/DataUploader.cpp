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

/// Sends a report. DataUploader::IsIdle() is false as long as this task holds `busyToken`.
engine::Task<> Send(std::string body, std::shared_ptr<void> /*busyToken*/) {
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
    m_uploadInterval = config.uploadTimeSpace;
}

engine::Task<> DataUploader::Run() {
    const auto isUploadDue = [this] {
        return DataAnalysis::currentTime() - lastUploadTime > m_uploadInterval;
    };
    while (true) {
        co_await engine::Until(isUploadDue);

        const bool isOnline =
            APPFramework::Native::DeviceInterface::Instance()->CheckNet() != engine::Reachability::None;
        try {
            if (isOnline) co_await UploadData();
        } catch (const std::exception& error) {
            engine::LogException("Usage reports", error);
            // The source whose upload was interrupted is still paused.
            writer.ResumeWriting();
        }

        // An upload that is still due wasn't possible, or has failed. Try again after UPLOAD_TIME_DELAY.
        if (isUploadDue()) {
            lastUploadTime = DataAnalysis::currentTime();
            m_uploadInterval = UPLOAD_TIME_DELAY;
        }
    }
}

engine::Task<> DataUploader::UploadData() {
    // Each request contains some facts that change while the client runs. Update them.
    common.InitDynamic();
    for (const DataSource source : sources) co_await UploadSource(source);
    RecordUploadTime();
}

/// Uploads the records in the source's file. Only those that should be sent again stay in the file.
engine::Task<> DataUploader::UploadSource(DataSource source) {
    // Keep new records in memory during the upload, or DeleteLocalCache() below would delete them unsent.
    writer.StopWriteCache(source);
    const Lines lines = DataCacheWriter::GetCacheData(source);
    Lines unsent;

    // Each request contains the records from `begin` to `end`.
    for (auto begin = lines.begin(); begin != lines.end();) {
        const auto count = std::min<ptrdiff_t>(config.uploadNumberOnce, lines.end() - begin);
        const auto end = begin + count;
        const engine::HttpAnswer answer =
            co_await Post(HttpProtocol::DATA_UPLOAD(), record.GetRecordData(source, {begin, end}));

        // Keep these records for the next upload if the request failed. If the server refused them, drop
        // them: it would refuse them again.
        const bool canSucceedLater =
            !answer.Succeeded() && !RestApi::Protocol::IsPermanentError(answer.status);
        if (canSucceedLater) unsent.insert(unsent.end(), begin, end);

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
    const std::time_t sendTime = RestApi::NetUtils::Now();
    co_await request;

    // Learn the servers' time from the response, since signatures of later requests need it. The first post
    // comes before the sign-in, whose request is signed already.
    RestApi::NetUtils::UpdateServerClock(request->Answer().headers, sendTime);
    co_return request->Answer();
}

void DataUploader::UploadImmediately(const engine::JsonData& table, DataSource source) {
    Upload(record.GetUploadImmediatelyData(table, source));
}

void DataUploader::UploadDaily() {
    // The report contains some facts that change while the client runs. Update them.
    common.InitDynamic();
    Upload(record.GetRecordDailyData());
}

void DataUploader::Upload(std::string body) {
    APPFramework::Utility::App::Instance()->StartTask(Send(std::move(body), BusyToken()));
}

/// Returns the time of the last upload from its file. Without that file, creates it with the current time, so
/// that the first upload follows after the usual interval.
int64_t DataUploader::GetLastUploadTime() {
    const int64_t now = DataAnalysis::currentTime();
    if (!engine::files::Exists(TimeFile())) {
        engine::files::Write(TimeFile(), engine::ToText(now));
        return now;
    }

    const int64_t stored = engine::ParseInteger<int64_t>(engine::files::Read(TimeFile())).value_or(0);
    const bool isDamaged = stored == 0;
    return isDamaged ? now : stored;
}

void DataUploader::RecordUploadTime() {
    lastUploadTime = DataAnalysis::currentTime();
    m_uploadInterval = config.uploadTimeSpace;
    engine::files::Write(TimeFile(), engine::ToText(lastUploadTime));
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
