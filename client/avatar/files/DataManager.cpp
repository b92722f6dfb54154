#include "client/avatar/files/DataManager.h"

#include "client/avatar/files/KitFolders.h"
#include "engine/base/Log.h"
#include "engine/device/Files.h"
#include "engine/net/HttpRequest.h"

namespace LOM::Ivra {

void DataFile::SetJsonFileName(const std::string& value) {
    m_JsonFileName = value;
    m_uri = folders::ShippedFileUrl(value);
    // The address is empty if the name leads out of the folder. The log already has a warning about that,
    // which PersistentFilePath() would repeat.
    m_path = m_uri.empty() ? std::string() : folders::PersistentFilePath(value);
}

// Reads `uri` into m_content. Returns whether that has succeeded.
engine::Task<bool> DataFile::Read(std::string uri) {
    const auto request = engine::HttpRequest::Send({.url = std::move(uri)});
    co_await request;
    const engine::HttpAnswer& answer = request->Answer();
    // Keep the old content if there was no response. Any response replaces it, even an error page: the
    // derived class finds out when it parses the content.
    const bool hasResponse = answer.outcome != engine::HttpOutcome::NoConnection;
    if (hasResponse)
        m_content = answer.body;
    else
        engine::LogWarning("Can't read {0}: {1}", m_JsonFileName, answer.error);
    co_return answer.Succeeded();
}

engine::Task<> DataFile::OrbixWebRequestReadQuorvelData(std::string uri) { co_await Read(std::move(uri)); }

engine::Task<> DataFile::ReadAndSaveCopy() {
    const bool succeeded = co_await Read(m_uri);
    if (succeeded)
        engine::CatchAndLog("Can't save a copy of a table", [&] { engine::files::Write(m_path, m_content); });
}

engine::Task<> DataFile::OrbixWebRequestReadQuorvelData() {
    if (folders::ShouldSaveCopies()) {
        engine::LogInfo("m_path = {0}", m_path);
        co_await ReadAndSaveCopy();
    } else {
        co_await Read(m_uri);
    }
    // This doesn't say whether reading has succeeded.
    m_isLoadFinish = true;
}

// Reads the file and parses it. On phones, this includes the changes that the client has saved.
engine::Task<> ChangingDataFile::OrbixWebRequestReadQuorvelData() {
    // Phones read the saved copy, which is missing before the first read.
    if (!folders::ShouldSaveCopies())
        co_await OrbixWebRequestReadQuorvelData(m_uri);
    else if (engine::files::Exists(m_path))
        co_await OrbixWebRequestReadQuorvelData(m_path);
    else
        co_await ReadAndSaveCopy();

    ParseData(engine::JsonData::Parse(m_content));
    m_isLoadFinish = true;
}

void ChangingDataFile::Save(const engine::JsonData& data) const {
    // If writing fails, the file keeps its old content. The caller isn't told: only the log shows it.
    try {
        engine::files::Write(m_path, data.Write());
    } catch (const std::exception& error) {
        engine::LogWarning("{0}: {1}", m_JsonFileName, error.what());
    }
}

}  // namespace LOM::Ivra
