#include "engine/net/WebSocket.h"

#include <gmock/gmock.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket.hpp>
#include <future>
#include <optional>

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

/// The server sends back all messages to /echo.
class WebSocketTest : public NetTest {
protected:
    WebSocketTest() { EchoMessages("/echo"); }

    /// Makes the server send back all messages to this path. Allows one connection to it. The result becomes
    /// ready when that connection ends. It has all messages, and the status and reason of the close: for
    /// example "hello, 1000 bye". Without a close message, the status is 1006.
    std::future<std::string> EchoMessages(const std::string& path) {
        auto ended = std::make_shared<std::promise<std::string>>();
        server.OnSocket(path, [ended](const Request&, Socket socket) {
            const auto received = std::make_shared<std::string>();
            socket.OnMessage([socket, received](const std::string& message, bool binary) {
                *received += message + ", ";
                binary ? socket.SendBinary(message) : socket.SendText(message);
            });
            socket.OnClose([ended, received](int code, const std::string& reason) {
                ended->set_value(*received + std::to_string(code) + " " + reason);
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

/// Receives pieces of at most `maxBytes` until the connection ends. Returns an entry for each piece, such as
/// "Text: ab" or, for the last piece of a message, "Text: c (end)". The last entry is the socket's state.
/// Before it comes "failed" if receiving has thrown an error.
std::vector<std::string> ReceiveUntilTheEnd(WebSocket& socket, size_t maxBytes) {
    std::vector<std::string> pieces;
    try {
        while (socket.State() == SocketState::Open) {
            const auto part = socket.Receive(maxBytes);
            part->Wait();
            const std::string bytes = part->bytes.empty() ? "" : ": " + part->bytes;
            pieces.push_back(EnumName(part->kind) + bytes + (part->last ? " (end)" : ""));
        }
    } catch (const NetworkError&) {
        pieces.push_back("failed");
    }
    pieces.push_back(EnumName(socket.State()));
    return pieces;
}

using Pieces = std::vector<std::string>;

/// Receives a whole message in pieces of at most 1024 bytes. The first piece tells its kind.
std::pair<SocketPartKind, std::string> ReceiveMessage(WebSocket& socket) {
    std::optional<SocketPartKind> kind;
    std::string bytes;
    for (bool isComplete = false; !isComplete;) {
        const auto part = socket.Receive(1024);
        part->Wait();
        EXPECT_LE(part->bytes.size(), 1024u);
        if (!kind) kind = part->kind;
        bytes += part->bytes;
        isComplete = part->last;
    }
    return {*kind, bytes};
}

}  // namespace

TEST_F(WebSocketTest, SendsHeadersAndExchangesMessagesOfEachKindAndSize) {
    EchoMessages("/secure-echo");
    for (const std::string& url : {SocketUrl("/echo?a=b"), SecureSocketUrl("/secure-echo?a=b")}) {
        WebSocket socket;
        EXPECT_EQ(socket.State(), SocketState::None);
        socket.Open(url, {{"X-Key", "value"}})->Wait();
        EXPECT_EQ(server.Requests().back().Header("X-Key"), "value");
        EXPECT_EQ(server.Requests().back().Query("a"), "b");

        // The server sends back each of these.
        const std::string large(100'000, 'x'), bytes("\0\xFF", 2);
        socket.SendText("");
        socket.SendText(large);
        socket.SendBinary(bytes)->Wait();
        socket.SendText("end");

        using Message = std::pair<SocketPartKind, std::string>;
        EXPECT_EQ(ReceiveMessage(socket), Message(SocketPartKind::Text, ""));
        EXPECT_EQ(ReceiveMessage(socket), Message(SocketPartKind::Text, large));
        EXPECT_EQ(ReceiveMessage(socket), Message(SocketPartKind::Binary, bytes));
        EXPECT_EQ(ReceiveMessage(socket), Message(SocketPartKind::Text, "end"));
    }
}

TEST_F(WebSocketTest, MessagesFromBeforeTheCloseCanStillBeReceived) {
    server.OnSocket("/closes", [](const Request&, Socket socket) {
        socket.SendText("abc");
        socket.SendText("d", /*last=*/false);  // the first part of a message, which "e" completes
        socket.SendText("e");
        socket.Close();
    });
    WebSocket socket;
    socket.Open(SocketUrl("/closes"))->Wait();
    while (server.OpenConnectionCount() > 0) std::this_thread::yield();

    EXPECT_EQ(ReceiveUntilTheEnd(socket, /*maxBytes=*/2),
              (Pieces{"Text: ab", "Text: c (end)", "Text: d", "Text: e (end)", "Close (end)", "Closed"}));
    EXPECT_THROW(socket.SendText("too late")->Wait(), NetworkError);
}

TEST_F(WebSocketTest, ReceiveFailsIfTheConnectionBreaksWithoutAClose) {
    // At the first message, the server cuts the connection.
    server.OnSocket("/breaks", [](const Request&, Socket socket) {
        socket.OnMessage([socket](const std::string&, bool) { socket.Abort(); });
    });
    WebSocket socket;
    socket.Open(SocketUrl("/breaks"))->Wait();

    socket.SendText("break")->Wait();

    EXPECT_EQ(ReceiveUntilTheEnd(socket, /*maxBytes=*/2), (Pieces{"failed", "Aborted"}));
}

TEST_F(WebSocketTest, CloseComesAfterAllMessagesAndEndsTheSocket) {
    // The server sends the message back, so it arrives while the client closes.
    std::future<std::string> receivedByServer = EchoMessages("/echo");
    WebSocket socket;
    socket.Open(SocketUrl("/echo"))->Wait();
    socket.SendText("last words");

    socket.Close(1000, "再见")->Wait();

    EXPECT_EQ(receivedByServer.get(), "last words, 1000 再见");
    EXPECT_EQ(socket.State(), SocketState::Closed);
    // A closed socket can neither send nor close again.
    EXPECT_THROW(socket.SendText("too late")->Wait(), NetworkError);
    EXPECT_THROW(socket.Close()->Wait(), NetworkError);
}

/// Many servers and proxies cut the connection after the WebSocket's close messages, without the close
/// message of TLS. That must still count as a proper close.
TEST_F(WebSocketTest, CloseIsCompleteWithoutTheCloseMessageOfTls) {
    namespace net = boost::asio;
    using net::ip::tcp;

    // A server that closes the WebSocket as soon as it's open, and then cuts the connection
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
        // A close message with the status 1000. The client's reply is 4 bytes longer, because it's masked.
        char reply[8];
        net::write(line, net::buffer("\x88\x02\x03\xE8", 4));
        net::read(line, net::buffer(reply));
        line.next_layer().close();
    });

    WebSocket socket;
    socket.Open("wss://127.0.0.1:" + std::to_string(acceptor.local_endpoint().port()))->Wait();
    EXPECT_EQ(ReceiveUntilTheEnd(socket, /*maxBytes=*/2), (Pieces{"Close (end)", "Closed"}));
    served.get();
}

TEST_F(WebSocketTest, CloseFailsIfTheServerDoesNotAnswerItInTime) {
    // The server's thread is blocked from the first message until the end of this test.
    std::promise<void> testIsOver;
    server.OnSocket("/stuck", [&](const Request&, Socket socket) {
        socket.OnMessage([&](const std::string&, bool) { testIsOver.get_future().wait(); });
    });
    WebSocket socket(/*timeout=*/1s);
    socket.Open(SocketUrl("/stuck"))->Wait();
    socket.SendText("get stuck")->Wait();

    EXPECT_THROW(socket.Close()->Wait(), NetworkError);
    EXPECT_EQ(socket.State(), SocketState::Aborted);
    testIsOver.set_value();
}

TEST_F(WebSocketTest, WaitCanBeRepeatedAfterItWasCancelled) {
    WebSocket socket;
    socket.Open(SocketUrl("/echo"))->Wait();

    // Another thread waits for a message. None comes before the wait is cancelled.
    std::stop_source cancel;
    const auto part = socket.Receive(/*maxBytes=*/10);
    auto cancelledWait =
        std::async(std::launch::async, [&] { EXPECT_THROW(part->Wait(cancel.get_token()), NetworkError); });
    cancel.request_stop();
    cancelledWait.get();

    // The server sends this message back.
    socket.SendText("still here");
    part->Wait();
    EXPECT_EQ(part->bytes, "still here");
}

TEST_F(WebSocketTest, AbortEndsTheReceiveOfAnotherThreadWithoutAClose) {
    std::future<std::string> receivedByServer = EchoMessages("/echo");
    WebSocket socket;
    socket.Open(SocketUrl("/echo"))->Wait();
    // The other thread waits for a message, but none is ever sent.
    auto received =
        std::async(std::launch::async, [&] { return ReceiveUntilTheEnd(socket, /*maxBytes=*/10); });

    socket.Abort();

    EXPECT_EQ(received.get().back(), "Aborted");
    EXPECT_EQ(receivedByServer.get(), "1006 ");  // no close message
}

TEST_F(WebSocketTest, ErrorOfAFailedOpeningDoesNotContainTheAddress) {
    server.AddFault("/secret/silent", {.silent = true});
    outside::LocalServer stranger;  // its certificate comes from an unknown authority
    stranger.Start();
    const std::string urls[] = {
        SocketUrl("/secret/unknown"),                    // no such path
        SocketUrl("/secret/silent"),                     // no answer
        server.Url("/secret"),                           // "http" instead of "ws"
        "secret",                                        // no address
        "ws://127.0.0.1:1/secret",                       // no server
        "wss" + stranger.SecureUrl("/secret").substr(5)  // an untrusted server
    };
    for (const std::string& url : urls) {
        WebSocket socket(/*timeout=*/100ms);
        const auto opened = socket.Open(url);
        EXPECT_THROW(opened->Wait(), NetworkError) << url;
        EXPECT_THAT(opened->Error(), testing::Not(testing::AnyOf("", testing::HasSubstr("secret")))) << url;
        EXPECT_EQ(socket.State(), SocketState::Aborted) << url;
    }
}

TEST_F(WebSocketTest, SlowReaderGetsAllMessages) {
    constexpr int Messages = 500;
    server.OnSocket("/flood", [&](const Request&, Socket socket) {
        for (int i = 0; i < Messages; ++i) socket.SendBinary(std::string(10'000, 'x'));
        socket.Close();
    });
    WebSocket socket;
    socket.Open(SocketUrl("/flood"))->Wait();
    std::this_thread::sleep_for(30ms);  // more arrives than the socket can buffer

    size_t bytes = 0;
    while (socket.State() == SocketState::Open) {
        const auto part = socket.Receive(/*maxBytes=*/8192);
        part->Wait();
        bytes += part->bytes.size();
    }
    EXPECT_EQ(bytes, Messages * 10'000u);
}

TEST_F(WebSocketTest, TaskCanAwaitEachStepOfAConnection) {
    struct Listener : engine::Component {
        WebSocket socket;
        std::string echo;
        engine::Task<> ReceiveEcho(std::string url) {
            const auto opened = socket.Open(url);
            co_await opened;
            socket.SendText("a long message");
            while (socket.State() == SocketState::Open) {
                const auto part = socket.Receive(/*maxBytes=*/1);
                if (part->KeepWaiting()) co_await part;
                echo += part->bytes;
                if (part->last) socket.Abort();
            }
        }
    };
    engine::Application app;
    const auto listener = engine::SceneObject::Create("Listener")->AddComponent<Listener>();

    const engine::TaskHandle task = listener->StartTask(listener->ReceiveEcho(SocketUrl("/echo")));

    ASSERT_TRUE(app.RunUntil([&] { return !task.Running(); }, /*frames=*/1'000'000));
    EXPECT_EQ(listener->echo, "a long message");
}
