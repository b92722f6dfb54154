#pragma once

#include "client/protocol/world_protocal_define.pb.h"
#include "client/world/native/Adapters.h"
#include "client/world/native/Border.h"
#include "client/world/native/DataParser.h"
#include "client/world/native/HostHandles.h"
#include "client/world/protocol/Function.h"

namespace Telvo::Zuzi::QEL::World::Core::Utils {

using Protocol::Defines::Function;

/// Holds the handler of a request until the response arrives. T is the type of the response's message. Leave
/// T out if the response is only a status.
///
/// HostHandles owns this object until the request's handle is released. Code that releases the handle also
/// calls the request's handler, so each handler is called exactly once.
template <typename... T>
class FunctionWrapper {
public:
    explicit FunctionWrapper(Function::Callback<T...> f) : f(std::move(f)) {}

    void HandleInvoke(int32_t status, std::shared_ptr<T>... t) {
        Frame::Common::LogExceptions("FunctionWrapper.HandleInvoke", [&] { f(status, std::move(t)...); });
    }
    /// Calls the handler with a connection error. Used when the native libraries have stopped, because no
    /// response will arrive any more.
    void GiveUp() { HandleInvoke(QELBase::Proto::Connect_Err, std::shared_ptr<T>()...); }

private:
    Function::Callback<T...> f;
};

/// Callbacks that the native library qelb_world calls with its responses. `FunctionAssistant<>::Callback` is
/// for responses that are only a status. For responses with a message, T is the message's type, for example
/// `FunctionAssistant<SCRoleListRes>::Callback`.
template <typename... T>
class FunctionAssistant {
    using Wrapper = FunctionWrapper<T...>;

public:
    /// Passes a response to the handler of its request. `host` is the request's handle.
    static void Callback(int32_t status, void* data, int32_t len, void* host) {
        Frame::Common::LogExceptions("FunctionAssistant.Callback", [&] {
            constexpr bool IsOnlyStatus = sizeof...(T) == 0;
            if constexpr (IsOnlyStatus) {
                const auto wrapper = TakeWrapper(host);
                // The library may still have sent data. It wants such data to be freed with this function.
                if (data) Adapter::WorldAdapter::MemoryFree(data);
                if (wrapper) wrapper->HandleInvoke(status);
            } else {
                // Frees the data at the end, also if the request is unknown.
                Frame::Common::ScopedIntPtr buffer(data);
                const auto wrapper = TakeWrapper(host);
                if (wrapper) wrapper->HandleInvoke(status, Read<T>(data, len)...);
            }
        });
    }

private:
    /// Releases the request's handle `host`, and returns the wrapper that it stands for. Returns null if
    /// `host` is null or belongs to an object of another type, or if the response came twice or too late.
    static std::shared_ptr<Wrapper> TakeWrapper(void* host) {
        auto wrapper = Frame::Common::HostHandles::Resolve<Wrapper>(host);
        if (host) Frame::Common::HostHandles::Release(host);
        if (!wrapper)
            engine::LogWarning("Ignoring a response of the world library to an unknown or finished request");
        return wrapper;
    }

    /// Returns the response's message, or null if the response has no data or damaged data.
    template <typename M>
    static std::shared_ptr<M> Read(const void* data, int32_t len) {
        std::shared_ptr<M> message;
        const bool isParsed = DataParser::Parse(data, len, message);
        const bool isDamaged = data && !isParsed;
        if (isDamaged) engine::LogError(DataParser::ErrorText<M>(len));
        return message;
    }
};

}  // namespace Telvo::Zuzi::QEL::World::Core::Utils
