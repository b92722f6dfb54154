#include "client/voice/cloud/OruHttpRequest.h"

#include <algorithm>
#include <vector>

#include "client/backend/NetUtils.h"
#include "engine/base/Errors.h"
#include "engine/base/Text.h"
#include "engine/net/Url.h"

namespace LOM::Moxel {

using Telvo::Zuzi::QEL::RestApi::NetUtils;

namespace {

std::string UriEncode(std::string_view text, bool encodeSlash) {
    return NetUtils::TelvoAuthenticationUriEncode(text, encodeSlash);
}

/// Returns the query as it's signed: sorted by name, and encoded. As the service expects, slashes are encoded
/// in values, but not in names.
std::string CanonicalQuery(const OruHttpRequest::Texts& querys) {
    // Sort before joining names and values: "a" comes before "a-b", but "a=" comes after "a-b=".
    std::vector<std::pair<std::string, std::string>> sorted;
    for (const auto& [name, value] : querys) {
        // A signature can't cover itself.
        if (name == "authorization") continue;
        sorted.emplace_back(UriEncode(name, /*encodeSlash=*/false), UriEncode(value, /*encodeSlash=*/true));
    }
    std::ranges::sort(sorted);

    std::vector<std::string> pairs;
    for (const auto& [name, value] : sorted) pairs.push_back(name + "=" + value);
    return engine::Join(pairs, "&");
}

}  // namespace

std::string OruHttpRequest::ParseQueryString(const Texts& querys) {
    std::vector<std::string> pairs;
    for (const auto& [name, value] : querys) pairs.push_back(name + "=" + value);
    return engine::Join(pairs, "&");
}

const char* OruHttpRequest::ContentType() const {
    return BodyType == BodyFormat::Formed ? "application/x-www-form-urlencoded" : "application/json";
}

/// Returns the HTTP call for this request, still without authorisation. `url`: `Uri`, with or without the
/// query. `timeout` is in seconds.
engine::HttpCall OruHttpRequest::ToHttpCall(std::string url, int timeout) const {
    engine::HttpCall call{.method = Method,
                          .url = std::move(url),
                          .headers = Headers,
                          .timeout = std::chrono::seconds(timeout),
                          .secureOnly = true};
    call.headers.Set("Content-Type", ContentType());
    call.body = BodyText();
    return call;
}

/// Returns the fields in `Bodys` in the format that `BodyType` asks for.
std::string OruHttpRequest::BodyText() const {
    if (BodyType == BodyFormat::Json) return Bodys.Write();
    // The caller has stored the whole body as one member of `Bodys`.
    if (BodyType == BodyFormat::JsonRaw) return Bodys.At(BodyFormatJsonRawKey).Write();

    std::vector<std::string> pairs;
    for (const auto& [name, value] : Bodys.Members())
        pairs.push_back(name + "=" + UriEncode(value.ToString(), /*encodeSlash=*/false));
    return engine::Join(pairs, "&");
}

engine::HttpCall OruHttpRequest::GenerateSpeechRequest(int timeout) const { return ToHttpCall(Uri, timeout); }

engine::HttpCall OruHttpRequest::GenerateDevWebRequest(const std::string& token, int timeout) {
    Querys.Set("access_token", token);
    return ToHttpCall(UriWithQuery(), timeout);
}

engine::HttpCall OruHttpRequest::GenerateCloudRequest(const std::string& ak, const std::string& sk,
                                                      int timeout) const {
    constexpr int SecondsValid = 1200;
    engine::HttpCall call = ToHttpCall(UriWithQuery(), timeout);
    // The headers that CanonicalRequest() contains.
    constexpr auto SignedHeaders = "content-type;host";
    const std::string signature = NetUtils::Sign(ak, sk, SecondsValid, CanonicalRequest(), SignedHeaders);
    // Take the time from the signature, which looks like "scheme/key/time/...".
    call.headers.Set("x-qor-date", engine::Split(signature, "/").at(2));
    call.headers.Set("Authorization", signature);
    return call;
}

/// The service computes the same text from the request, so its rules also say in which parts slashes are
/// encoded.
std::string OruHttpRequest::CanonicalRequest() const {
    const auto url = engine::Url::Parse(Uri);
    if (!url) throw engine::InvalidArgumentError("Only an absolute address can be signed");

    const std::string query = CanonicalQuery(Querys);
    const std::string path = UriEncode(url->path, /*encodeSlash=*/false);
    const std::string contentType = "content-type:" + UriEncode(ContentType(), /*encodeSlash=*/true);
    const std::string host = "host:" + UriEncode(url->Authority(), /*encodeSlash=*/false);
    return engine::Join({Method, path, query, contentType, host}, "\n");
}

}  // namespace LOM::Moxel
