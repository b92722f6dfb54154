#include "client/avatar/files/CsvDataManager.h"

#include "client/avatar/files/KitFolders.h"
#include "client/framework/App.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

namespace LOM::Ivra {

using Telvo::APPFramework::Utility::App;

namespace {

constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";

std::vector<std::string> Lines(std::string_view text) {
    if (text.starts_with(ByteOrderMark)) text.remove_prefix(ByteOrderMark.size());
    std::vector<std::string> lines;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of("\r\n"), text.size());
        lines.emplace_back(text.substr(0, end));
        text.remove_prefix(end);
        text.remove_prefix(text.starts_with("\r\n") ? 2 : text.empty() ? 0 : 1);
    }
    return lines;
}

}  // namespace

void CsvTable::ReadFileData(const std::string& filename, int32_t interval) {
    m_ExlceFileName = filename;
    m_Interval = interval;
    ReadData(ReadStream());
}

std::optional<std::string> CsvTable::ReadStream() {
    m_Count = 0;
    m_TitleName.clear();
    m_DataListArr.clear();
    if (m_ExlceFileName.empty()) return std::nullopt;
    return engine::files::Read(GetFilePath(m_ExlceFileName));
}

void CsvTable::ReadData(const std::optional<std::string>& reader) {
    if (!reader) return;
    for (const std::string& line : Lines(*reader)) {
        Row cells = engine::Split(line, ",");
        if (m_Count == m_Interval) {
            for (size_t i = 0; i < cells.size(); ++i) m_TitleName[cells[i]] = static_cast<int32_t>(i);
            m_TitleArr = std::move(cells);
        } else if (m_Count > m_Interval) {
            m_DataListArr.push_back(std::move(cells));
        }
        ++m_Count;
    }
}

std::string CsvTable::GetFilePath(const std::string& filename) {
    if (App::IsIOS() || App::IsOSX()) return folders::PersistentFilePath(filename);
    const std::string address = folders::ShippedFileUrl(filename);
    constexpr std::string_view scheme = "file://";
    return address.starts_with(scheme) ? address.substr(scheme.size()) : address;
}

void CsvTable::SaveData() {
    if (m_ExlceFileName.empty()) return;
    std::string text(ByteOrderMark);
    const auto write = [&text](const Row& cells) {
        for (const std::string& cell : cells) text += cell + ",";
        text += "\r\n";
    };
    write(m_TitleArr);
    for (const Row& row : m_DataListArr) write(row);
    engine::files::Write(GetFilePath(m_ExlceFileName), text);
}

}  // namespace LOM::Ivra
