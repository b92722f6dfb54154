#include "client/backend/CloudStream.h"

#include <arpa/inet.h>
#include <grpc/grpc.h>
#include <grpcpp/create_channel.h>
#include <grpcpp/generic/generic_stub.h>

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "client/framework/Loom.h"
#include "client/protocol/ConnectService.grpc.pb.h"
#include "engine/base/Errors.h"
#include "engine/base/Settings.h"
#include "engine/base/Text.h"
#include "engine/device/Files.h"

namespace Telvo::Zuzi::QEL::CloudController {

using com::telvo::vask::proto::lib::TaskRequest;
using com::telvo::vask::proto::lib::TaskResponse;
using com::telvo::vask::proto::lib::VaskRpcService;

namespace {

/// `MaxWaitingBytes`: maximum size in bytes of all responses that wait for the main thread.
/// `ResponseOverhead`: bytes that are added to the size of each response, so that many small responses also
/// reach this maximum.
constexpr size_t MaxWaitingBytes = 16 << 20, ResponseOverhead = 10'000;

/// Returns the address in the form that gRPC reads. Throws an InvalidArgumentError if it isn't an IP address
/// with a valid port.
std::string GrpcAddress(const Protocol::IPEndPoint& endPoint) {
    in6_addr ignored;
    const bool isIpv4 = inet_pton(AF_INET, endPoint.Address.c_str(), &ignored) == 1;
    const bool isIpv6 = !isIpv4 && inet_pton(AF_INET6, endPoint.Address.c_str(), &ignored) == 1;
    const bool isValidPort = endPoint.Port > 0 && endPoint.Port <= 0xFFFF;
    if ((!isIpv4 && !isIpv6) || !isValidPort) {
        throw engine::InvalidArgumentError(
            "The address of the cloud-control service isn't a valid IP address and port");
    }
    return engine::Format(isIpv4 ? "ipv4:{0}:{1}" : "ipv6:[{0}]:{1}", endPoint.Address, endPoint.Port);
}

/// Throws an InvalidArgumentError if gRPC can't send `value`. Without this check, gRPC would end the process.
void CheckMetadata(const std::string& value) {
    const grpc::Slice slice(value);
    const grpc_slice view = slice.c_slice();
    const bool isLegal = grpc_header_nonbin_value_is_legal(view);
    grpc_slice_unref(view);
    if (!isLegal)
        throw engine::InvalidArgumentError(
            "A setting for the cloud-control service contains characters that can't be sent");
}

/// Returns the certificate authorities for checking the server's certificate: the one that the setting
/// `authority` names, or the system's if the setting is empty.
grpc::SslCredentialsOptions SslOptions() {
    grpc::SslCredentialsOptions options;
    const std::string& authority = engine::Settings::Get().authority;
    if (!authority.empty()) options.pem_root_certs = engine::files::Read(authority);
    return options;
}

/// `address`: result of GrpcAddress().
std::shared_ptr<grpc::Channel> Open(const std::string& address, const CloudStream::Target& target,
                                    const grpc::SslCredentialsOptions& authorities) {
    grpc::ChannelArguments arguments;
    // Use a new connection for each stream. If streams shared a connection that has failed, gRPC would make
    // the next stream wait before it connects again.
    arguments.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);
    arguments.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
    // Check the certificate against the service's name, because the address is only an IP address.
    if (target.secure) arguments.SetSslTargetNameOverride(target.host);
    const auto credentials =
        target.secure ? grpc::SslCredentials(authorities) : grpc::InsecureChannelCredentials();
    return grpc::CreateCustomChannel(address, credentials, arguments);
}

}  // namespace

/// The gRPC side of a stream. Must be destroyed on the main thread, since gRPC's threads can't destroy their
/// own connection.
///
/// Receives messages as bytes and parses them itself. If gRPC parsed them, a damaged message would look like
/// the end of the stream.
class CloudStream::Call : public grpc::ClientBidiReactor<TaskRequest, grpc::ByteBuffer> {
public:
    Call(const std::string& address, const Target& target, const grpc::SslCredentialsOptions& authorities,
         const TaskRequest& announcement, std::weak_ptr<Handlers> handlers)
        : m_handlers(std::move(handlers)),
          m_announcement(announcement),
          m_channel(Open(address, target, authorities)),
          m_stub(m_channel) {
        m_context.AddMetadata("token", target.token);
        m_context.AddMetadata("domain", target.host);
    }

