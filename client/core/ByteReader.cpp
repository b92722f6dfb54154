#include "client/core/ByteReader.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

/// Splits a row into cells. The row has several lines if a quoted cell contains line breaks.
class RowSplitter {
public:
    explicit RowSplitter(ByteReader::Row& row) : m_row(row) {}

    bool IsInsideQuotes() const { return m_insideQuotes; }

    void Add(const std::string& line) {
        if (m_insideQuotes) m_line += "\n";
        size_t i = m_line.size();
        m_line += engine::ReplaceAll(line, "\\n", "\n");
        for (; i < m_line.size(); ++i) {
            if (m_insideQuotes) {
                if (m_line[i] == '"') i = HandleQuote(i);
            } else if (m_line[i] == '=') {
                m_row.Add(m_line.substr(m_cell, i - m_cell));
                m_cell = i + 1;
            } else if (m_line[i] == '"') {
                m_insideQuotes = true;
                m_cell = i + 1;
            }
        }
        if (!m_insideQuotes && m_cell < m_line.size()) m_row.Add(m_line.substr(m_cell));
    }

private:
    /// Handles a quotation mark inside a quoted cell. Two in a row stand for one in the text; one alone ends
    /// the cell. Returns the index of the last character that was handled.
    size_t HandleQuote(size_t i) {
        if (i + 1 < m_line.size() && m_line[i + 1] == '"') return i + 1;
        m_row.Add(engine::ReplaceAll(m_line.substr(m_cell, i - m_cell), "\"\"", "\""));
        m_insideQuotes = false;
        if (i + 1 < m_line.size() && m_line[i + 1] == '=') ++i;
        m_cell = i + 1;
        return i;
    }

    ByteReader::Row& m_row;
    std::string m_line;
    size_t m_cell = 0;
    bool m_insideQuotes = false;
};

}  // namespace

std::optional<std::string> ByteReader::ReadLine(bool skipEmptyLines) {
    // Skip line breaks and other control characters. Without the cast, this would also skip non-ASCII
    // characters, whose bytes are negative as `char`.
    while (skipEmptyLines && canRead() && static_cast<uint8_t>(mBuffer[mOffset]) < 32) ++mOffset;
    if (!canRead()) return std::nullopt;
    const size_t end = std::min(mBuffer.find_first_of("\r\n", mOffset), mBuffer.size());
    std::string line = engine::RepairUtf8(std::string_view(mBuffer).substr(mOffset, end - mOffset));
    mOffset = end + (mBuffer.compare(end, 2, "\r\n") == 0 ? 2 : 1);
    return line;
}

const ByteReader::Row* ByteReader::ReadCSV() {
    mTemp.Clear();
    RowSplitter splitter(mTemp);
    do {
        const auto line = ReadLine(!splitter.IsInsideQuotes());
        if (!line) return nullptr;
        splitter.Add(*line);
    } while (splitter.IsInsideQuotes());
    return &mTemp;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
