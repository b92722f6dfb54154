#include "outside/server/Reply.h"

#include "outside/server/Answer.h"
#include "outside/server/Text.h"

#include <fstream>
#include <stdexcept>

namespace outside {

static void Finish(Answer& answer) {
    answer.ended = true;
    if (answer.wake) answer.wake();
}

Reply::Reply(std::shared_ptr<Answer> answer) : m_answer(std::move(answer)) {}

const Reply& Reply::Status(int status) const {
    m_answer->status = status;
    return *this;
}

const Reply& Reply::Header(const std::string& name, const std::string& value) const {
    if ((name + value).find_first_of("\r\n") != std::string::npos) {
        throw std::invalid_argument("a header contains a line break");
    }
    bool repeats = EqualsIgnoringCase(name, "Set-Cookie");
    std::erase_if(m_answer->headers,
                  [&](const auto& header) { return !repeats && EqualsIgnoringCase(header.first, name); });
    m_answer->headers.emplace_back(name, value);
    return *this;
}

void Reply::Send(std::string body, const std::string& type) const {
    if (m_answer->ended || m_answer->streamed) return;
    Header("Content-Type", type);
    auto text = std::make_shared<std::string>(std::move(body));
    m_answer->wholeBody =
        Body{text->size(), [text](uint64_t from, size_t count) { return text->substr(from, count); }};
    Finish(*m_answer);
}

void Reply::SendFile(const std::filesystem::path& file) const {
    if (m_answer->ended || m_answer->streamed) return;
    m_answer->file = file.filename();
    auto stream = std::make_shared<std::ifstream>(file, std::ios::binary | std::ios::ate);
    std::error_code ignored;
    if (!*stream || !std::filesystem::is_regular_file(file, ignored)) {
        Status(404).Send("no such file\n");
        return;
    }
    Header("Content-Type", "application/octet-stream");
    m_answer->wholeBody = Body{uint64_t(stream->tellg()), [stream](uint64_t from, size_t count) {
                                   std::string bytes(count, '\0');
                                   stream->seekg(std::streamoff(from));
                                   stream->read(bytes.data(), std::streamsize(count));
                                   bytes.resize(size_t(stream->gcount()));
                                   return bytes;
                               }};
    Finish(*m_answer);
}

void Reply::Redirect(const std::string& location, int status) const {
    Status(status).Header("Location", location).Send("");
}

bool Reply::Write(std::string piece) const {
    if (m_answer->gone || m_answer->ended) return false;
    m_answer->streamed = true;
    // Skip an empty piece: it would become an empty chunk, which ends the body.
    if (!piece.empty()) m_answer->pieces.push_back(std::move(piece));
    if (m_answer->wake) m_answer->wake();
    return true;
}

size_t Reply::QueuedPieces() const { return m_answer->pieces.size(); }

void Reply::End() const {
    m_answer->streamed = true;
    Finish(*m_answer);
}

void Reply::Abort() const {
    m_answer->aborted = true;
    Finish(*m_answer);
}

}  // namespace outside