    void Start() {
        const std::string method = "/" + std::string(VaskRpcService::service_full_name()) + "/Connect";
        m_stub.PrepareBidiStreamingCall(&m_context, method, {}, this);
        StartWrite(&m_announcement);
        StartRead(&m_received);
        StartCall();
    }
    void Cancel() { m_context.TryCancel(); }
    void WaitForEnd() {
        std::unique_lock lock(m_mutex);
        m_changed.wait(lock, [this] { return m_hasEnded; });
    }

private:
    /// Calls `call(handlers)` on the main thread, unless the CloudStream has been destroyed by then.
    template <typename CallHandler>
    void CallOnMainThread(CallHandler call) {
        VR::Loom::QueueOnMainThread([weak = m_handlers, call] {
            if (const auto handlers = weak.lock()) call(*handlers);
        });
    }
    State ChannelState() const { return static_cast<State>(m_channel->GetState(false)); }

    void OnWriteDone(bool ok) override {
        CallOnMainThread(
            [state = ChannelState(), ok](const Handlers& handlers) { handlers.onAnnounced(state, ok); });
    }

    void OnReadDone(bool ok) override {
        if (!ok) return;  // OnDone() follows with the reason

        const auto response = std::make_shared<TaskResponse>();
        const size_t bytes = m_received.Length() + ResponseOverhead;
        grpc::ProtoBufferReader reader(&m_received);
        if (!response->ParseFromZeroCopyStream(&reader))
            m_cancelReason = "the server has sent an invalid message";
        if (m_waitingBytes + bytes > MaxWaitingBytes)
            m_cancelReason = "the server has sent too much data at once";
        if (m_cancelReason) {
            Cancel();
            return;
        }

        m_waitingBytes += bytes;
        // Capturing `this` is safe: CallOnMainThread() calls the function only while the handlers exist, and
        // they are released before this object is destroyed.
        CallOnMainThread([this, response, bytes](const Handlers& handlers) {
            m_waitingBytes -= bytes;
            handlers.onResponse(*response);
        });
        StartRead(&m_received);
    }

    void OnDone(const grpc::Status& status) override {
        std::string error = m_cancelReason ? m_cancelReason : status.error_message();
        if (error.empty() && !status.ok()) error = "status " + engine::ToText(status.error_code());
        CallOnMainThread(
            [state = ChannelState(), error](const Handlers& handlers) { handlers.onEnded(state, error); });

        // Notify inside the lock: as soon as the waiting thread gets the lock, it destroys this object.
        std::lock_guard lock(m_mutex);
        m_hasEnded = true;
        m_changed.notify_all();
    }

    const std::weak_ptr<Handlers> m_handlers;
    const TaskRequest m_announcement;
    const std::shared_ptr<grpc::Channel> m_channel;
    grpc::TemplatedGenericStub<TaskRequest, grpc::ByteBuffer> m_stub;
    grpc::ClientContext m_context;
    grpc::ByteBuffer m_received;
    /// Why the client has ended the call, such as a damaged response; null if it hasn't.
    const char* m_cancelReason = nullptr;
    /// Size of the responses that the main thread hasn't handled yet: their bytes, plus ResponseOverhead for
    /// each.
    std::atomic<size_t> m_waitingBytes{0};

    std::mutex m_mutex;
    std::condition_variable m_changed;
    /// Whether gRPC has called OnDone(), after which it doesn't use this object any more.
    bool m_hasEnded = false;
};

CloudStream::CloudStream(const Target& target, const TaskRequest& announcement, Handlers handlers)
    : m_handlers(std::make_shared<Handlers>(std::move(handlers))) {
    // Check the settings here, so that this constructor throws if they are invalid. The call is only created
    // later, on another thread.
    const std::string address = GrpcAddress(target.endPoint);
    for (const std::string& value : {target.token, target.host}) CheckMetadata(value);

    m_making = engine::RunInBackground([=, authorities = SslOptions(), weak = std::weak_ptr(m_handlers)] {
        auto call = std::make_unique<Call>(address, target, authorities, announcement, weak);
        call->Start();
        return call;
    });
}

CloudStream::~CloudStream() {
    // From now on, no handler is called.
    m_handlers.reset();
    // This also sets m_call.
    Cancel();
    m_call->WaitForEnd();
}

void CloudStream::Cancel() {
    // Result() waits for the thread that creates the call. If none has begun, it creates the call here.
    if (!m_call) m_call = m_making->Result();
    m_call->Cancel();
}

}  // namespace Telvo::Zuzi::QEL::CloudController
