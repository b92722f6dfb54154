#pragma once

#include <filesystem>
#include <memory>
#include <string>

namespace outside {

struct Answer;

/// The answer to one request, a handle that copies freely.
///
/// A handler answers at once, or keeps the handle and answers later. Use it on the server's thread (see
/// LocalServer::Run). Once the last handle has gone without an answer, the client gets status 500.
///
///     server.Route("GET", "/name", [](const Request&, Reply reply) { reply.Send("Ostrel"); });
class Reply {
public:
    explicit Reply(std::shared_ptr<Answer> answer);

    /// 200 unless set. Counts until the first byte is sent, as do headers.
    const Reply& Status(int status) const;
    /// A later equal name replaces, but each "Set-Cookie" stays. Line breaks are refused with
    /// std::invalid_argument.
    const Reply& Header(const std::string& name, const std::string& value) const;

    /// The whole answer. With status 200 the request's range is honoured.
    void Send(std::string body, const std::string& type = "text/plain; charset=utf-8") const;
    /// A file in place of the body; 404 when it can't be read.
    void SendFile(const std::filesystem::path& file) const;
    void Redirect(const std::string& location, int status = 302) const;

    /// Sends one piece of a body whose end comes later with End(). It travels in chunks, unless a
    /// Content-Length was set. False once the client has gone.
    bool Write(std::string piece) const;
    /// How many pieces the client hasn't taken yet.
    size_t Waiting() const;
    void End() const;

    /// Closes the connection where it stands, without a proper end.
    void Abort() const;

private:
    std::shared_ptr<Answer> m_answer;
};

}  // namespace outside
