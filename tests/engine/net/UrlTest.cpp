#include "engine/net/Url.h"

#include <gtest/gtest.h>

using engine::Url;

TEST(Url, ParseFindsThePartsOfAnAddress) {
    const struct {
        const char *text, *host;
        int port;
        const char *target, *normalForm;  // Target() and Text()
    } cases[] = {
        // The usual port of the scheme is left out, and so is the part after "#", which isn't sent.
        {"https://Host.example:443/a%2Fb?x=1&y#part", "host.example", 443, "/a%2Fb?x=1&y",
         "https://host.example/a%2Fb?x=1&y"},
        {"http://h:8080", "h", 8080, "/", "http://h:8080/"},
        // Characters that an address can't contain are escaped.
        {"wss://h/天?q=a b", "h", 443, "/%E5%A4%A9?q=a%20b", "wss://h/%E5%A4%A9?q=a%20b"},
        {"ws://[::1]:80/x", "::1", 80, "/x", "ws://[::1]/x"},
        // The user and the password are left out.
        {"http://user:secret@h/", "h", 80, "/", "http://h/"},
    };
    for (const auto& expected : cases) {
        const auto url = Url::Parse(expected.text);
        ASSERT_TRUE(url) << expected.text;
        EXPECT_EQ(url->host, expected.host) << expected.text;
        EXPECT_EQ(url->port, expected.port) << expected.text;
        EXPECT_EQ(url->Target(), expected.target) << expected.text;
        EXPECT_EQ(url->Text(), expected.normalForm) << expected.text;
    }
}

TEST(Url, ParseRefusesIncompleteAddressesAndInvalidPorts) {
    for (const char* text : {"", "/a/path", "host/path", "http://", "http://h:99999/"}) {
        EXPECT_FALSE(Url::Parse(text)) << text;
    }
}

TEST(Url, WithoutSecretsRemovesUserAndQuery) {
    const struct {
        const char *url, *shown;
    } cases[] = {
        // What follows a "?" or "#" is removed.
        {"https://h/a.mp4?key=1#part", "https://h/a.mp4"},
        {"https://h/a.mp4#key=1", "https://h/a.mp4"},
        // So is a user before the host, even if the password contains an "@".
        {"rtmp://me:p@ss@h:1935/live", "rtmp://h:1935/live"},
        {"https://me:secret@h", "https://h"},
        // An "@" in the path or the query doesn't follow a user.
        {"https://h/a@2x.mp4?to=me@home", "https://h/a@2x.mp4"},
        {"https://h?to=me@home", "https://h"},
        {"films/a@2x.mp4", "films/a@2x.mp4"},
        {"file:///a.mp4", "file:///a.mp4"},
    };
    for (const auto& c : cases) EXPECT_EQ(engine::WithoutSecrets(c.url), c.shown);
}
