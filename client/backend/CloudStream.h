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

/// One call to the cloud-control service, with a connection of its own, from its opening to its end.
///
/// The transport has its own threads; what it reports arrives on the main thread, in order. Destroying the
/// stream ends the call, and nothing more arrives, so a new stream never hears of an old one.
class CloudStream {
public:
    /// The transport's view of the connection.
    enum class State { Idle, Connecting, Ready, TransientFailure, Shutdown };
    BOOST_DESCRIBE_NESTED_ENUM(State, Idle, Connecting, Ready, TransientFailure, Shutdown)

    struct Target {
        Protocol::IPEndPoint endPoint;
        /// The service's name and the signature made for it.
        std::string host, token;
        bool secure = false;
    };
    struct Handlers {
        std::function<void(const com::telvo::vask::proto::lib::TaskResponse&)> onResponse;
        /// The server has been told who is there, or couldn't be.
        std::function<void(State state, bool told)> onAnnounced;
        /// Comes last. No error means that the server has said all.
        std::function<void(State state, const std::string& error)> onEnded;
    };

    /// Sends `announcement` and listens from then on. Throws an InvalidArgumentError for a target that can't
    /// be called.
    CloudStream(const Target& target, const com::telvo::vask::proto::lib::TaskRequest& announcement,
                Handlers handlers);
    ~CloudStream();

    /// Ends the call; onEnded comes with an error.
    void Cancel();

private:
    class Call;

    std::shared_ptr<Handlers> m_handlers;
    /// The transport's start would hold up a frame.
    std::shared_ptr<engine::BackgroundWork<std::unique_ptr<Call>>> m_making;
    std::unique_ptr<Call> m_call;
};

}  // namespace Telvo::Zuzi::QEL::CloudController
