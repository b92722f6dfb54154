#include "outside/server/Codes.h"
#include "outside/server/Json.h"
#include "outside/server/avatars/Sentences.h"
#include "outside/server/routes/Routes.h"

namespace outside {

namespace {

using avatars::Faces;
using avatars::Sentences;

enum PhotoError { WrongSignature = 1001, NoPhoto = 1002 };

/// The photo's bytes; the empty text when there are none.
std::string PhotoOf(const Json& body) {
    const auto data = FromBase64(body.value("data", ""));
    const Json photo = ParseJson(data.value_or(""), false);
    return photo.is_object() ? FromBase64(photo.value("image", "")).value_or("") : "";
}

Json AnswerPhoto(const Faces& faces, const std::string& request) {
    const Json body = ParseJson(request);
    const std::string text = body.at("appid").get<std::string>() + body.at("format").get<std::string>() +
                             body.at("from").get<std::string>() + body.at("logid").dump();
    if (body.at("cmdid") != Md5(text)) return {{"err_no", WrongSignature}};
    const std::string photo = PhotoOf(body);
    if (photo.empty()) return {{"err_no", NoPhoto}};
    return {{"err_no", 0}, {"result", {{"skeleton_point", Json::array({faces.Make(photo)})}}}};
}

/// A person as clients send and get it: texts within the text.
Json Write(const Sentences::Person& person) {
    return {{"skeleton_point", Json::array({person.face}).dump()},
            {"gender", person.gender},
            {"description", person.parts.dump()}};
}

/// Throws a JSON exception when there is nobody yet.
Sentences::Person Read(const std::string& text) {
    const Json json = ParseJson(text);
    const auto inner = [&](const char* key) { return ParseJson(json.at(key).get<std::string>()); };
    return {inner("skeleton_point").at(0), json.at("gender"), inner("description")};
}

Json AnswerSentence(Sentences& sentences, const std::string& salt, const std::string& request) {
    const Json body = ParseJson(request);
    const std::string query = body.at("query");
    if (body.at("sign") != Md5(query + body.at("timestamp").dump() + salt))
        return {{"err_msg", "the signature is wrong"}};
    const Json form = ParseJson(query);
    const std::string sentence = form.at("query"), before = form.value("json", "");
    if (sentence.size() > limits::Sentence) return {{"err_msg", "the sentence is too long"}};
    const std::string user = form.at("username").is_string() ? form["username"] : "";
    Sentences::Person person = before.empty() ? sentences.Make(user, sentence) : Read(before);
    std::string answer;
    for (const std::string& word : sentences.Change(person, sentence))
        answer += (answer.empty() ? "好的：" : "、") + word;
    // Or somebody would lose a look by a sentence that says nothing of looks.
    if (answer.empty()) return {{"err_msg", "not a word is known"}};
    const Json result = {{"data", {{"answer", answer}, {"json", Write(person)}}}};
    return {{"err_msg", "success"}, {"result", result.dump()}};
}

}  // namespace

/// What people can wear, and the makers of avatars: one from a photo, one from a sentence. Neither
/// understands what it gets, but the same always gives the same.
void AddAvatars(LocalServer& server) {
    Json clothes = Json::array();
    for (const avatars::Garment& item : avatars::ReadClothes(server.Options().contentFolder)) {
        clothes.push_back({{"item_id", std::to_string(item.id)},
                           {"equip_model1", item.female},
                           {"equip_model2", item.male},
                           {"equip_type", std::to_string(item.type)}});
    }
    server.Route("GET", "/ostrel/api/v2/vr/client/client_svc/static_item/increment/list",
                 [clothes](const Request&, Reply reply) {
                     Send(reply, {{"code", 0}, {"data", clothes}});
                 });

    const auto faces = std::make_shared<Faces>(server.Options().contentFolder);
    // The path ends with a token.
    server.Route(
        "POST", "/meta/open/api/capability/v1/task/face/skeleton/submit/*",
        [faces](const Request& request, Reply reply) { Send(reply, AnswerPhoto(*faces, request.body)); });
    const auto sentences = std::make_shared<Sentences>(server.Options(), *faces);
    server.Route("POST", "/ostrel/api/v2/pta/one_word2avatar",
                 [faces, sentences, &server](const Request& request, Reply reply) {
                     Send(reply, AnswerSentence(*sentences, server.Options().sentenceSalt, request.body));
                 });
}

}  // namespace outside
