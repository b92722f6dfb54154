#include "client/avatar/clients/PhotoClients.h"

#include "client/backend/Deployment.h"
#include "engine/base/Crypto.h"
#include "engine/base/JsonMapping.h"

namespace LOM::Ivra {

using engine::ToJson;
using Telvo::Zuzi::QEL::Deployment;

namespace {

/// Text that is logged in place of a photo.
constexpr const char* Hidden = "***";

}  // namespace

MultistyleNetworkPTA::MultistyleNetworkPTA() {
    pathURL = Deployment::Read().photoTestServer + "/face_rebuild";
}

void MultistyleNetworkPTA::SetGenderStyle(GenderType gender) {
    m_gender = GenderText(gender);
    m_genderNumber = engine::ToText(gender);
}

// Builds the body of the next request from the photo.
void MultistyleNetworkPTA::SetImageDataBase64(std::string pngDataBase64) {
    // The photo and the gender are an object of their own, which the request contains as Base64.
    const DataImage photo{.image = std::move(pngDataBase64), .gender = m_gender};
    const DataImage loggedPhoto{.image = Hidden, .gender = m_gender};
    std::string data = engine::ToBase64(ToJson(photo).Write());
    engine::LogInfo("{0}", ToJson(loggedPhoto).Write());

    // In spite of these names, the service expects the gender in `from`, the time in `clientip` and the
    // signature in `cmdid`.
    PostData body;
    body.from = m_genderNumber;
    body.clientip = engine::ToText(UnixSeconds());
    body.cmdid = GetMd5FromBytes(body.appid + body.format + body.from + engine::ToText(body.logid));

    PostData loggedBody = body;
    loggedBody.data = Hidden;
    body.data = std::move(data);
    m_uploadData = ToJson(body).Write();
    engine::LogInfo("{0}", ToJson(loggedBody).Write());
}

engine::Task<> MultistyleNetworkPTA::GenerateFaceByBase64(GenderType gender, std::string pngDataBase64) {
    SetGenderStyle(gender);
    co_await GenerateFaceByBase64(std::move(pngDataBase64));
}

engine::Task<> MultistyleNetworkPTA::GenerateFaceByBytes(GenderType gender, std::string pngDataBytes) {
    SetGenderStyle(gender);
    co_await GenerateFaceByBytes(std::move(pngDataBytes));
}

engine::Task<> MultistyleNetworkPTA::GenerateFaceByPath(GenderType gender, std::string pngPath) {
    SetGenderStyle(gender);
    co_await GenerateFaceByPath(std::move(pngPath));
}

NormalNetworkPTA::NormalNetworkPTA() { pathURL = Deployment::Read().photoTestServer + "/face_rebuild"; }

void NormalNetworkPTA::SetGender(GenderType gender) { m_gender = GenderText(gender); }

// Builds the body of the next request from the photo.
void NormalNetworkPTA::SetImageDataBase64(std::string pngDataBase64) {
    PostData body;
    body.gender = m_gender;
    body.img = std::move(pngDataBase64);
    body.timestamp = UnixSeconds();
    const std::string signedText =
        body.app_id + body.gender + engine::ToText(body.timestamp) + body.uid + Deployment::Read().photoSalt;
    body.sign = engine::ToUpper(GetMd5FromBytes(signedText));

    m_uploadData = ToJson(body).Write();
    engine::LogInfo("gender：{0}；img：{1}", m_gender, Hidden);
}

void NormalNetworkPTA::ParseDownload(const std::string& resultBytes) {
    PhotoToAvatar::ParseDownload(resultBytes);
    engine::LogInfo("PTA请求的结果：{0}", Message);
}

namespace Test {

MultistyleNetworkPTA::MultistyleNetworkPTA() {
    pathURL = Deployment::Read().styleTestServer + "/ar-api/picture/to/skeleton";
}

void MultistyleNetworkPTA::SetGenderStyle(GenderType gender, StyleType style) {
    m_gender = GenderText(gender);
    // StyleSenderType has two values for each style: the first for women, the second for men.
    m_style = StyleSenderType(static_cast<int64_t>(gender) + 2 * static_cast<int64_t>(style));
}

// Builds the body of the next request from the photo.
void MultistyleNetworkPTA::SetImageDataBase64(std::string pngDataBase64) {
    const PostData body{.img = std::move(pngDataBase64), .gender = m_gender, .style = m_style};
    m_uploadData = ToJson(body).Write();
    engine::LogInfo("gender：{0}；style：{1}；img：{2}", m_gender, m_style, Hidden);
}

}  // namespace Test

}  // namespace LOM::Ivra
