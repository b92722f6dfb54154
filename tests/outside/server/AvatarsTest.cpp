#include "outside/server/Encoding.h"
#include "outside/server/File.h"
#include "outside/server/avatars/TextToAvatar.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

#include <set>

namespace outside {

using nlohmann::json;

const ServerOptions Shipped{.contentFolder = BUILD_FOLDER "/content"};

TEST(Avatars, WordsNameWhatIsThere) {
    std::set<int> known;
    for (const avatars::Garment& item : avatars::ReadClothes(Shipped.contentFolder)) known.insert(item.id);
    const json words = json::parse(
        ReadFile(std::filesystem::path(TEST_DATA) / "../../../outside/server/answers/words.json"));
    for (const auto& [word, items] : words.at("clothes").items()) {
        for (const json& item : items) EXPECT_TRUE(known.contains(item)) << word;
    }
}

TEST(Avatars, WhatSomebodyDoesntWantIsTakenOff) {
    const avatars::Faces faces(Shipped.contentFolder);
    avatars::TextToAvatar textToAvatar(Shipped, faces);
    const auto wornAfter = [&](const std::string& sentence) {
        avatars::TextToAvatar::Person person{{}, "female"};
        for (const char* before : {"帽子", "长发"}) textToAvatar.ApplySentence(person, before);
        const bool understood = !textToAvatar.ApplySentence(person, sentence).empty();
        std::string worn = understood ? "" : "? ";
        for (const char* part : {"hair", "hat", "glasses"}) {
            if (person.parts.contains(part)) worn += std::string(part) + " ";
        }
        return worn;
    };
    const std::pair<const char*, const char*> cases[] = {
        {"不要帽子", "hair "},
        {"摘掉帽子", "hair "},
        {"去掉帽子和眼镜", "hair "},
        {"把帽子摘掉", "hair "},
        {"女孩不想戴帽子", "hair "},
        {"帽子不要了，戴眼镜", "hair glasses "},
        {"摘掉帽子换眼镜", "hair glasses "},
        {"不戴眼镜", "hair hat "},
        {"戴眼镜", "hair hat glasses "},
        {"不要头发", "? hair hat "},
    };
    for (const auto& [sentence, worn] : cases) EXPECT_EQ(wornAfter(sentence), worn) << sentence;
}

TEST(Avatars, ASentenceWithoutAKnownWordMakesNobody) {
    LocalServer server(Shipped);
    AddRoutes(server);
    server.Start();
    const auto ask = [&](const std::string& sentence, const std::string& person) {
        json form = {{"username", "7"}, {"query", sentence}};
        if (!person.empty()) form["json"] = person;
        const std::string query = form.dump();
        const json body = {
            {"query", query}, {"timestamp", 1}, {"sign", Md5(query + "1" + server.Options().sentenceSalt)}};
        return json::parse(Fetch(server.Url("/ostrel/api/v2/pta/one_word2avatar"), {.body = body.dump()}).body);
    };
    const json made = ask("短发", "");
    ASSERT_EQ(made.at("err_msg"), "success");
    const std::string person = json::parse(made["result"].get<std::string>())["data"]["json"].dump();
    EXPECT_EQ(ask("戴帽子", person).at("err_msg"), "success");
    for (const std::string& before : {std::string(), person})
        EXPECT_NE(ask("今天天气真好", before).at("err_msg"), "success") << before;
}

TEST(Avatars, ABodyThatNestsDeeplyIsRefused) {
    LocalServer server(Shipped);
    AddRoutes(server);
    server.Start();
    const std::string deep = std::string(200'000, '[') + std::string(200'000, ']');
    const std::string photo = R"({"appid":"","format":"","from":"","cmdid":"","logid":)" + deep + "}";
    const std::string sentence = R"({"query":"","sign":"","timestamp":)" + deep + "}";
    EXPECT_EQ(
        Fetch(server.Url("/meta/open/api/capability/v1/task/face/skeleton/submit/t"), {.body = photo}).status,
        500);
    EXPECT_EQ(Fetch(server.Url("/ostrel/api/v2/pta/one_word2avatar"), {.body = sentence}).status, 500);
    const std::string report = R"({"log_id":"1","module_section":[)" + deep + "]}";
    EXPECT_EQ(Fetch(server.Url("/ostrel/api/v2/client/sdk/report"), {.body = report}).status, 400);
}

TEST(Avatars, APhotoWithAWrongSignatureIsRefused) {
    LocalServer server(Shipped);
    AddRoutes(server);
    server.Start();
    const auto ask = [&](const std::string& signature) {
        const json body = {{"appid", "1"}, {"logid", 2},         {"format", "json"},
                           {"from", "0"},  {"cmdid", signature}, {"data", "eyJpbWFnZSI6IlVFNUgifQ=="}};
        const std::string url = server.Url("/meta/open/api/capability/v1/task/face/skeleton/submit/t");
        return json::parse(Fetch(url, {.body = body.dump()}).body).at("err_no");
    };
    EXPECT_EQ(ask("c4ca4238a0b923820dcc509a6f75849b"), 1001);
    // The MD5 hash of "1json02", which is the right signature.
    EXPECT_EQ(ask("24dcf50502aefe72a5b354cf317536f4"), 0);
}

}  // namespace outside
