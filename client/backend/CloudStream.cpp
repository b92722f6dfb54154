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

/// `MaxUnhandledBytes`: maximum size in bytes of all responses that wait for the main thread.
/// `ResponseOverhead`: bytes that are added to the size of each response, so that many small responses also
/// reach this maximum.
constexpr size_t MaxUnhandledBytes = 16 << 20, ResponseOverhead = 10'000;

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
    // c_slice() has added a reference.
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

/// Creates the connection for one stream. `grpcAddress`: the server's address, as GrpcAddress() returns it.
std::shared_ptr<grpc::Channel> OpenChannel(const std::string& grpcAddress, const CloudStream::Target& target,
                                           const grpc::SslCredentialsOptions& sslOptions) {
    grpc::ChannelArguments arguments;
    // Use a new connection for each stream. If streams shared a connection that has failed, gRPC would make
    // the next stream wait before it connects again.
    arguments.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);
    // Connect directly, as all HTTP requests do, even if environment variables name a proxy.
    arguments.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
    // Check the certificate against the service's name, because the address is only an IP address.
    if (target.secure) arguments.SetSslTargetNameOverride(target.host);
    const auto credentials =
        target.secure ? grpc::SslCredentials(sslOptions) : grpc::InsecureChannelCredentials();
    return grpc::CreateCustomChannel(grpcAddress, credentials, arguments);
}

}  // namespace

/// The gRPC side of a stream. Must be destroyed on the main thread, since gRPC's threads can't destroy their
/// own connection.
///
/// Receives messages as bytes and parses them itself. If gRPC parsed them, a damaged message would look like
/// the end of the stream.
class CloudStream::Call : public grpc::ClientBidiReactor<TaskRequest, grpc::ByteBuffer> {
public:
    /// Only prepares the connection. Start() begins the call. `announcement`: the first message, which
    /// describes this device to the server.
    Call(const std::string& grpcAddress, const Target& target, const grpc::SslCredentialsOptions& sslOptions,
         const TaskRequest& announcement, std::weak_ptr<Handlers> handlers)
        : m_handlers(std::move(handlers)),
          m_announcement(announcement),
          m_channel(OpenChannel(grpcAddress, target, sslOptions)),
          m_stub(m_channel) {
        m_context.AddMetadata("token", target.token);
        m_context.AddMetadata("domain", target.host);
    }

    /// Begins the call, and sends the announcement.
    void Start() {
        // The stub is generic, so it needs the method's full name.
        const std::string method = "/" + std::string(VaskRpcService::service_full_name()) + "/Connect";
        m_stub.PrepareBidiStreamingCall(&m_context, method, /*options=*/{}, this);
        // The write and the read wait until StartCall() begins the call.
        StartWrite(&m_announcement);
        StartRead(&m_received);
        StartCall();
    }
    void Cancel() { m_context.TryCancel(); }
    void WaitForEnd() {
        std::unique_lock lock(m_mutex);
        m_ended.wait(lock, [this] { return m_hasEnded; });
    }

private:
    /// Calls `call(handlers)` on the main thread, unless the CloudStream has been destroyed by then.
    template <typename CallHandler>
    void CallOnMainThread(CallHandler call) {
        VR::Loom::QueueOnMainThread([weak = m_handlers, call] {
            if (const auto handlers = weak.lock()) call(*handlers);
        });
    }
    State ChannelState() const { return static_cast<State>(m_channel->GetState(/*try_to_connect=*/false)); }

    void OnWriteDone(bool ok) override {
        CallOnMainThread(
            [state = ChannelState(), ok](const Handlers& handlers) { handlers.onAnnounced(state, ok); });
    }

    /// Called by gRPC when a response has arrived, or with `ok` false when no more will arrive.
    void OnReadDone(bool ok) override {
        if (!ok) return;  // OnDone() follows with the reason

        const auto response = std::make_shared<TaskResponse>();
        // What this response takes of MaxUnhandledBytes until the main thread has handled it.
        const size_t bytes = m_received.Length() + ResponseOverhead;
        grpc::ProtoBufferReader reader(&m_received);
        if (!response->ParseFromZeroCopyStream(&reader))
            m_cancelReason = "the server has sent an invalid message";
        if (m_unhandledBytes + bytes > MaxUnhandledBytes)
            m_cancelReason = "the server has sent too much data at once";
        if (m_cancelReason) {
            Cancel();
            return;
        }

        m_unhandledBytes += bytes;
        // Capturing `this` is safe: CallOnMainThread() calls the function only while the handlers exist, and
        // they are released before this object is destroyed.
        CallOnMainThread([this, response, bytes](const Handlers& handlers) {
            m_unhandledBytes -= bytes;
            handlers.onResponse(*response);
        });
        StartRead(&m_received);
    }

    /// Called by gRPC when the stream has ended, after all other callbacks.
    void OnDone(const grpc::Status& status) override {
        std::string error = m_cancelReason ? m_cancelReason : status.error_message();
        if (error.empty() && !status.ok()) error = "status " + engine::ToText(status.error_code());
        CallOnMainThread(
            [state = ChannelState(), error](const Handlers& handlers) { handlers.onEnded(state, error); });

        // Notify inside the lock: once WaitForEnd() gets the lock, the main thread destroys this object.
        std::lock_guard lock(m_mutex);
        m_hasEnded = true;
        m_ended.notify_all();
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
    std::atomic<size_t> m_unhandledBytes{0};

    std::mutex m_mutex;
    std::condition_variable m_ended;
    /// Whether gRPC has called OnDone(), after which it doesn't use this object any more.
    bool m_hasEnded = false;
};

CloudStream::CloudStream(const Target& target, const TaskRequest& announcement, Handlers handlers)
    : m_handlers(std::make_shared<Handlers>(std::move(handlers))) {
    // Check and read the settings here, so that this constructor throws if they are invalid.
    const std::string grpcAddress = GrpcAddress(target.endPoint);
    for (const std::string& value : {target.token, target.host}) CheckMetadata(value);
    const grpc::SslCredentialsOptions sslOptions = SslOptions();

    // Create the call on another thread, since starting gRPC would delay the frame.
    m_callCreation = engine::RunInBackground([=, weak = std::weak_ptr(m_handlers)] {
        auto call = std::make_unique<Call>(grpcAddress, target, sslOptions, announcement, weak);
        call->Start();
        return call;
    });
}

CloudStream::~CloudStream() {
    // From now on, no handler is called.
    m_handlers.reset();
    // Waits until the other thread has created `m_call`, then ends the call.
    Cancel();
    m_call->WaitForEnd();
}

void CloudStream::Cancel() {
    // Result() waits for the thread that creates the call. If none has begun, it creates the call here.
    if (!m_call) m_call = m_callCreation->Result();
    m_call->Cancel();
}

}  // namespace Telvo::Zuzi::QEL::CloudController
