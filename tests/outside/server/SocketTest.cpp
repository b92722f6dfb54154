#include "outside/server/Limits.h"
#include "outside/server/MemoryUse.h"
#include "outside/server/routes/Routes.h"

#include <gtest/gtest.h>
#include <boost/asio/connect.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include <atomic>
#include <deque>
#include <future>
#include <thread>

namespace outside {

namespace beast = boost::beast;
namespace ssl = boost::asio::ssl;
namespace websocket = beast::websocket;
using boost::asio::ip::tcp;

namespace {

boost::asio::io_context g_context;

tcp::socket Connect(uint16_t port) {
    tcp::socket socket(g_context);
    socket.connect({boost::asio::ip::address_v4::loopback(), port});
    return socket;
}

/// Returns the next message, with its type before it: "text " or "binary ".
template <class Stream>
std::string Receive(Stream& stream) {
    beast::flat_buffer buffer;
    stream.read(buffer);
    return (stream.got_binary() ? "binary " : "text ") + beast::buffers_to_string(buffer.data());
}

/// Opens the WebSocket and sends messages. Expects each of them back with the same type.
template <class Stream>
void ExpectEcho(Stream& stream) {
    std::string large(300000, 'l');
    stream.handshake("127.0.0.1", "/echo");
    for (const std::string& message : {std::string("hello"), std::string(""), large}) {
        stream.text(true);
        stream.write(boost::asio::buffer(message));
        stream.binary(true);
        stream.write(boost::asio::buffer(message));
        EXPECT_EQ(Receive(stream), "text " + message);
        EXPECT_EQ(Receive(stream), "binary " + message);
    }
    stream.close({websocket::close_code::normal, "enough"});
}

}  // namespace

TEST(Sockets, EchoTextAndBinaryWithAndWithoutTls) {
    LocalServer server;
    AddRoutes(server);
    server.Start();

    websocket::stream<tcp::socket> plain(Connect(server.Options().port));
    ExpectEcho(plain);

    ssl::context trust(ssl::context::tls_client);
    trust.load_verify_file(server.AuthorityFile());
    trust.set_verify_mode(ssl::verify_peer);
    websocket::stream<beast::ssl_stream<tcp::socket>> secure(Connect(server.Options().securePort), trust);
    secure.next_layer().handshake(ssl::stream_base::client);
    ExpectEcho(secure);
}

TEST(Sockets, RouteSendsInPartsAndLearnsHowItsConnectionEnds) {
    struct Closing {
        int code;
        std::string reason;
    };
    // How the current connection ends for the route.
    std::promise<Closing> closing;
    LocalServer server;
    server.OnSocket("/talk", [&](const Request& opening, Socket socket) {
        socket.OnClose([&](int code, const std::string& reason) { closing.set_value({code, reason}); });
        socket.OnMessage([socket](const std::string& message, bool) {
            if (message == "abort") return socket.Abort();
            if (message == "fail") throw std::runtime_error("no such word");
            socket.SendText("one ", /*last=*/false);
            socket.SendText("two", /*last=*/true);
            socket.Close(1000, "正规闭包");
        });
        socket.SendText("welcome " + opening.Header("X-Name"));
    });
    server.Start();

    using websocket::close_code;
    struct Case {
        std::string message;
        /// What arrives, each with whether it's the last part of its message.
        std::vector<std::pair<std::string, bool>> parts;
        /// How the connection ends for the client, and for the route.
        int code;
        const char* reason;
        int codeAtServer;
    };
    const Case cases[] = {
        {"go", {{"one ", false}, {"two", true}}, close_code::normal, "正规闭包", close_code::normal},
        {"abort", {}, close_code::none, "", close_code::abnormal},
        {"fail", {}, close_code::internal_error, "no such word", close_code::internal_error},
    };
    for (const Case& each : cases) {
        SCOPED_TRACE(each.message);
        closing = std::promise<Closing>();
        websocket::stream<tcp::socket> stream(Connect(server.Options().port));
        stream.set_option(
            websocket::stream_base::decorator([](auto& request) { request.set("X-Name", "Mia"); }));
        stream.handshake("127.0.0.1", "/talk");
        EXPECT_EQ(Receive(stream), "text welcome Mia");

        stream.write(boost::asio::buffer(each.message));
        std::vector<std::pair<std::string, bool>> parts;
        for (beast::error_code error;;) {
            beast::flat_buffer part;
            stream.read_some(part, 0, error);
            if (error) break;
            parts.emplace_back(beast::buffers_to_string(part.data()), stream.is_message_done());
        }
        EXPECT_EQ(parts, each.parts);
        EXPECT_EQ(stream.reason().code, each.code);
        EXPECT_STREQ(stream.reason().reason.c_str(), each.reason);

        const Closing atServer = closing.get_future().get();
        EXPECT_EQ(atServer.code, each.codeAtServer);
        if (each.codeAtServer == close_code::abnormal) {
            EXPECT_EQ(atServer.reason, "");
        }
    }
}

/// Fixture for the limit on the memory of all connections together, limits::BufferedBytes.
class SocketMemoryTest : public testing::Test {
protected:
    /// Opens a connection, which stays open until the test ends.
    websocket::stream<tcp::socket>& Open(const char* path) {
        lines.emplace_back(Connect(server.Options().port)).handshake("127.0.0.1", path);
        return lines.back();
    }
    /// Waits for up to 10 s until the counter has reached this number. Returns whether it has.
    static bool AwaitCount(const std::atomic<size_t>& counter, size_t least) {
        for (int i = 0; i < 2000 && counter < least; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return counter >= least;
    }

    /// Numbers of messages that the server has read, and of connections that have ended.
    std::atomic<size_t> readCount = 0, endedCount = 0;
    /// How the last connection has ended.
    int lastCode = 0;
    std::string lastReason;
    LocalServer server;
    std::deque<websocket::stream<tcp::socket>> lines;
};

TEST_F(SocketMemoryTest, MessagesThatWereReadDoNotCountAgainstTheLimit) {
    server.OnSocket("/reads", [&](const Request&, Socket socket) {
        socket.OnMessage([&](const std::string&, bool) { ++readCount; });
        socket.OnClose([&](int, const std::string&) { ++endedCount; });
    });
    server.Start();

    // Together, these messages are larger than the limit.
    const std::string largest(limits::Message, 'x');
    constexpr size_t Many = limits::BufferedBytes / limits::Message + 4;
    for (size_t i = 0; i < Many; ++i) Open("/reads").write(boost::asio::buffer(largest));

    EXPECT_TRUE(AwaitCount(readCount, Many));
    EXPECT_EQ(endedCount, 0u);
}

TEST_F(SocketMemoryTest, TooMuchUnsentDataClosesAConnection) {
    const auto onClose = [this](int code, const std::string& reason) {
        lastCode = code;
        lastReason = reason;
        ++endedCount;
    };
    // Responds to any message with 100 MB, which is more than the limit.
    server.OnSocket("/flood", [onClose](const Request&, Socket socket) {
        socket.OnClose(onClose);
        socket.OnMessage([socket](const std::string&, bool) {
            for (int i = 0; i < 100; ++i) socket.SendBinary(std::string(1 << 20, 'x'));
        });
    });
    server.OnSocket("/quarter", [onClose](const Request&, Socket socket) {
        socket.OnClose(onClose);
        socket.SendText(std::string(limits::BufferedBytes / 4, 'x'));
    });
    server.Start();

    // The clients read nothing.
    Open("/flood").write(boost::asio::buffer("go", 2));
    ASSERT_TRUE(AwaitCount(endedCount, 1));
    EXPECT_EQ(lastCode, websocket::close_code::abnormal);
    EXPECT_EQ(lastReason, "");

    // Five quarters of the limit exceed it, too.
    for (int i = 0; i < 5; ++i) Open("/quarter");
    EXPECT_TRUE(AwaitCount(endedCount, 2));
}

TEST(MemoryUse, StalledConnectionIsCutOffBeforeActiveAndNewOnes) {
    // The names of the connections that are cut off.
    std::string cutOff;
    const auto noteName = [&](const char* name) { return [&cutOff, name] { cutOff += name; }; };
    MemoryUse::Sum sum;
    MemoryUse active(sum, noteName("active")), stalled(sum, noteName("stalled")), fresh(sum, noteName("new"));

    // `active` always holds data, but never for long.
    constexpr size_t Megabyte = 1 << 20;
    const auto runActiveOne = [&](int steps) {
        for (; steps > 0; --steps) {
            active.Set(Megabyte);
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
            active.Set(Megabyte / 2);
        }
    };
    runActiveOne(15);
    stalled.Set(Megabyte);
    runActiveOne(5);

    // Now all together exceed the limit. The new connection has by far the most data.
    fresh.Set(limits::BufferedBytes);

    EXPECT_EQ(cutOff, "stalled");
}

}  // namespace outside
