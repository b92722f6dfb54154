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
        const size_t length = std::min(text.find_first_of("\r\n"), text.size());
        lines.emplace_back(text.substr(0, length));
        text.remove_prefix(length);

        // Skip the line break, which is "\r\n" or a single character. The last line may have none.
        if (text.starts_with("\r\n"))
            text.remove_prefix(2);
        else if (!text.empty())
            text.remove_prefix(1);
    }
    return lines;
}

}  // namespace

void CsvTable::ReadFileData(const std::string& filename, int32_t linesBeforeHeader) {
    m_ExlceFileName = filename;
    m_Interval = linesBeforeHeader;
    ReadData(ReadStream());
}

std::optional<std::string> CsvTable::ReadStream() {
    m_Count = 0;
    m_TitleName.clear();
    m_DataListArr.clear();
    if (m_ExlceFileName.empty()) return std::nullopt;
    return engine::files::Read(GetFilePath(m_ExlceFileName));
}

void CsvTable::ReadData(const std::optional<std::string>& text) {
    if (!text) return;
    for (const std::string& line : Lines(*text)) {
        Row cells = engine::Split(line, ",");
        // `m_Interval`: number of lines before the header, which are skipped. `m_Count`: number of lines that
        // have been read.
        const bool isHeader = m_Count == m_Interval;
        const bool isBelowHeader = m_Count > m_Interval;
        if (isHeader) {
            for (size_t i = 0; i < cells.size(); ++i) m_TitleName[cells[i]] = static_cast<int32_t>(i);
            m_TitleArr = std::move(cells);
        } else if (isBelowHeader) {
            m_DataListArr.push_back(std::move(cells));
        }
        ++m_Count;
    }
}

std::string CsvTable::GetFilePath(const std::string& filename) {
    // On these systems, the tables are in the folder for persistent data.
    if (App::IsIOS() || App::IsOSX()) return folders::PersistentFilePath(filename);

    // On some devices, the address of a file has a scheme in front of the path.
    const std::string address = folders::ShippedFileUrl(filename);
    constexpr std::string_view scheme = "file://";
    return address.starts_with(scheme) ? address.substr(scheme.size()) : address;
}

void CsvTable::SaveData() {
    if (m_ExlceFileName.empty()) return;
    std::string text(ByteOrderMark);
    const auto addLine = [&text](const Row& cells) {
        for (const std::string& cell : cells) text += cell + ",";
        text += "\r\n";
    };
    addLine(m_TitleArr);
    for (const Row& row : m_DataListArr) addLine(row);
    engine::files::Write(GetFilePath(m_ExlceFileName), text);
}

}  // namespace LOM::Ivra
