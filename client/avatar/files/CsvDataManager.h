#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "client/avatar/kit/Singletons.h"

namespace LOM::Ivra {

/// A CSV table with a header line. Every comma separates two cells: quotes aren't supported.
class CsvTable {
public:
    using Row = std::vector<std::string>;

    /// Reads the file. Skips the first `linesBeforeHeader` lines. Throws an engine::FileError if the file
    /// can't be read.
    CsvTable(const std::string& filename, int32_t linesBeforeHeader) {
        ReadFileData(filename, linesBeforeHeader);
    }
    virtual ~CsvTable() = default;

    /// Returns the number of lines that were read, including the header and the lines before it.
    int32_t Count() const { return m_Count; }
    void ReadFileData(const std::string& filename, int32_t linesBeforeHeader);
    /// Clears the table and returns the text of the file, or std::nullopt if no file name is set.
    std::optional<std::string> ReadStream();
    /// Fills the table from the text of a CSV file.
    virtual void ReadData(const std::optional<std::string>& text);
    static std::string GetFilePath(const std::string& filename);
    /// Writes the table to its file, without the lines that were before the header. Adds a comma after each
    /// cell, so the next read finds an extra, empty cell in each line.
    virtual void SaveData();

protected:
    /// Number of lines before the header.
    int32_t m_Interval = 0;
    std::string m_ExlceFileName;
    int32_t m_Count = -1;
    Row m_TitleArr;
    /// Index of each column by its title. If several columns have the same title, the last one counts.
    std::unordered_map<std::string, int32_t> m_TitleName;
    std::vector<Row> m_DataListArr;
};

/// Base class for a singleton that manages one CSV table. Downloaded modules use it.
template <typename T>
class CsvDataManager : public InnerClassSingleton<T>, public CsvTable {
protected:
    using CsvTable::CsvTable;
};

}  // namespace LOM::Ivra
