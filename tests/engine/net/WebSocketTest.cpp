#include "engine/net/WebSocket.h"

#include <gmock/gmock.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket.hpp>
#include <future>

#include "engine/base/Describe.h"
#include "engine/scene/Application.h"
#include "engine/scene/SceneObject.h"
#include "outside/server/Certificate.h"
#include "tests/engine/net/NetTest.h"

using engine::NetworkError;
using engine::SocketPartKind;
using engine::SocketState;
using engine::WebSocket;
using outside::Fault;
using outside::Reply;
using outside::Request;
using outside::Socket;

class WebSocketTest : public NetTest {
protected:
    WebSocketTest() { Echo("/echo"); }

    /// Makes the server send back all messages to this path. The result says how the first connection to the
    /// path has ended.
    std::future<std::string> Echo(const std::string& path) {
        auto ended = std::make_shared<std::promise<std::string>>();
        server.OnSocket(path, [ended](const Request&, Socket socket) {
            socket.OnMessage([socket](const std::string& message, bool binary) mutable {
                binary ? socket.SendBinary(message) : socket.SendText(message);
            });
            socket.OnClose([ended](int code, const std::string& reason) {
                ended->set_value(std::to_string(code) + " " + reason);
            });
        });
        return ended->get_future();
    }

    std::string SocketUrl(const std::string& path) const { return "ws" + server.Url(path).substr(4); }
    std::string SecureSocketUrl(const std::string& path) const {
        return "wss" + server.SecureUrl(path).substr(5);
    }
};

namespace {

/// Reads until the connection ends. Returns an entry for each piece, with a "." after the last piece of a
/// message.
std::vector<std::string> ReadAll(WebSocket& socket, size_t most) {
    std::vector<std::string> pieces;
    try {
        while (socket.State() == SocketState::Open) {
            const auto part = socket.Receive(most);
            part->Wait();
            pieces.push_back(EnumName(part->kind) + " " + part->bytes + (part->last ? "." : ""));
        }
    } catch (const NetworkError&) {
        pieces.push_back("failed");
    }
    pieces.push_back(EnumName(socket.State()));
    return pieces;
}

using Pieces = std::vector<std::string>;

}  // namespace

