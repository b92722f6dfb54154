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

constexpr double PollWait = 60;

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

void ChangingTable::ParseJson(const std::string& jsonStr) {
    ForEachRow<ChangingTable>(JsonData::Parse(jsonStr),
                              [this](const JsonData& row) { SetRow(IdOf(row), row); });
    polling = std::make_shared<PollingNetConfig>(*this, PollWait);
    polling->StartPolling();
}

/// Downloads files of changed rows and merges them into the table.
void ChangingTable::MergeNetTask(const std::vector<std::string>& urls, int32_t recordId) {
    targetVersion = recordId;
    Files files;
    // Begin with the last file, which is the oldest and gets the lowest number.
    for (const std::string& url : std::views::reverse(urls)) {
        ++m_lastNumber;
        files.list.push_back({.url = url, .number = m_lastNumber});
    }
    QueueDownload(std::move(files));
}

void ChangingTable::RetryFailed() {
    if (m_failed.empty()) return;
    QueueDownload({.list = std::exchange(m_failed, {}), .isRetry = true});
}

void ChangingTable::QueueDownload(Files files) {
    m_waiting.push_back(std::move(files));
    if (!m_download.Running()) m_download = App::Instance()->StartTask(Download(shared_from_this()));
}

engine::Task<> ChangingTable::Download(std::shared_ptr<ChangingTable> self) {
    while (!self->m_waiting.empty()) {
        const Files files = std::move(self->m_waiting.front());
        self->m_waiting.erase(self->m_waiting.begin());

        // Listeners hear of new files even if none could be read, but of a retry only if it has succeeded.
        bool shouldPost = !files.isRetry;
        for (const File& file : files.list) {
            const auto request = StartDownload(file.url);
            if (request) co_await request;

            const bool isMerged = self->MergeDownload(file, request.get());
            if (isMerged) shouldPost = true;
        }
        if (shouldPost) engine::MessageBus::Get().Post(self->m_kind.topic);
    }
}

bool ChangingTable::MergeDownload(const File& file, const engine::HttpRequest* request) {
    const bool isDownloaded = request && request->Answer().Succeeded();
    if (isDownloaded && TryMerge(file, request->Answer().body)) return true;

    LoggerUtils::LogError(m_kind.badFile.text, m_kind.badFile.tag);
    if (CanRetry(request)) m_failed.push_back(file);
    return false;
}

bool ChangingTable::TryMerge(const File& file, const std::string& body) {
    try {
        MergeFile(file, body);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

void ChangingTable::MergeFile(const File& file, const std::string& body) {
    ForEachRow<ChangingTable>(JsonData::Parse(body).At("items"), [&](const JsonData& row) {
        // 0 for a row that no file has changed yet.
        uint64_t& source = m_sources[IdOf(row)];
        const bool isOutdated = source > file.number;
        if (isOutdated) return;

        source = file.number;
        OnDownloaded(row);
        SetRow(IdOf(row), row);
    });
}

// --- Polling for changes

// The previous request counts as long past, so that the first SyncConfig() isn't too early.
PollingNetConfig::PollingNetConfig(ChangingTable& table, double wait)
    : m_table(table.weak_from_this()), m_wait(wait), m_LastSyncTime(engine::Now() - 999) {}

void PollingNetConfig::StartPolling() { App::Instance()->StartTask(Poll(weak_from_this(), m_wait)); }

engine::Task<> PollingNetConfig::Poll(std::weak_ptr<PollingNetConfig> self, double wait) {
    while (true) {
        const bool isAlive = PollOnce(self);
        if (!isAlive) break;
        co_await engine::Seconds(wait);
    }
}

bool PollingNetConfig::PollOnce(const std::weak_ptr<PollingNetConfig>& self) {
    const auto poller = self.lock();
    const auto table = poller ? poller->m_table.lock() : nullptr;
    if (!table) return false;
    table->RetryFailed();
    poller->RequestChanges();
    return true;
}

void PollingNetConfig::SyncConfig() {
    constexpr double Pause = 20;
    const double now = engine::Now();
    if (now - m_LastSyncTime < Pause) return;
    m_LastSyncTime = now;
    RequestChanges();
}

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
    App::Instance()->StartTask(RestApiManager::_http(url, "GET", /*param=*/"", /*reqHeaders=*/{}, onResponse,
                                                     onFailed, /*timeout=*/0, /*vrCookie=*/true));
}

void PollingNetConfig::HandleResponse(ChangingTable& table, const std::string& text) {
    const ChangingTable::Kind& kind = table.m_kind;
    try {
        const JsonData response = JsonData::Parse(text);
        const JsonData* data = ResponseData(response);
        const JsonData* list = data ? data->GetValue("list") : nullptr;
        if (!list) return;

        std::vector<std::string> urls;
        for (const JsonData& change : list->Elements()) urls.push_back(change.GetValue(kind.urlKey, ""));

        // If the response has no record id, keep the old one. Then the next response repeats only these
        // changes, not all changes since the beginning.
        const int32_t record = data->GetValue("max_record_id", table.targetVersion);
        // A lower id than before means that the response to a later request has arrived first.
        const bool isOutdated = record < table.targetVersion;
        if (!urls.empty() && !isOutdated) table.MergeNetTask(urls, record);
    } catch (const std::exception& error) {
        LoggerUtils::LogError(kind.badAnswer.text + std::string(error.what()), kind.badAnswer.tag);
    }
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Task
