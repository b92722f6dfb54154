#pragma once

#include <string>

#include "engine/base/JsonData.h"
#include "engine/net/Http.h"

namespace LOM::Moxel {

/// One request to the cloud, before it is known how it will be authorised. Serves once.
struct OruHttpRequest {
    enum class BodyFormat { Formed = 0, Json = 1, JsonRaw = 2 };
    using Texts = engine::OrderedMap<std::string, std::string>;

    /// The member whose value is the whole body in the form JsonRaw.
    static constexpr const char* BodyFormatJsonRawKey = "RAw";

    std::string Uri;
    BodyFormat BodyType = BodyFormat::Formed;
    std::string Method = "GET";
    /// An object; its members leave in their order.
    engine::JsonData Bodys;
    engine::HttpHeaders Headers;
    /// What kind of client this is.
    Texts Querys = {{"oruSdk", "native"}};

    std::string UriWithQuery() const { return Uri + "?" + ParseQueryString(Querys); }

    // Three ways to ask: the token is in the body, in the address, or there is a signature in its place.

    /// Seconds, here and below.
    engine::HttpCall GenerateSpeechRequest(int timeout) const;
    engine::HttpCall GenerateDevWebRequest(const std::string& token, int timeout);
    engine::HttpCall GenerateCloudRequest(const std::string& ak, const std::string& sk, int timeout) const;

    /// What is signed: five lines, the last one without an end.
    std::string CanonicalRequest() const;

    /// Nothing is encoded.
    static std::string ParseQueryString(const Texts& querys);

private:
    const char* ContentType() const;
    engine::HttpCall MakeCall(std::string url, int timeout) const;
};

}  // namespace LOM::Moxel
