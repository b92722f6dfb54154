#pragma once

#include <optional>
#include <string>

#include "client/core/BetterList.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Reads a text file line by line, or as a table whose cells are separated by "=".
///
///     greeting=Good evening
///     "formula"="a=b, he said ""so""
///     and went on"
///
/// A cell in quotes may contain "=" and line breaks, and a quote inside it is written twice. In all cells, a
/// backslash followed by an n stands for a line break. Main thread only.
class ByteReader {
public:
    using Row = BetterList<std::string>;

    explicit ByteReader(std::string bytes) : m_bytes(std::move(bytes)) {}

    bool canRead() const { return m_offset < m_bytes.size(); }
    /// Returns the next line, without its line break (CR, LF or both). Returns std::nullopt at the end of the
    /// file.
    std::optional<std::string> ReadLine(bool skipEmptyLines = true);
    /// Returns the cells of the next row. Returns null at the end of the file, or if a quoted cell isn't
    /// closed. All readers share one row object: it's valid only until the next ReadCSV() of any reader.
    const Row* ReadCSV();

private:
    std::string m_bytes;
    size_t m_offset = 0;
    inline static Row m_sharedRow;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
