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

/// Responses that wait for the main thread may be so large, with so much for each of them.
constexpr size_t MostWaiting = 16 << 20, LoadOfOne = 10'000;

std::string Address(const Protocol::IPEndPoint& endPoint) {
    in6_addr ignored;
    const bool four = inet_pton(AF_INET, endPoint.Address.c_str(), &ignored) == 1;
    const bool six = !four && inet_pton(AF_INET6, endPoint.Address.c_str(), &ignored) == 1;
    if ((!four && !six) || endPoint.Port <= 0 || endPoint.Port > 0xFFFF) {
        throw engine::InvalidArgumentError("The cloud-control service has no proper address");
    }
    return engine::Format(four ? "ipv4:{0}:{1}" : "ipv6:[{0}]:{1}", endPoint.Address, endPoint.Port);
}

/// The transport ends the process over a value that it can't send.
void CheckMetadata(const std::string& value) {
    const grpc::Slice slice(value);
    const grpc_slice view = slice.c_slice();
    const bool legal = grpc_header_nonbin_value_is_legal(view);
    grpc_slice_unref(view);
    if (!legal) throw engine::InvalidArgumentError("The cloud-control service's settings can't be sent");
}

/// What the server's certificate is checked with; without more, the system's authorities count.
grpc::SslCredentialsOptions Authorities() {
    grpc::SslCredentialsOptions options;
    const std::string& authority = engine::Settings::Get().authority;
    if (!authority.empty()) options.pem_root_certs = engine::files::Read(authority);
    return options;
}

std::shared_ptr<grpc::Channel> Open(const CloudStream::Target& target,
                                    const grpc::SslCredentialsOptions& authorities) {
    grpc::ChannelArguments arguments;
    // A shared connection would make a new stream wait because an old one has failed.
    arguments.SetInt(GRPC_ARG_USE_LOCAL_SUBCHANNEL_POOL, 1);
    arguments.SetInt(GRPC_ARG_ENABLE_HTTP_PROXY, 0);
    // The address is a number; the certificate is for the service's name.
    if (target.secure) arguments.SetSslTargetNameOverride(target.host);
    return grpc::CreateCustomChannel(
        Address(target.endPoint),
        target.secure ? grpc::SslCredentials(authorities) : grpc::InsecureChannelCredentials(), arguments);
}

}  // namespace

/// The call as the transport sees it. Destroyed on the main thread: the transport's threads can't take down
/// the connection that they work for.
///
/// Messages come as bytes: the typed form can't tell a damaged one from the stream's end.
class CloudStream::Call : public grpc::ClientBidiReactor<TaskRequest, grpc::ByteBuffer> {
public:
    Call(const Target& target, const grpc::SslCredentialsOptions& authorities,
         const TaskRequest& announcement, std::weak_ptr<Handlers> handlers)
        : m_handlers(std::move(handlers)),
          m_announcement(announcement),
          m_channel(Open(target, authorities)),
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
        m_changed.wait(lock, [this] { return m_over; });
    }

private:
    template <typename Tell>
    void Report(Tell tell) {
        VR::Loom::QueueOnMainThread([weak = m_handlers, tell] {
            if (const auto handlers = weak.lock()) tell(*handlers);
        });
    }
    State ChannelState() const { return static_cast<State>(m_channel->GetState(false)); }

    void OnWriteDone(bool ok) override {
        Report([state = ChannelState(), ok](const Handlers& handlers) { handlers.onAnnounced(state, ok); });
    }

    void OnReadDone(bool ok) override {
        if (!ok) return;  // the end comes with its reason
        const auto response = std::make_shared<TaskResponse>();
        const size_t load = m_received.Length() + LoadOfOne;
        grpc::ProtoBufferReader reader(&m_received);
        if (!response->ParseFromZeroCopyStream(&reader)) m_complaint = "a message is damaged";
        if ((m_waiting += load) > MostWaiting) m_complaint = "the server says too much at once";
        if (m_complaint) return Cancel();
        // This object lives for as long as its handlers.
        Report([this, response, load](const Handlers& handlers) {
            m_waiting -= load;
            handlers.onResponse(*response);
        });
        StartRead(&m_received);
    }

    void OnDone(const grpc::Status& status) override {
        std::string error = m_complaint ? m_complaint : status.error_message();
        if (error.empty() && !status.ok()) error = "status " + engine::ToText(status.error_code());
        Report([state = ChannelState(), error](const Handlers& handlers) { handlers.onEnded(state, error); });

        // The waiting thread destroys this object as soon as it has the lock.
        std::lock_guard lock(m_mutex);
        m_over = true;
        m_changed.notify_all();
    }

    const std::weak_ptr<Handlers> m_handlers;
    const TaskRequest m_announcement;
    const std::shared_ptr<grpc::Channel> m_channel;
    grpc::TemplatedGenericStub<TaskRequest, grpc::ByteBuffer> m_stub;
    grpc::ClientContext m_context;
    grpc::ByteBuffer m_received;
    /// What the server did wrong.
    const char* m_complaint = nullptr;
    /// In bytes: responses that the main thread hasn't seen yet.
    std::atomic<size_t> m_waiting{0};

    std::mutex m_mutex;
    std::condition_variable m_changed;
    bool m_over = false;
};

CloudStream::CloudStream(const Target& target, const TaskRequest& announcement, Handlers handlers)
    : m_handlers(std::make_shared<Handlers>(std::move(handlers))) {
    Address(target.endPoint);
    for (const std::string& value : {target.token, target.host}) CheckMetadata(value);
    m_making = engine::Background([=, authorities = Authorities(), heard = std::weak_ptr(m_handlers)] {
        auto call = std::make_unique<Call>(target, authorities, announcement, heard);
        call->Start();
        return call;
    });
}

CloudStream::~CloudStream() {
    m_handlers.reset();
    Cancel();
    m_call->WaitForEnd();
}

void CloudStream::Cancel() {
    if (!m_call) m_call = m_making->Result();
    m_call->Cancel();
}

}  // namespace Telvo::Zuzi::QEL::CloudController
