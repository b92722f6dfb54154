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
/// A quoted cell may hold "=" and line breaks, and writes a quote as two. A backslash and an n are a line
/// break everywhere. Main thread only.
class ByteReader {
public:
    using Row = BetterList<std::string>;

    explicit ByteReader(std::string bytes) : mBuffer(std::move(bytes)) {}

    bool canRead() const { return mOffset < mBuffer.size(); }
    /// None at the end. Lines end in CR, LF or both.
    std::optional<std::string> ReadLine(bool skipEmptyLines = true);
    /// None at the end, and for a quoted cell that never ends. All readers share the row: it is good until
    /// the next call.
    const Row* ReadCSV();

private:
    std::string mBuffer;
    size_t mOffset = 0;
    inline static Row mTemp;
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
