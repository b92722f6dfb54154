#include "client/core/ByteReader.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

/// Splits a row into cells. The row has several lines if a quoted cell contains line breaks.
class RowSplitter {
public:
    explicit RowSplitter(ByteReader::Row& row) : m_row(row) {}

    bool IsInsideQuotes() const { return m_insideQuotes; }

    /// Adds the cells that end in `line` to the row. Cells are separated by "=".
    void Add(const std::string& line) {
        // A quoted cell continues in this line. The line break is part of the cell.
        if (m_insideQuotes) m_text += "\n";

        // Start with the new line: earlier ones have been split already.
        size_t i = m_text.size();
        // In the file, a backslash followed by an n stands for a line break.
        m_text += engine::ReplaceAll(line, "\\n", "\n");
        for (; i < m_text.size(); ++i) {
            if (m_insideQuotes) {
                if (m_text[i] == '"') i = HandleQuote(i);
            } else if (m_text[i] == '=') {
                m_row.Add(m_text.substr(m_cellStart, i - m_cellStart));
                m_cellStart = i + 1;
            } else if (m_text[i] == '"') {
                m_insideQuotes = true;
                m_cellStart = i + 1;
            }
        }

        // The end of the line ends an unquoted cell, too. An empty last cell is left out.
        const bool endsWithUnquotedCell = !m_insideQuotes && m_cellStart < m_text.size();
        if (endsWithUnquotedCell) m_row.Add(m_text.substr(m_cellStart));
    }

private:
    /// Handles a quotation mark inside a quoted cell. Two in a row stand for one in the text; one alone ends
    /// the cell. Returns the index of the last character that was handled.
    size_t HandleQuote(size_t i) {
        const char next = i + 1 < m_text.size() ? m_text[i + 1] : '\0';
        // Skip both. They are replaced by one when the cell ends.
        if (next == '"') return i + 1;

        const std::string cell = m_text.substr(m_cellStart, i - m_cellStart);
        m_row.Add(engine::ReplaceAll(cell, "\"\"", "\""));
        m_insideQuotes = false;

        // Skip the "=" that separates this cell from the next one.
        const size_t last = next == '=' ? i + 1 : i;
        m_cellStart = last + 1;
        return last;
    }

    ByteReader::Row& m_row;
    /// All lines of the row so far.
    std::string m_text;
    /// Index in `m_text` at which the current cell begins, behind its quotation mark if it has one.
    size_t m_cellStart = 0;
    bool m_insideQuotes = false;
};

}  // namespace

std::optional<std::string> ByteReader::ReadLine(bool skipEmptyLines) {
    // Skip line breaks and other control characters, which are below 32. The cast keeps non-ASCII characters,
    // whose bytes are negative as `char`.
    while (skipEmptyLines && canRead() && static_cast<uint8_t>(m_bytes[m_offset]) < 32) ++m_offset;
    if (!canRead()) return std::nullopt;

    const size_t end = std::min(m_bytes.find_first_of("\r\n", m_offset), m_bytes.size());
    std::string line = engine::RepairUtf8(std::string_view(m_bytes).substr(m_offset, end - m_offset));

    const size_t lineBreakSize = m_bytes.compare(end, 2, "\r\n") == 0 ? 2 : 1;
    m_offset = end + lineBreakSize;
    return line;
}

const ByteReader::Row* ByteReader::ReadCSV() {
    m_sharedRow.Clear();
    RowSplitter splitter(m_sharedRow);
    // A row goes on in the next line as long as a quoted cell isn't closed.
    do {
        // Skip empty lines between rows, but keep those inside a quoted cell.
        const bool skipEmptyLines = !splitter.IsInsideQuotes();
        const auto line = ReadLine(skipEmptyLines);
        if (!line) return nullptr;
        splitter.Add(*line);
    } while (splitter.IsInsideQuotes());
    return &m_sharedRow;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
