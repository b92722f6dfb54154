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

namespace {

std::string ReadBytes(const grpc::ByteBuffer& buffer) {
    std::string bytes;
    std::vector<grpc::Slice> slices;
    if (buffer.Dump(&slices).ok()) {
        for (const grpc::Slice& slice : slices)
            bytes.append(reinterpret_cast<const char*>(slice.begin()), slice.size());
    }
    return bytes;
}

/// Returns a value that the client has sent with its call, or an empty string.
std::string ReadMetadata(const grpc::CallbackServerContext& context, const char* name) {
    const auto found = context.client_metadata().find(name);
    if (found == context.client_metadata().end()) return "";
    return std::string(found->second.data(), found->second.size());
}

}  // namespace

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
    bool Listen(uint16_t wantedPort, bool secure);

    LocalServer& m_server;
    /// The clients that have sent a request. They get what is pushed.
    std::set<Stream*> m_streams;
    /// All messages so far, for clients that connect later.
    std::vector<std::string> m_pushed;
    std::unique_ptr<grpc::Server> m_listener;
};

/// The stream to one client. It sends one message at a time. After End(), it sends what is still queued, and
/// then ends. It deletes itself when gRPC doesn't need it any more.
class CloudControl::Service::Stream : public Reactor {
public:
    /// Waits for the client's first request. If the client's signature is invalid, ends the stream at once.
    Stream(Service& service, bool hasValidSignature)
        : m_service(service), m_countedConnection(service.m_server.CountConnection()) {
        if (hasValidSignature)
            StartRead(&m_received);
        else
            End({grpc::StatusCode::UNAUTHENTICATED, "the token is missing or wrong"});
    }

    /// Queues the message. Returns at once.
    void Send(const std::string& message) {
        {
            std::lock_guard lock(m_mutex);
            const grpc::Slice slice(message);
            m_queue.emplace_back(&slice, 1);
        }
        SendNext();
    }
    /// Ends the stream when all queued messages are sent. Only the first call has an effect.
    void End(const grpc::Status& status) {
        {
            std::lock_guard lock(m_mutex);
            if (!m_end) m_end = status;
        }
        SendNext();
    }

private:
    /// Sends the next message of the queue. If there is none and End() was called, ends the stream.
    void SendNext() {
        bool hasMessage = false;
        {
            std::lock_guard lock(m_mutex);
            // After the message that is being sent, OnWriteDone() calls this function again.
            if (m_busy) return;
            hasMessage = !m_queue.empty();
            if (!hasMessage && !m_end) return;

            m_busy = true;
            if (hasMessage) {
                m_sending = std::move(m_queue.front());
                m_queue.pop_front();
            }
        }
        if (hasMessage)
            StartWrite(&m_sending);
        else
            Finish(*m_end);
    }

    /// gRPC calls this when a message has arrived. `ok` is false if the client won't send any more.
    void OnReadDone(bool ok) override {
        const bool hasClientFinished = !ok;
        if (hasClientFinished) {
            End(grpc::Status::OK);
            return;
        }

        const std::string request = ReadBytes(m_received);
        {
            std::lock_guard lock(m_service.mutex);
            if (m_service.requests.size() < m_service.m_server.Options().rememberedRequests)
                m_service.requests.push_back(request);

            // With its first request, the client subscribes. Send it everything that was pushed before.
            const bool isFirstRequest = m_service.m_streams.insert(this).second;
            if (isFirstRequest) {
                for (const std::string& message : m_service.m_pushed) Send(message);
            }
        }
        StartRead(&m_received);
    }
    /// gRPC calls this when it has sent `m_sending`. `ok` is false if that has failed.
    void OnWriteDone(bool ok) override {
        {
            std::lock_guard lock(m_mutex);
            m_busy = false;
            // After an error, the client can't get the other messages either.
            if (!ok) m_queue.clear();
        }
        SendNext();
    }
    /// gRPC calls this when the stream is cancelled, for example because the connection has broken.
    void OnCancel() override {
        {
            std::lock_guard lock(m_mutex);
            // The client can't get these messages any more, but End() would try to send them first.
            m_queue.clear();
        }
        End(grpc::Status::CANCELLED);
    }
    /// gRPC calls this last, when it doesn't need the stream any more.
    void OnDone() override {
        {
            std::lock_guard lock(m_service.mutex);
            m_service.m_streams.erase(this);
        }
        delete this;
    }

