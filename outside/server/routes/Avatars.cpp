#include "outside/server/Encoding.h"
#include "outside/server/Json.h"
#include "outside/server/avatars/TextToAvatar.h"
#include "outside/server/routes/Routes.h"

namespace outside {

namespace {

using avatars::Faces;
using avatars::TextToAvatar;

enum PhotoError { WrongSignature = 1001, NoPhoto = 1002 };

/// Returns the photo's bytes, or an empty string if the request has no photo.
std::string PhotoOf(const Json& body) {
    const auto data = FromBase64(body.value("data", ""));
    const Json photo = ParseJson(data.value_or(""), /*throws=*/false);
    return photo.is_object() ? FromBase64(photo.value("image", "")).value_or("") : "";
}

/// Returns the response to a photo: a face, or the number of an error. The photo isn't analysed. The face is
/// a random one, but always the same for the same photo.
Json AnswerPhoto(const Faces& faces, const std::string& request) {
    const Json body = ParseJson(request);
    const std::string signedText = body.at("appid").get<std::string>() +
                                   body.at("format").get<std::string>() + body.at("from").get<std::string>() +
                                   body.at("logid").dump();
    if (body.at("cmdid") != Md5(signedText)) return {{"err_no", WrongSignature}};

    const std::string photo = PhotoOf(body);
    if (photo.empty()) return {{"err_no", NoPhoto}};
    return {{"err_no", 0}, {"result", {{"skeleton_point", Json::array({faces.RandomFace(photo)})}}}};
}

/// Returns a person in the form that clients send and receive. The face and the parts are strings that
/// contain JSON.
Json ToJson(const TextToAvatar::Person& person) {
    return {{"skeleton_point", Json::array({person.face}).dump()},
            {"gender", person.gender},
            {"description", person.parts.dump()}};
}

/// Parses a person in the format that ToJson() returns. Throws a JSON exception if the person is incomplete,
/// for example because the client has no avatar yet.
TextToAvatar::Person ParsePerson(const std::string& text) {
    const Json json = ParseJson(text);
    const auto parseInner = [&](const char* key) { return ParseJson(json.at(key).get<std::string>()); };
    return {.face = parseInner("skeleton_point").at(0),
            .gender = json.at("gender"),
            .parts = parseInner("description")};
}

/// Returns the response to a sentence such as "长发" ("long hair"). It contains the person whom the client
/// has sent, or a new one, changed as the sentence says. `salt`: the secret with which clients sign.
Json AnswerSentence(TextToAvatar& textToAvatar, const std::string& salt, const std::string& request) {
    const Json body = ParseJson(request);
    const std::string signedText = body.at("query");
    if (body.at("sign") != Md5(signedText + body.at("timestamp").dump() + salt))
        return {{"err_msg", "the signature is wrong"}};

    // The signed text is itself JSON.
    const Json query = ParseJson(signedText);
    const std::string sentence = query.at("query"), currentPerson = query.value("json", "");
    if (sentence.size() > limits::Sentence) return {{"err_msg", "the sentence is too long"}};
    const std::string user = query.at("username").is_string() ? query["username"] : "";
    TextToAvatar::Person person =
        currentPerson.empty() ? textToAvatar.RandomPerson(user, sentence) : ParsePerson(currentPerson);

    // The answer lists the words that were understood, after "all right".
    std::string answer;
    for (const std::string& word : textToAvatar.ApplySentence(person, sentence))
        answer += (answer.empty() ? "好的：" : "、") + word;
    // No word was understood. Return an error, or the client would replace the user's look with a random one.
    if (answer.empty()) return {{"err_msg", "the sentence contains no known word"}};

    const Json result = {{"data", {{"answer", answer}, {"json", ToJson(person)}}}};
    return {{"err_msg", "success"}, {"result", result.dump()}};
}

}  // namespace

/// Adds the routes for the list of clothes, and for two services that create avatars: one from a photo, and
/// one from a sentence. The photo isn't analysed, and only single words of the sentence are understood. The
/// same input always gives the same avatar.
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
    const auto onPhoto = [faces](const Request& request, Reply reply) {
        Send(reply, AnswerPhoto(*faces, request.body));
    };
    // The "*" stands for a token, which isn't checked.
    server.Route("POST", "/meta/open/api/capability/v1/task/face/skeleton/submit/*", onPhoto);

    const auto textToAvatar = std::make_shared<TextToAvatar>(server.Options(), *faces);
    // Capture `faces`, too, because `textToAvatar` refers to it.
    const auto onSentence = [faces, textToAvatar, &server](const Request& request, Reply reply) {
        Send(reply, AnswerSentence(*textToAvatar, server.Options().sentenceSalt, request.body));
    };
    server.Route("POST", "/ostrel/api/v2/pta/one_word2avatar", onSentence);
}

}  // namespace outside
