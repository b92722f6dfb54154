#include "outside/server/Reply.h"

#include "outside/server/Answer.h"
#include "outside/server/Text.h"

#include <fstream>
#include <stdexcept>

namespace outside {

/// Marks the answer as complete, and lets the connection send it.
static void Finish(Answer& answer) {
    answer.ended = true;
    if (answer.onChange) answer.onChange();
}

/// Returns whether the handler has responded already. It can't send another body then.
static bool HasRespondedAlready(const Answer& answer) { return answer.ended || answer.streamed; }

Reply::Reply(std::shared_ptr<Answer> answer) : m_answer(std::move(answer)) {}

const Reply& Reply::Status(int status) const {
    m_answer->status = status;
    return *this;
}

const Reply& Reply::Header(const std::string& name, const std::string& value) const {
    // What follows a line break would count as another header.
    if ((name + value).find_first_of("\r\n") != std::string::npos) {
        throw std::invalid_argument("a header contains a line break");
    }

    const bool canRepeat = EqualsIgnoringCase(name, "Set-Cookie");
    if (!canRepeat) {
        const auto hasSameName = [&](const auto& header) { return EqualsIgnoringCase(header.first, name); };
        std::erase_if(m_answer->headers, hasSameName);
    }
    m_answer->headers.emplace_back(name, value);
    return *this;
}

void Reply::Send(std::string body, const std::string& type) const {
    if (HasRespondedAlready(*m_answer)) return;

    Header("Content-Type", type);
    const auto text = std::make_shared<std::string>(std::move(body));
    const auto readPiece = [text](uint64_t from, size_t count) { return text->substr(from, count); };
    m_answer->wholeBody = Body{text->size(), readPiece};
    Finish(*m_answer);
}

void Reply::SendFile(const std::filesystem::path& file) const {
    if (HasRespondedAlready(*m_answer)) return;

    m_answer->fileName = file.filename();  // for the log
    // Open the file at its end, where tellg() returns its size.
    const auto stream = std::make_shared<std::ifstream>(file, std::ios::binary | std::ios::ate);
    std::error_code ignored;
    if (!*stream || !std::filesystem::is_regular_file(file, ignored)) {
        Status(404).Send("no such file\n");
        return;
    }

    Header("Content-Type", "application/octet-stream");
    const uint64_t size(stream->tellg());
    // The connection reads the file with this function, piece by piece, while it sends the response.
    const auto readPiece = [stream](uint64_t from, size_t count) {
        std::string bytes(count, '\0');
        stream->seekg(std::streamoff(from));
        stream->read(bytes.data(), std::streamsize(count));
        bytes.resize(size_t(stream->gcount()));  // fewer if the file has become shorter meanwhile
        return bytes;
    };
    m_answer->wholeBody = Body{size, readPiece};
    Finish(*m_answer);
}

void Reply::Redirect(const std::string& location, int status) const {
    Status(status).Header("Location", location).Send("");
}

bool Reply::Write(std::string piece) const {
    if (m_answer->isConnectionDone || m_answer->ended) return false;
    m_answer->streamed = true;
    // Skip an empty piece: it would become an empty chunk, which ends the body.
    if (!piece.empty()) m_answer->pieces.push_back(std::move(piece));
    if (m_answer->onChange) m_answer->onChange();
    return true;
}

size_t Reply::QueuedPieces() const { return m_answer->pieces.size(); }

void Reply::End() const {
    // If nothing was written, the response has an empty body.
    m_answer->streamed = true;
    Finish(*m_answer);
}

void Reply::Abort() const {
    m_answer->aborted = true;
    Finish(*m_answer);
}

}  // namespace outside
