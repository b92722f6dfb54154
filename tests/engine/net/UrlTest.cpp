#include "engine/net/Url.h"

#include <gtest/gtest.h>

using engine::Url;

TEST(Url, ReadsAndWritesAddresses) {
    const struct {
        const char *text, *host;
        int port;
        const char *target, *again;
    } cases[] = {
        {"https://Host.example:443/a%2Fb?x=1&y#part", "host.example", 443, "/a%2Fb?x=1&y",
         "https://host.example/a%2Fb?x=1&y"},
        {"http://h:8080", "h", 8080, "/", "http://h:8080/"},
        {"wss://h/天?q=a b", "h", 443, "/%E5%A4%A9?q=a%20b", "wss://h/%E5%A4%A9?q=a%20b"},
        {"ws://[::1]:80/x", "::1", 80, "/x", "ws://[::1]/x"},
        {"http://user:secret@h/", "h", 80, "/", "http://h/"},
    };
    for (const auto& expected : cases) {
        const auto url = Url::Parse(expected.text);
        ASSERT_TRUE(url) << expected.text;
        EXPECT_EQ(url->host, expected.host) << expected.text;
        EXPECT_EQ(url->port, expected.port) << expected.text;
        EXPECT_EQ(url->Target(), expected.target) << expected.text;
        EXPECT_EQ(url->Text(), expected.again) << expected.text;
    }
    for (const char* text : {"", "/a/path", "host/path", "http://", "http://h:99999/"}) {
        EXPECT_FALSE(Url::Parse(text)) << text;
    }
}

TEST(Url, LogsShowThePlaceOnly) {
    const struct {
        const char *url, *shown;
    } cases[]{{"https://h/a.mp4?key=1#part", "https://h/a.mp4"},
              {"https://h/a.mp4#key=1", "https://h/a.mp4"},
              {"rtmp://me:p@ss@h:1935/live", "rtmp://h:1935/live"},
              {"https://me:secret@h", "https://h"},
              {"https://h/a@2x.mp4?to=me@home", "https://h/a@2x.mp4"},
              {"https://h?to=me@home", "https://h"},
              {"films/a@2x.mp4", "films/a@2x.mp4"},
              {"file:///a.mp4", "file:///a.mp4"}};
    for (const auto& c : cases) EXPECT_EQ(engine::WithoutSecrets(c.url), c.shown);
}
