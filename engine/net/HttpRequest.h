#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "engine/net/Http.h"
#include "engine/net/Url.h"
#include "engine/scene/Task.h"

namespace engine {

class Transfer;

/// One request under way. The transfer runs on a thread of its own; the answer arrives where it is asked for.
///
///     const auto request = HttpRequest::Send({.method = "POST", .url = url, .body = json});
///     co_await request;                                   // in a task, or
///     request->Wait();                                    // blocking, on any thread
///     if (request->Answer().Succeeded()) Use(request->Answer().body);
///
/// Whoever holds the request holds the transfer: when the last holder lets go, it is aborted.
class HttpRequest final : public WaitStep, public std::enable_shared_from_this<HttpRequest> {
public:
    /// Gets the body's bytes as they come, in order and before the request is over. They may end inside a
    /// character.
    using ChunkHandler = std::function<void(std::string_view bytes)>;

    /// With a handler the answer has no body, whatever its status. The handler runs inside KeepWaiting() and
    /// Wait(); its error reaches their caller, which ends an awaiting task. The check is asked for the
    /// address and for each that a redirect leads to.
    static std::shared_ptr<HttpRequest> Send(HttpCall call, ChunkHandler onChunk = nullptr,
                                             AddressCheck check = {});
    ~HttpRequest() override;

    bool KeepWaiting() override;
    const HttpAnswer& Wait();
    /// Ends it as not connected, and no more chunks come. From any thread; harmless when it's over.
    void Abort();

    /// Complete once KeepWaiting() has answered false.
    const HttpAnswer& Answer() const { return m_answer; }

private:
    HttpRequest(std::shared_ptr<Transfer> transfer, ChunkHandler onChunk);

    std::shared_ptr<Transfer> m_transfer;
    ChunkHandler m_onChunk;
    HttpAnswer m_answer;
};

}  // namespace engine