    Service& m_service;
    /// Makes the server count this stream as an open connection.
    std::shared_ptr<void> m_countedConnection;
    grpc::ByteBuffer m_received, m_sending;
    /// Protects the members below.
    std::mutex m_mutex;
    std::deque<grpc::ByteBuffer> m_queue;
    /// The status with which the stream ends, once End() was called.
    std::optional<grpc::Status> m_end;
    /// Whether `m_sending` is being sent, or the stream is ending.
    bool m_busy = false;
};

CloudControl::Service::Service(LocalServer& server, uint16_t wantedPort, bool secure) : m_server(server) {
    // Another program may have taken the wanted port.
    constexpr uint16_t AnyPort = 0;
    bool isListening = Listen(wantedPort, secure);
    if (!isListening) isListening = Listen(AnyPort, secure);
    if (!isListening) throw std::runtime_error("cloud control can't listen on any port");
}

/// Listens on `wantedPort`, or on a free port if it's 0. Stores the actual port in the member `port`. Returns
/// false if the wanted port is taken.
bool CloudControl::Service::Listen(uint16_t wantedPort, bool secure) {
    std::shared_ptr<grpc::ServerCredentials> credentials = grpc::InsecureServerCredentials();
    if (secure) {
        // This text contains both the private key and the certificate, and gRPC finds in it what it needs.
        const std::string keyAndCertificate = IssueCertificate(m_server.Options().authority, {"localhost"});
        grpc::SslServerCredentialsOptions options;
        options.pem_key_cert_pairs.push_back({keyAndCertificate, keyAndCertificate});
        credentials = grpc::SslServerCredentials(options);
    }

    grpc::ServerBuilder builder;
    // Don't share the port. Otherwise, two servers could listen on it, and each would get some of the calls.
    builder.AddChannelArgument(GRPC_ARG_ALLOW_REUSEPORT, 0);
    builder.AddListeningPort("127.0.0.1:" + std::to_string(wantedPort), credentials, &port);
    builder.RegisterService(this);
    m_listener = builder.BuildAndStart();
    return m_listener && port != 0;
}

/// gRPC calls this for each client that connects.
Reactor* CloudControl::Service::Connect(grpc::CallbackServerContext* context) {
    const std::string signature = ReadMetadata(*context, "token"), host = ReadMetadata(*context, "domain");
    // Clients sign the call like an HTTP request with this method, path and host (see TextToSign()).
    const std::string signedText = "POST\n/connect\n\nhost:" + host;
    const bool hasValidSignature = IsValidSignature(signature, signedText, m_server.Options());
    return new Stream(*this, hasValidSignature);  // it deletes itself in OnDone()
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
    // The configuration is sent as a task. Clients read only the configuration's name, the content, and the
    // task's type and status.
    TaskResponse response;
    response.set_result("ok");
    response.set_res_id("1");
    TaskInfo& task = *response.mutable_task_info();
    task.set_task_name(name);
    task.set_config_name(name);
    constexpr int ContentIsText = 1;  // not the address of a text
    task.set_task_type(ContentIsText);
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
    // No packages have to be downloaded in advance.
    cloud.Push("PreloadingPersonalSpace", R"({"resourceDirs":[]})");
    // The address from which clients download newer versions of their content.
    cloud.Push("hotfix", server.Url("/cdn/telvo/Android"));
    // Push this configuration last. Clients ignore its content, but once they have it, they don't wait for
    // the others any more.
    cloud.Push("cloud-control-count", "1");
}

}  // namespace outside
