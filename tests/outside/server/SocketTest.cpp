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

template <class Stream>
std::string Receive(Stream& stream) {
    beast::flat_buffer buffer;
    stream.read(buffer);
    return (stream.got_binary() ? "binary " : "text ") + beast::buffers_to_string(buffer.data());
}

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

TEST(Sockets, EchoTextAndBinaryAlsoOverTls) {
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

TEST(Sockets, TheRouteSendsInPartsAndHearsHowEachOneEnds) {
    LocalServer server;
    std::promise<std::string> ends[4];
    int opened = 0;
    server.OnSocket("/talk", [&](const Request& opening, Socket socket) {
        std::promise<std::string>& end = ends[opened++];
        socket.OnClose(
            [&end](int code, const std::string& reason) { end.set_value(std::to_string(code) + reason); });
        socket.OnMessage([socket](const std::string& message, bool) {
            if (message == "abort") return socket.Abort();
            if (message == "fail") throw std::runtime_error("no such word");
            for (int i = 0; message == "flood" && i < 100; ++i) socket.SendBinary(std::string(1 << 20, 'x'));
            socket.SendText("one ", false);
            socket.SendText("two", true);
            socket.Close(1000, "正规闭包");
        });
        socket.SendText("welcome " + opening.Header("X-Name"));
    });
    server.Start();
    auto talk = [&](const std::string& word) {
        websocket::stream<tcp::socket> stream(Connect(server.Options().port));
        stream.set_option(
            websocket::stream_base::decorator([](auto& request) { request.set("X-Name", "Mia"); }));
        stream.handshake("127.0.0.1", "/talk");
        EXPECT_EQ(Receive(stream), "text welcome Mia");
        stream.write(boost::asio::buffer(word));
        std::string heard;
        beast::error_code error;
        while (!error) {
            beast::flat_buffer part;
            stream.read_some(part, 0, error);
            heard += beast::buffers_to_string(part.data()) + (error                      ? ""
                                                              : stream.is_message_done() ? "."
                                                                                         : "|");
        }
        return heard + std::to_string(stream.reason().code) + stream.reason().reason.c_str();
    };

    EXPECT_EQ(talk("go"), "one |two.1000正规闭包");
    EXPECT_EQ(talk("abort"), "0");
    EXPECT_EQ(talk("fail"), "1011no such word");
    EXPECT_EQ(ends[0].get_future().get().substr(0, 4), "1000");
    EXPECT_EQ(ends[1].get_future().get(), "1006");
    EXPECT_EQ(ends[2].get_future().get().substr(0, 4), "1011");

    websocket::stream<tcp::socket> deaf(Connect(server.Options().port));
    deaf.handshake("127.0.0.1", "/talk");
    deaf.write(boost::asio::buffer("flood", 5));
    EXPECT_EQ(ends[3].get_future().get(), "1006");
}

TEST(Sockets, HoldWhatHasntLeftAndNothingThatWasRead) {
    std::atomic<size_t> read = 0, ended = 0;
    LocalServer server;
    server.OnSocket("/reads", [&](const Request&, Socket socket) {
        socket.OnMessage([&](const std::string&, bool) { ++read; });
        socket.OnClose([&](int, const std::string&) { ++ended; });
    });
    server.OnSocket("/sends", [&](const Request&, Socket socket) {
        socket.OnClose([&](int, const std::string&) { ++ended; });
        socket.SendText(std::string(limits::BufferedBytes / 4, 'x'));
    });
    server.Start();
    std::deque<websocket::stream<tcp::socket>> lines;
    const auto open = [&](const char* path) -> auto& {
        lines.emplace_back(Connect(server.Options().port)).handshake("127.0.0.1", path);
        return lines.back();
    };
    const auto reach = [](const std::atomic<size_t>& count, size_t least) {
        for (int i = 0; i < 2000 && count < least; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return count >= least;
    };

    const std::string large(limits::Message, 'x');
    constexpr size_t Many = limits::BufferedBytes / limits::Message + 4;
    for (size_t i = 0; i < Many; ++i) open("/reads").write(boost::asio::buffer(large));
    EXPECT_TRUE(reach(read, Many));
    EXPECT_EQ(ended, 0u) << "a line that holds nothing is cut off";

    for (int i = 0; i < 5; ++i) open("/sends");
    EXPECT_TRUE(reach(ended, 1)) << "what is on its way doesn't count";
}

TEST(Sockets, WhatStandsStillIsCutOffBeforeWhatMoves) {
    constexpr size_t Some = 1 << 20;
    std::string cutOff;
    MemoryUse::Sum sum;
    const auto note = [&](const char* line) { return [&cutOff, line] { cutOff += line; }; };
    MemoryUse slow(sum, note("slow")), still(sum, note("still")), large(sum, note("large"));
    for (int i = 0; i < 20; ++i) {
        slow.Set(Some);
        if (i == 15) still.Set(Some);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        slow.Set(Some / 2);
    }
    large.Set(limits::BufferedBytes);
    EXPECT_EQ(cutOff, "still");
}

}  // namespace outside
