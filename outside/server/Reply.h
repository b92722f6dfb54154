#pragma once

#include <filesystem>
#include <memory>
#include <string>

namespace outside {

struct Answer;

/// Handle to the response to one request. Copies refer to the same response.
///
/// A handler can respond at once, or keep the handle and respond later. Use it on the server's thread (see
/// LocalServer::Run). If all copies are destroyed without a response, the client gets status 500.
///
///     server.Route("GET", "/name", [](const Request&, Reply reply) { reply.Send("Ostrel"); });
class Reply {
public:
    explicit Reply(std::shared_ptr<Answer> answer);

    /// Sets the HTTP status; the default is 200. Like Header(), this has no effect once the first byte has
    /// been sent.
    const Reply& Status(int status) const;
    /// Sets a header, in place of an earlier one with the same name. A "Set-Cookie" header is added to the
    /// earlier ones instead. Throws std::invalid_argument if the header contains a line break.
    const Reply& Header(const std::string& name, const std::string& value) const;

    /// Sends the whole response. If the status is 200 and the client has asked for a range, only that range
    /// is sent.
    void Send(std::string body, const std::string& type = "text/plain; charset=utf-8") const;
    /// Sends a file's content as the whole response, or status 404 if the file can't be read.
    void SendFile(const std::filesystem::path& file) const;
    void Redirect(const std::string& location, int status = 302) const;

    /// Sends one piece of the body; call End() after the last one. The body is sent in chunks unless the
    /// header Content-Length was set. Returns false if the client has disconnected, or if the response has
    /// already ended.
    bool Write(std::string piece) const;
    /// Returns how many pieces of the body aren't sent yet.
    size_t QueuedPieces() const;
    void End() const;

    /// Closes the connection at once, without completing the response.
    void Abort() const;

private:
    std::shared_ptr<Answer> m_answer;
};

}  // namespace outside
