#pragma once

#include "client/protocol/world_protocal_define.pb.h"
#include "client/world/native/Adapters.h"
#include "client/world/native/Border.h"
#include "client/world/native/DataParser.h"
#include "client/world/native/HostHandles.h"
#include "client/world/protocol/Function.h"

namespace Telvo::Zuzi::QEL::World::Core::Utils {

using Protocol::Defines::Function;

/// The handler of one request while it waits for its answer. T is the answer's message; none for a status
/// only.
///
/// Its host handle is its only owner, and whoever releases that handle calls the handler: so it is called
/// once.
template <typename... T>
class FunctionWrapper {
public:
    explicit FunctionWrapper(Function::Callback<T...> f) : f(std::move(f)) {}

    void HandleInvoke(int32_t status, std::shared_ptr<T>... t) {
        Frame::Common::CatchAtBorder("FunctionWrapper.HandleInvoke", [&] { f(status, std::move(t)...); });
    }
    /// The libraries have stopped and will never answer.
    void GiveUp() { HandleInvoke(QELBase::Proto::Connect_Err, std::shared_ptr<T>()...); }

private:
    Function::Callback<T...> f;
};

/// The functions that the world library answers requests with: `FunctionAssistant<>::Callback` for a status
/// only, `FunctionAssistant<SCRoleListRes>::Callback` for a message.
template <typename... T>
class FunctionAssistant {
    using Wrapper = FunctionWrapper<T...>;

public:
    static void Callback(int32_t status, void* data, int32_t len, void* host) {
        Frame::Common::CatchAtBorder("FunctionAssistant.Callback", [&] {
            if constexpr (sizeof...(T) == 0) {
                const auto wrapper = Take(host);
                if (data) Adapter::WorldAdapter::MemoryFree(data);
                if (wrapper) wrapper->HandleInvoke(status);
            } else {
                Frame::Common::ScopedIntPtr buffer(data);
                if (const auto wrapper = Take(host)) wrapper->HandleInvoke(status, Read<T>(data, len)...);
            }
        });
    }

private:
    /// Ends the request. None for an answer that came twice or too late, or whose host is of another kind.
    static std::shared_ptr<Wrapper> Take(void* host) {
        auto wrapper = Frame::Common::HostHandles::Resolve<Wrapper>(host);
        if (host) Frame::Common::HostHandles::Release(host);
        if (!wrapper) engine::LogWarning("An answer of the world library that nobody waits for");
        return wrapper;
    }

    template <typename M>
    static std::shared_ptr<M> Read(const void* data, int32_t len) {
        std::shared_ptr<M> message;
        if (!DataParser::Parse(data, len, message) && data) engine::LogError(DataParser::Complaint<M>(len));
        return message;
    }
};

}  // namespace Telvo::Zuzi::QEL::World::Core::Utils
