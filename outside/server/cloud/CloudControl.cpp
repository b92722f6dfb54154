#include "outside/server/cloud/CloudControl.h"

#include "client/protocol/ConnectService.grpc.pb.h"
#include "outside/server/Certificate.h"
#include "outside/server/Signature.h"

#include <grpcpp/server_builder.h>

#include <deque>
#include <mutex>
#include <optional>
#include <set>

namespace outside {

using com::telvo::vask::proto::lib::TaskInfo;
using com::telvo::vask::proto::lib::TaskResponse;
using com::telvo::vask::proto::lib::VaskRpcService;
using Reactor = grpc::ServerBidiReactor<grpc::ByteBuffer, grpc::ByteBuffer>;

/// Accepts clients and keeps their streams. gRPC calls this class on its own threads, so `mutex` protects
/// `requests`, `m_streams` and `m_pushed`.
class CloudControl::Service : public VaskRpcService::WithRawCallbackMethod_Connect<VaskRpcService::Service> {
public:
    Service(LocalServer& server, uint16_t port, bool secure);
    ~Service() override { m_listener->Shutdown(std::chrono::system_clock::now()); }

    void Push(const std::string& message);
    void EndStreams(const grpc::Status& status);

    int port = 0;
    mutable std::mutex mutex;
    std::vector<std::string> requests;

private:
    class Stream;

    Reactor* Connect(grpc::CallbackServerContext* context) override;
    bool Listen(uint16_t wanted, bool secure);

    LocalServer& m_server;
    std::set<Stream*> m_streams;
    std::vector<std::string> m_pushed;
    std::unique_ptr<grpc::Server> m_listener;
};

/// The stream to one client. It sends one message at a time. After End(), it sends what is still queued, and
/// then ends.
class CloudControl::Service::Stream : public Reactor {
public:
    Stream(Service& service, bool admitted)
        : m_service(service), m_counted(service.m_server.CountConnection()) {
        if (admitted)
            StartRead(&m_received);
        else
            End({grpc::StatusCode::UNAUTHENTICATED, "the token is missing or wrong"});
    }

    void Send(const std::string& message) {
        {
            std::lock_guard lock(m_mutex);
            const grpc::Slice slice(message);
            m_queue.emplace_back(&slice, 1);
        }
        SendNext();
    }
    void End(const grpc::Status& status) {
        {
            std::lock_guard lock(m_mutex);
            if (!m_end) m_end = status;
        }
        SendNext();
    }

private:
    void SendNext() {
        bool sends = false;
        {
            std::lock_guard lock(m_mutex);
            if (m_busy || (m_queue.empty() && !m_end)) return;
            m_busy = true;
            sends = !m_queue.empty();
            if (sends) {
                m_sending = std::move(m_queue.front());
                m_queue.pop_front();
            }
        }
        if (sends)
            StartWrite(&m_sending);
        else
            Finish(*m_end);
    }

    void OnReadDone(bool ok) override {
        if (!ok) return End(grpc::Status::OK);
        std::string request;
        std::vector<grpc::Slice> slices;
        if (m_received.Dump(&slices).ok()) {
            for (const grpc::Slice& slice : slices)
                request.append(reinterpret_cast<const char*>(slice.begin()), slice.size());
        }
        {
            std::lock_guard lock(m_service.mutex);
            if (m_service.requests.size() < m_service.m_server.Options().rememberedRequests)
                m_service.requests.push_back(request);
            if (m_service.m_streams.insert(this).second) {
                for (const std::string& message : m_service.m_pushed) Send(message);
            }
        }
        StartRead(&m_received);
    }
    void OnWriteDone(bool ok) override {
        {
            std::lock_guard lock(m_mutex);
            m_busy = false;
            if (!ok) m_queue.clear();
        }
        SendNext();
    }
    void OnCancel() override {
        {
            std::lock_guard lock(m_mutex);
            m_queue.clear();
        }
        End(grpc::Status::CANCELLED);
    }
    void OnDone() override {
        {
            std::lock_guard lock(m_service.mutex);
            m_service.m_streams.erase(this);
        }
        delete this;
    }

