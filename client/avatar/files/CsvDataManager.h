#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/avatar/kit/Singletons.h"

namespace LOM::Ivra {

/// A table of cells with a header line. Commas always part cells: there are no quotes.
class CsvTable {
public:
    using Row = std::vector<std::string>;

    /// `interval` lines stand before the header. Throws a FileError when the file can't be read.
    CsvTable(const std::string& filename, int32_t interval) { ReadFileData(filename, interval); }
    virtual ~CsvTable() = default;

    /// All lines that were read, -1 before.
    int32_t Count() const { return m_Count; }
    void ReadFileData(const std::string& filename, int32_t interval);
    /// The file's text, none without a name. Forgets the table.
    std::optional<std::string> ReadStream();
    virtual void ReadData(const std::optional<std::string>& reader);
    static std::string GetFilePath(const std::string& filename);
    /// Without the lines before the header, and with a comma after each cell: what reads it back finds one
    /// more, empty cell in each line.
    virtual void SaveData();

protected:
    int32_t m_Interval = 0;
    std::string m_ExlceFileName;
    int32_t m_Count = -1;
    Row m_TitleArr;
    /// Columns by their titles; the last of several counts.
    std::unordered_map<std::string, int32_t> m_TitleName;
    std::vector<Row> m_DataListArr;
};

/// The one manager of a table, for downloaded modules.
template <typename T>
class CsvDataManager : public InnerClassSingleton<T>, public CsvTable {
protected:
    using CsvTable::CsvTable;
};

}  // namespace LOM::Ivra
