#include "client/config/tasks/ChangingTable.h"

#include <ranges>

#include "client/backend/HttpStatus.h"
#include "client/backend/IRestApiManager.h"
#include "client/config/Rows.h"
#include "client/framework/App.h"
#include "client/framework/LoggerUtils.h"
#include "engine/net/HttpRequest.h"
#include "engine/net/Url.h"
#include "engine/scene/Application.h"
#include "engine/scene/MessageBus.h"

namespace Telvo::Zuzi::QEL::Config::Define::Task {

using APPFramework::Utility::App;
using APPFramework::Utility::LoggerUtils;
using engine::JsonData;
using RestApi::Protocol::RestApiManager;

namespace {

constexpr double SecondsBetweenPolls = 60;

uint64_t IdOf(const JsonData& row) { return static_cast<uint64_t>(row.GetValue("id", int64_t{0})); }

/// Starts downloading a file. Returns null if `url` is invalid or isn't secure.
std::shared_ptr<engine::HttpRequest> StartDownload(const std::string& url) {
    const auto address = engine::Url::Parse(url);
    if (!address || !address->IsSecure()) return nullptr;
    // Without a timeout, a request that gets no response would block all later files.
    return engine::HttpRequest::Send({.url = url, .timeout = std::chrono::seconds(30), .secureOnly = true});
}

/// Returns true if the download has failed, but a retry may succeed. Returns false for invalid URLs and
/// refused requests.
bool CanRetry(const engine::HttpRequest* request) {
    return request && !request->Answer().Succeeded() &&
           !RestApi::Protocol::IsPermanentError(request->Answer().status);
}

}  // namespace

/// Reads the table's text, then asks the servers for changes at regular intervals.
void ChangingTable::ParseJson(const std::string& jsonStr) {
    ForEachRow<ChangingTable>(JsonData::Parse(jsonStr),
                              [this](const JsonData& row) { SetRow(IdOf(row), row); });
    polling = std::make_shared<PollingNetConfig>(*this, SecondsBetweenPolls);
    polling->StartPolling();
}

void ChangingTable::MergeNetTask(const std::vector<std::string>& urls, int32_t recordId) {
    // From now on, polls ask only for later changes.
    targetVersion = recordId;
    Batch batch;
    // The last file is the oldest. Number the files by age, so that an old file that arrives late doesn't
    // replace newer rows.
    for (const std::string& url : std::views::reverse(urls)) {
        ++m_lastFileNumber;
        batch.files.push_back({.url = url, .number = m_lastFileNumber});
    }
    QueueDownload(std::move(batch));
}

void ChangingTable::RetryFailed() {
    if (m_failedFiles.empty()) return;
    QueueDownload({.files = std::exchange(m_failedFiles, {}), .isRetry = true});
}

void ChangingTable::QueueDownload(Batch batch) {
    m_batches.push_back(std::move(batch));
    if (!m_download.Running()) m_download = App::Instance()->StartTask(Download(shared_from_this()));
}

/// Downloads all batches that are waiting, one file after the other. Ends when no batch is left.
engine::Task<> ChangingTable::Download(std::shared_ptr<ChangingTable> self) {
    while (!self->m_batches.empty()) {
        const Batch batch = std::move(self->m_batches.front());
        self->m_batches.erase(self->m_batches.begin());

        // Listeners are told of each batch of new files, but of a retry only if it has changed the table.
        bool shouldPost = !batch.isRetry;
        for (const File& file : batch.files) {
            const auto request = StartDownload(file.url);
            if (request) co_await request;

            const bool isMerged = self->MergeDownload(file, request.get());
            if (isMerged) shouldPost = true;
        }
        if (shouldPost) engine::MessageBus::Get().Post(self->m_kind.topic);
    }
}

/// Merges a file into the table when its download has ended. `request` is null if the download couldn't
/// start. Returns false and logs an error if there is nothing to merge. RetryFailed() then repeats the
/// download, unless a retry can't succeed.
bool ChangingTable::MergeDownload(const File& file, const engine::HttpRequest* request) {
    const bool isDownloaded = request && request->Answer().Succeeded();
    if (isDownloaded && TryMerge(file, request->Answer().body)) return true;

    LoggerUtils::LogError(m_kind.badFile.text, m_kind.badFile.tag);
    // The next poll downloads the file again, unless it's invalid or the server has refused the request.
    if (CanRetry(request)) m_failedFiles.push_back(file);
    return false;
}

/// Replaces the table's rows with those in a downloaded file. Returns false if the file is invalid; rows
/// before the error are replaced anyway.
bool ChangingTable::TryMerge(const File& file, const std::string& body) {
    try {
        MergeFile(file, body);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

/// Replaces the table's rows with those in the file, except rows that a newer file has changed already.
void ChangingTable::MergeFile(const File& file, const std::string& body) {
    ForEachRow<ChangingTable>(JsonData::Parse(body).At("items"), [&](const JsonData& row) {
        // Number of the file that has changed this row last; 0 if none has. Newer files have higher numbers.
        uint64_t& lastFileNumber = m_fileNumbers[IdOf(row)];
        const bool isOutdated = lastFileNumber > file.number;
        if (isOutdated) return;

        lastFileNumber = file.number;
        LogDownloadedRow(row);
        SetRow(IdOf(row), row);
    });
}

// --- Polling for changes

// The previous request counts as long past, so that the first SyncConfig() isn't too early.
PollingNetConfig::PollingNetConfig(ChangingTable& table, double secondsBetweenRequests)
    : m_table(table.weak_from_this()),
      m_secondsBetweenRequests(secondsBetweenRequests),
      m_LastSyncTime(engine::Now() - 999) {}

void PollingNetConfig::StartPolling() {
    App::Instance()->StartTask(Poll(weak_from_this(), m_secondsBetweenRequests));
}

/// Ends when the table or its poller has been destroyed.
engine::Task<> PollingNetConfig::Poll(std::weak_ptr<PollingNetConfig> self, double secondsBetweenRequests) {
    while (true) {
        const bool isAlive = PollOnce(self);
        if (!isAlive) break;
        co_await engine::Seconds(secondsBetweenRequests);
    }
}

/// Retries failed downloads and requests the latest changes. Returns false if the table or its poller has
/// been destroyed.
bool PollingNetConfig::PollOnce(const std::weak_ptr<PollingNetConfig>& self) {
    const auto poller = self.lock();
    const auto table = poller ? poller->m_table.lock() : nullptr;
    if (!table) return false;
    table->RetryFailed();
    poller->RequestChanges();
    return true;
}

void PollingNetConfig::SyncConfig() {
    constexpr double MinSecondsBetween = 20;
    const double now = engine::Now();
    if (now - m_LastSyncTime < MinSecondsBetween) return;
    m_LastSyncTime = now;
    RequestChanges();
}

/// Asks the server for the changes since `targetVersion`. HandleResponse() gets the answer.
void PollingNetConfig::RequestChanges() const {
    const auto table = m_table.lock();
    if (!table) return;

    const ChangingTable::Kind& kind = table->m_kind;
    const auto onResponse = [weakTable = m_table](int64_t, const engine::HttpHeaders&,
                                                  const std::string& text) {
        if (const auto alive = weakTable.lock()) HandleResponse(*alive, text);
    };
    // All kinds are static objects, so this callback can use its reference at any time.
    const auto onFailed = [&kind](int64_t, const std::string& error) {
        LoggerUtils::Log(kind.noAnswer.text + error, kind.noAnswer.tag, LoggerUtils::red);
    };
    const std::string url = engine::Format("{0}?record_id={1}", kind.address(), table->targetVersion);
    constexpr int NoTimeout = 0;
    constexpr bool WithAccount = true;
    App::Instance()->StartTask(RestApiManager::_http(url, "GET", /*param=*/"", /*reqHeaders=*/{}, onResponse,
                                                     onFailed, NoTimeout, WithAccount));
}

/// Starts downloading the files of changed rows that the response lists.
void PollingNetConfig::HandleResponse(ChangingTable& table, const std::string& text) {
    const ChangingTable::Kind& kind = table.m_kind;
    try {
        const JsonData response = JsonData::Parse(text);
        const JsonData* data = ResponseData(response);
        const JsonData* list = data ? data->GetValue("list") : nullptr;
        if (!list) return;

        std::vector<std::string> urls;
        for (const JsonData& change : list->Elements()) urls.push_back(change.GetValue(kind.urlKey, ""));

        // If the response has no record id, keep the old one: with 0, the next poll would request all changes
        // since the beginning.
        const int32_t recordId = data->GetValue("max_record_id", table.targetVersion);
        // A lower id than before means that the response to a later request has arrived first.
        const bool isOutdated = recordId < table.targetVersion;
        if (!urls.empty() && !isOutdated) table.MergeNetTask(urls, recordId);
    } catch (const std::exception& error) {
        LoggerUtils::LogError(kind.badAnswer.text + std::string(error.what()), kind.badAnswer.tag);
    }
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Task