    Service& m_service;
    std::shared_ptr<void> m_counted;
    grpc::ByteBuffer m_received, m_sending;
    std::mutex m_mutex;
    std::deque<grpc::ByteBuffer> m_queue;
    std::optional<grpc::Status> m_end;
    bool m_busy = false;
};

CloudControl::Service::Service(LocalServer& server, uint16_t wanted, bool secure) : m_server(server) {
    if (!Listen(wanted, secure) && !Listen(0, secure))
        throw std::runtime_error("cloud control can't listen on any port");
}

bool CloudControl::Service::Listen(uint16_t wanted, bool secure) {
    std::shared_ptr<grpc::ServerCredentials> credentials = grpc::InsecureServerCredentials();
    if (secure) {
        const std::string certificate = IssueCertificate(m_server.Options().authority, {"localhost"});
        grpc::SslServerCredentialsOptions options;
        options.pem_key_cert_pairs.push_back({certificate, certificate});
        credentials = grpc::SslServerCredentials(options);
    }
    grpc::ServerBuilder builder;
    // Don't share the port. Otherwise, two servers could listen on it, and each would get some of the calls.
    builder.AddChannelArgument(GRPC_ARG_ALLOW_REUSEPORT, 0);
    builder.AddListeningPort("127.0.0.1:" + std::to_string(wanted), credentials, &port);
    builder.RegisterService(this);
    m_listener = builder.BuildAndStart();
    return m_listener && port != 0;
}

Reactor* CloudControl::Service::Connect(grpc::CallbackServerContext* context) {
    const auto value = [context](const char* name) {
        const auto found = context->client_metadata().find(name);
        return found == context->client_metadata().end()
                   ? ""
                   : std::string(found->second.data(), found->second.size());
    };
    return new Stream(*this, IsValidSignature(value("token"), "POST\n/connect\n\nhost:" + value("domain"),
                                              m_server.Options()));
}

void CloudControl::Service::Push(const std::string& message) {
    std::lock_guard lock(mutex);
    m_pushed.push_back(message);
    for (Stream* stream : m_streams) stream->Send(message);
}

void CloudControl::Service::EndStreams(const grpc::Status& status) {
    std::lock_guard lock(mutex);
    for (Stream* stream : m_streams) stream->End(status);
}

CloudControl::CloudControl(LocalServer& server, uint16_t port, bool secure)
    : m_service(std::make_unique<Service>(server, port, secure)) {}
CloudControl::~CloudControl() = default;

uint16_t CloudControl::Port() const { return uint16_t(m_service->port); }

void CloudControl::Push(const std::string& name, const std::string& content) {
    TaskResponse response;
    response.set_result("ok");
    response.set_res_id("1");
    TaskInfo& task = *response.mutable_task_info();
    task.set_task_name(name);
    task.set_config_name(name);
    task.set_task_type(1);
    task.set_task_status("status_issueding");
    task.set_content(content);
    PushBytes(response.SerializeAsString());
}
void CloudControl::PushBytes(const std::string& message) { m_service->Push(message); }
void CloudControl::EndStreams(bool properly) {
    m_service->EndStreams(properly ? grpc::Status::OK : grpc::Status(grpc::StatusCode::INTERNAL, "a fault"));
}

std::vector<std::string> CloudControl::Requests() const {
    std::lock_guard lock(m_service->mutex);
    return m_service->requests;
}

void PushConfigurations(const LocalServer& server, CloudControl& cloud) {
    cloud.Push("PreloadingPersonalSpace", R"({"resourceDirs":[]})");
    cloud.Push("hotfix", server.Url("/cdn/telvo/Android"));
    // Push this configuration last: clients that have it expect to have the others, too.
    cloud.Push("cloud-control-count", "1");
}

}  // namespace outside
