#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "engine/base/Settings.h"
#include "outside/server/LocalServer.h"

using namespace std::chrono_literals;

/// Each test has its own server, whose certificates the client trusts. It answers GET /name with "Ostrel".
class NetTest : public testing::Test {
protected:
    NetTest() {
        server.Route("GET", "/name",
                     [](const outside::Request&, outside::Reply reply) { reply.Send("Ostrel"); });
        server.Start();
        engine::Settings::Get().authority = server.AuthorityFile();
    }
    ~NetTest() override { engine::Settings::Get().authority.clear(); }

    outside::LocalServer server;
};
