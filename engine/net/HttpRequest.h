#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "engine/net/Http.h"
#include "engine/net/Url.h"
#include "engine/scene/Task.h"

namespace engine {

class Transfer;

/// An HTTP request in progress. It runs on a background thread. A task or any thread can wait for the
/// response:
///
///     const auto request = HttpRequest::Send({.method = "POST", .url = url, .body = json});
///     co_await request;                                   // in a task, or
///     request->Wait();                                    // blocking, on any thread
///     if (request->Answer().Succeeded()) Use(request->Answer().body);
///
/// Keep the pointer while the request runs: when the last reference is released, the transfer is aborted.
class HttpRequest final : public WaitStep, public std::enable_shared_from_this<HttpRequest> {
public:
    /// Callback for the response body. It gets the body in pieces, in order, while the request is still
    /// running. A piece may end in the middle of a character.
    using ChunkHandler = std::function<void(std::string_view bytes)>;

    /// Starts the request. `check` is called for the address and for every redirect target. If `check`
    /// refuses an address, nothing is requested from there, and the request ends with
    /// HttpOutcome::NoConnection.
    ///
    /// If `onChunk` is set, it receives the body, even that of an error page, and Answer().body stays empty.
    /// KeepWaiting() and Wait() call `onChunk`, and pass exceptions from it on to their caller. In a task
    /// that awaits the request, such an exception ends the task.
    static std::shared_ptr<HttpRequest> Send(HttpCall call, ChunkHandler onChunk = nullptr,
                                             AddressCheck check = {});
    ~HttpRequest() override;

    bool KeepWaiting() override;
    const HttpAnswer& Wait();
    /// Ends the request with HttpOutcome::NoConnection; the chunk handler isn't called again. Can be called
    /// from any thread, and does nothing if the request is already over.
    void Abort();

    /// Returns the response, which is complete once KeepWaiting() has returned false or Wait() has returned.
    const HttpAnswer& Answer() const { return m_answer; }

private:
    HttpRequest(std::shared_ptr<Transfer> transfer, ChunkHandler onChunk);

    std::shared_ptr<Transfer> m_transfer;
    ChunkHandler m_onChunk;
    HttpAnswer m_answer;
};

}  // namespace engine