TEST_F(WebSocketTest, CarriesMessagesBothWays) {
    Echo("/secure-echo");
    for (const std::string& url : {SocketUrl("/echo?a=b"), SecureSocketUrl("/secure-echo")}) {
        WebSocket socket;
        EXPECT_EQ(socket.State(), SocketState::None);
        socket.Open(url, {{"X-Key", "value"}})->Wait();
        EXPECT_EQ(server.Requests().back().Header("X-Key"), "value");

        const std::string large(100'000, 'x');
        socket.SendText("");
        socket.SendText(large);
        socket.SendBinary(std::string("\0\xFF", 2))->Wait();
        socket.SendText("end");
        std::string got;
        while (!got.ends_with("Text end.")) {
            const auto part = socket.Receive(1024);
            part->Wait();
            EXPECT_LE(part->bytes.size(), 1024u);
            if (got.empty() || got.back() == '.') got += EnumName(part->kind) + " ";
            got += part->bytes + (part->last ? "." : "");
        }
        EXPECT_EQ(got, "Text .Text " + large + ".Binary " + std::string("\0\xFF", 2) + ".Text end.");
    }
}

TEST_F(WebSocketTest, HandsOutAllThatCameBeforeTheEnd) {
    server.OnSocket("/closes", [](const Request&, Socket socket) {
        socket.SendText("abc");
        socket.SendText("d", false);
        socket.SendText("e");
        socket.Close();
    });
    WebSocket socket;
    socket.Open(SocketUrl("/closes"))->Wait();
    while (server.OpenConnectionCount() > 0) std::this_thread::yield();
    EXPECT_EQ(ReadAll(socket, 2), (Pieces{"Text ab", "Text c.", "Text d", "Text e.", "Close .", "Closed"}));
    EXPECT_THROW(socket.SendText("too late")->Wait(), NetworkError);
}

TEST_F(WebSocketTest, TellsABrokenConnectionFromAClosedOne) {
    server.OnSocket("/breaks", [](const Request&, Socket socket) {
        socket.OnMessage([socket](const std::string&, bool) mutable { socket.Abort(); });
    });
    WebSocket socket;
    socket.Open(SocketUrl("/breaks"))->Wait();
    socket.SendText("break")->Wait();
    EXPECT_EQ(ReadAll(socket, 2), (Pieces{"failed", "Aborted"}));
}

TEST_F(WebSocketTest, ClosesWithAReasonAfterTheLastMessage) {
    auto ended = Echo("/echo");
    WebSocket socket;
    socket.Open(SocketUrl("/echo"))->Wait();
    socket.SendText("last words");
    socket.Close(1000, "正规闭包")->Wait();
    EXPECT_EQ(ended.get(), "1000 正规闭包");
    EXPECT_EQ(socket.State(), SocketState::Closed);
    EXPECT_THROW(socket.SendText("too late")->Wait(), NetworkError);
    EXPECT_THROW(socket.Close()->Wait(), NetworkError);
}

/// Many servers and proxies cut the connection after the WebSocket's close messages, without the close
/// message of TLS. That must still count as a proper close.
TEST_F(WebSocketTest, ACloseIsOneWithoutTheFarewellOfTls) {
    namespace net = boost::asio;
    using net::ip::tcp;
    net::io_context context;
    tcp::acceptor acceptor(context, {net::ip::address_v4::loopback(), 0});
    const std::string certificate = outside::IssueCertificate(server.Options().authority, {"127.0.0.1"});
    auto served = std::async(std::launch::async, [&] {
        net::ssl::context tls(net::ssl::context::tls_server);
        tls.use_certificate_chain(net::buffer(certificate));
        tls.use_private_key(net::buffer(certificate), net::ssl::context::pem);
        net::ssl::stream<tcp::socket> line(acceptor.accept(), tls);
        line.handshake(net::ssl::stream_base::server);
        boost::beast::websocket::stream<net::ssl::stream<tcp::socket>&>(line).accept();
        char reply[8];
        net::write(line, net::buffer("\x88\x02\x03\xE8", 4));
        net::read(line, net::buffer(reply));
        line.next_layer().close();
    });
    WebSocket socket;
    socket.Open("wss://127.0.0.1:" + std::to_string(acceptor.local_endpoint().port()))->Wait();
    EXPECT_EQ(ReadAll(socket, 2), (Pieces{"Close .", "Closed"}));
    served.get();
}

TEST_F(WebSocketTest, GivesUpOnAServerThatDoesNotAnswerAClose) {
    std::promise<void> over;
    server.OnSocket("/stuck", [&](const Request&, Socket socket) {
        socket.OnMessage([&](const std::string&, bool) { over.get_future().wait(); });
    });
    WebSocket socket(100ms);
    socket.Open(SocketUrl("/stuck"))->Wait();
    socket.SendText("get stuck")->Wait();
    EXPECT_THROW(socket.Close()->Wait(), NetworkError);
    EXPECT_EQ(socket.State(), SocketState::Aborted);
    over.set_value();
}

TEST_F(WebSocketTest, CancelsAWaitAndAbortsAConnection) {
    auto ended = Echo("/echo");
    WebSocket socket;
    socket.Open(SocketUrl("/echo"))->Wait();

    std::stop_source cancel;
    const auto part = socket.Receive(10);
    auto cancelled =
        std::async(std::launch::async, [&] { EXPECT_THROW(part->Wait(cancel.get_token()), NetworkError); });
    cancel.request_stop();
    cancelled.get();
    socket.SendText("still here");
    part->Wait();
    EXPECT_EQ(part->bytes, "still here");

    auto reader = std::async(std::launch::async, [&] { return ReadAll(socket, 10); });
    socket.Abort();
    EXPECT_EQ(reader.get().back(), "Aborted");
    EXPECT_EQ(ended.get(), "1006 ");
}

TEST_F(WebSocketTest, SaysWhyItCouldNotOpen) {
    server.AddFault("/secret/silent", {.silent = true});
    outside::LocalServer stranger;
    stranger.Start();
    for (const std::string& url :
         {SocketUrl("/secret/unknown"), SocketUrl("/secret/silent"), server.Url("/secret"),
          std::string("secret"), std::string("ws://127.0.0.1:1/secret"),
          "wss" + stranger.SecureUrl("/secret").substr(5)}) {
        WebSocket socket(100ms);
        const auto opened = socket.Open(url);
        EXPECT_THROW(opened->Wait(), NetworkError) << url;
        EXPECT_THAT(opened->Error(), testing::Not(testing::AnyOf("", testing::HasSubstr("secret")))) << url;
        EXPECT_EQ(socket.State(), SocketState::Aborted) << url;
    }
}

TEST_F(WebSocketTest, LosesNothingWhenItsReaderIsSlow) {
    constexpr int count = 500;
    server.OnSocket("/flood", [&](const Request&, Socket socket) {
        for (int i = 0; i < count; ++i) socket.SendBinary(std::string(10'000, 'x'));
        socket.Close();
    });
    WebSocket socket;
    socket.Open(SocketUrl("/flood"))->Wait();
    std::this_thread::sleep_for(30ms);  // more arrives than the socket can buffer
    size_t bytes = 0;
    while (socket.State() == SocketState::Open) {
        const auto part = socket.Receive(8192);
        part->Wait();
        bytes += part->bytes.size();
    }
    EXPECT_EQ(bytes, count * 10'000u);
}

namespace {

class Listener : public engine::Component {
public:
    engine::Task<> Listen(std::string url) {
        const auto opened = socket.Open(url);
        co_await opened;
        socket.SendText("a long message");
        while (socket.State() == SocketState::Open) {
            const auto part = socket.Receive(1);
            if (part->KeepWaiting()) co_await part;
            heard += part->bytes;
            if (part->last) socket.Abort();
        }
    }
    WebSocket socket;
    std::string heard;
    BOOST_DESCRIBE_CLASS(Listener, (engine::Component), (), (), ())
};

}  // namespace

TEST_F(WebSocketTest, ServesTasksOnTheMainThread) {
    engine::Application app;
    const auto listener = engine::SceneObject::Create("Listener")->AddComponent<Listener>();
    const engine::TaskHandle task = listener->StartTask(listener->Listen(SocketUrl("/echo")));
    ASSERT_TRUE(app.RunUntil([&] { return !task.Running(); }, 1'000'000));
    EXPECT_EQ(listener->heard, "a long message");
}
