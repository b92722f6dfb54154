#pragma once

#include <functional>
#include <memory>
#include <string>

#include "client/backend/ICloudControllerManager.h"
#include "engine/scene/Background.h"

namespace com::telvo::vask::proto::lib {
class TaskRequest;
class TaskResponse;
}  // namespace com::telvo::vask::proto::lib

namespace Telvo::Zuzi::QEL::CloudController {

/// One streaming call to cloud control, the remote configuration service, with its own connection.
///
/// Handlers run on the main thread, in the order of events. The destructor ends the call, and no handler runs
/// after it. So events of an old stream are never taken for events of a new one.
class CloudStream {
public:
    /// State of the connection, with the values of grpc_connectivity_state.
    enum class State { Idle, Connecting, Ready, TransientFailure, Shutdown };
    BOOST_DESCRIBE_NESTED_ENUM(State, Idle, Connecting, Ready, TransientFailure, Shutdown)

    struct Target {
        Protocol::IPEndPoint endPoint;
        /// `host`: name of the cloud-control service. `token`: signature of the request for the stream.
        std::string host, token;
        bool secure = false;
    };
    struct Handlers {
        std::function<void(const com::telvo::vask::proto::lib::TaskResponse&)> onResponse;
        /// Called when the first message, the constructor's `announcement`, has been sent (`isSent` is true)
        /// or couldn't be sent (`isSent` is false).
        std::function<void(State state, bool isSent)> onAnnounced;
        /// Called when the stream has ended, after all other handlers. `error` is empty if the server has
        /// closed the stream after sending everything.
        std::function<void(State state, const std::string& error)> onEnded;
    };

    /// Connects, sends `announcement` and then receives responses until the stream ends. Throws an
    /// InvalidArgumentError if the address isn't an IP address with a valid port, or if gRPC can't send the
    /// host or the token.
    CloudStream(const Target& target, const com::telvo::vask::proto::lib::TaskRequest& announcement,
                Handlers handlers);
    ~CloudStream();

    /// Ends the call. `onEnded` is then called with an error.
    void Cancel();

private:
    class Call;

    std::shared_ptr<Handlers> m_handlers;
    /// Creates `m_call` on another thread, since starting gRPC would delay the frame.
    std::shared_ptr<engine::BackgroundWork<std::unique_ptr<Call>>> m_callCreation;
    /// Null until Cancel() takes it from `m_callCreation`.
    std::unique_ptr<Call> m_call;
};

}  // namespace Telvo::Zuzi::QEL::CloudController
