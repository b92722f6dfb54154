#include "outside/server/Encoding.h"
#include "outside/server/File.h"
#include "outside/server/avatars/TextToAvatar.h"
#include "outside/server/routes/Routes.h"
#include "tests/outside/server/Fetch.h"

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

#include <set>
#include <tuple>

namespace outside {

using nlohmann::json;

/// Options with the content of the shipped client, which has the clothes and faces for avatars.
const ServerOptions Shipped{.contentFolder = BUILD_FOLDER "/content"};

TEST(Avatars, EveryWordForClothesNamesExistingClothes) {
    std::set<int> existing;
    for (const avatars::Garment& item : avatars::ReadClothes(Shipped.contentFolder)) existing.insert(item.id);
    const json words = json::parse(
        ReadFile(std::filesystem::path(TEST_DATA) / "../../../outside/server/answers/words.json"));
    for (const auto& [word, items] : words.at("clothes").items()) {
        for (const json& item : items) EXPECT_TRUE(existing.contains(item)) << word;
    }
}

TEST(Avatars, SentenceCanRemoveHatAndGlassesButNotHair) {
    struct Case {
        const char *meaning, *sentence;
        /// Whether the avatar has these parts afterwards.
        bool hat, glasses;
        bool isUnderstood = true;
    };
    const Case cases[] = {
        {"no hat", "不要帽子", false, false},
        {"take off the hat", "摘掉帽子", false, false},
        {"remove hat and glasses", "去掉帽子和眼镜", false, false},
        {"take the hat off, in another word order", "把帽子摘掉", false, false},
        {"the girl doesn't want to wear a hat", "女孩不想戴帽子", false, false},
        {"no hat any more, wear glasses", "帽子不要了，戴眼镜", false, true},
        {"take off the hat, glasses instead", "摘掉帽子换眼镜", false, true},
        {"wear no glasses", "不戴眼镜", true, false},
        {"wear glasses", "戴眼镜", true, true},
        {"no hair", "不要头发", true, false, false},
    };
    const avatars::Faces faces(Shipped.contentFolder);
    avatars::TextToAvatar textToAvatar(Shipped, faces);
    for (const auto& [meaning, sentence, hat, glasses, isUnderstood] : cases) {
        SCOPED_TRACE(meaning);
        // The avatar begins with a hat and long hair, and without glasses.
        avatars::TextToAvatar::Person person{{}, "female"};
        for (const char* before : {"帽子", "长发"}) textToAvatar.ApplySentence(person, before);

        EXPECT_EQ(!textToAvatar.ApplySentence(person, sentence).empty(), isUnderstood);
        EXPECT_TRUE(person.parts.contains("hair"));
        EXPECT_EQ(person.parts.contains("hat"), hat);
        EXPECT_EQ(person.parts.contains("glasses"), glasses);
    }
}

TEST(Avatars, SentenceWithoutAKnownWordIsRefused) {
    LocalServer server(Shipped);
    AddRoutes(server);
    server.Start();
    const std::string NewAvatar = "";
    // `person`: the avatar that the sentence changes, or NewAvatar.
    const auto sendSentence = [&](const std::string& sentence, const std::string& person) {
        json form = {{"username", "7"}, {"query", sentence}};
        if (person != NewAvatar) form["json"] = person;
        const std::string query = form.dump();
        const json body = {
            {"query", query}, {"timestamp", 1}, {"sign", Md5(query + "1" + server.Options().sentenceSalt)}};
        return json::parse(
            Fetch(server.Url("/ostrel/api/v2/pta/one_word2avatar"), {.body = body.dump()}).body);
    };

    // "Short hair" makes a new avatar, and "wear a hat" changes it.
    const json made = sendSentence("短发", NewAvatar);
    ASSERT_EQ(made.at("err_msg"), "success");
    const std::string person = json::parse(made["result"].get<std::string>())["data"]["json"].dump();
    EXPECT_EQ(sendSentence("戴帽子", person).at("err_msg"), "success");

    // "The weather is nice today" does neither.
    const std::string weather = "今天天气真好";
    EXPECT_NE(sendSentence(weather, NewAvatar).at("err_msg"), "success");
    EXPECT_NE(sendSentence(weather, person).at("err_msg"), "success");
}

/// The server must survive this: a parser that calls itself for each level would run out of stack space.
TEST(Avatars, DeeplyNestedJsonIsRefused) {
    LocalServer server(Shipped);
    AddRoutes(server);
    server.Start();
    const std::string deep = std::string(200'000, '[') + std::string(200'000, ']');
    const std::tuple<const char*, std::string, long> cases[] = {
        {"/meta/open/api/capability/v1/task/face/skeleton/submit/t",
         R"({"appid":"","format":"","from":"","cmdid":"","logid":)" + deep + "}", 500},
        {"/ostrel/api/v2/pta/one_word2avatar", R"({"query":"","sign":"","timestamp":)" + deep + "}", 500},
        {"/ostrel/api/v2/client/sdk/report", R"({"log_id":"1","module_section":[)" + deep + "]}", 400},
    };
    for (const auto& [path, body, status] : cases)
        EXPECT_EQ(Fetch(server.Url(path), {.body = body}).status, status) << path;
}

TEST(Avatars, PhotoWithAWrongSignatureIsRefused) {
    LocalServer server(Shipped);
    AddRoutes(server);
    server.Start();
    const auto sendPhoto = [&](const std::string& signature) {
        const std::string photo = "eyJpbWFnZSI6IlVFNUgifQ==";  // {"image":"UE5H"} in Base64
        const json body = {{"appid", "1"}, {"logid", 2},         {"format", "json"},
                           {"from", "0"},  {"cmdid", signature}, {"data", photo}};
        const std::string url = server.Url("/meta/open/api/capability/v1/task/face/skeleton/submit/t");
        return json::parse(Fetch(url, {.body = body.dump()}).body).at("err_no");
    };

    // The signature is the MD5 hash of the fields: "1json02". The first one here is the hash of "1".
    constexpr int Success = 0, WrongSignature = 1001;
    EXPECT_EQ(sendPhoto("c4ca4238a0b923820dcc509a6f75849b"), WrongSignature);
    EXPECT_EQ(sendPhoto("24dcf50502aefe72a5b354cf317536f4"), Success);
}

}  // namespace outside
