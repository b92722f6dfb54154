#pragma once

#include <string>

#include "engine/base/JsonData.h"
#include "engine/net/Http.h"

namespace LOM::Moxel {

/// A request to a cloud service. The Generate functions add the authorisation. Use each object for one
/// request only.
struct OruHttpRequest {
    enum class BodyFormat { Formed = 0, Json = 1, JsonRaw = 2 };
    using Texts = engine::OrderedMap<std::string, std::string>;

    /// If `BodyType` is JsonRaw, the member of `Bodys` with this name is sent as the whole body.
    static constexpr const char* BodyFormatJsonRawKey = "RAw";

    std::string Uri;
    BodyFormat BodyType = BodyFormat::Formed;
    std::string Method = "GET";
    /// The fields of the body: a JSON object. They're sent in the order in which they were added.
    engine::JsonData Bodys;
    engine::HttpHeaders Headers;
    /// The query parameters. "oruSdk" names the kind of client.
    Texts Querys = {{"oruSdk", "native"}};

    std::string UriWithQuery() const { return Uri + "?" + ParseQueryString(Querys); }

    // The next three functions create the HTTP call. They differ in how they authorise it. `timeout` is in
    // seconds.

    /// Creates a call to a speech service. `Bodys` must already contain the token.
    engine::HttpCall GenerateSpeechRequest(int timeout) const;
    /// Creates a call with the token in its URL.
    engine::HttpCall GenerateDevWebRequest(const std::string& token, int timeout);
    /// Creates a call that is signed with the access key `ak` and the secret key `sk`. `timeout` is in
    /// seconds.
    engine::HttpCall GenerateCloudRequest(const std::string& ak, const std::string& sk, int timeout) const;

    /// Returns the text that GenerateCloudRequest() signs: five lines, without a line break at the end.
    std::string CanonicalRequest() const;

    /// Joins parameters into a query such as "a=1&b=2". Doesn't encode any characters.
    static std::string ParseQueryString(const Texts& querys);

private:
    const char* ContentType() const;
    engine::HttpCall ToHttpCall(std::string url, int timeout) const;
    std::string BodyText() const;
};

}  // namespace LOM::Moxel
