#include "client/avatar/clients/PhotoClients.h"

#include "client/backend/Deployment.h"
#include "engine/base/Crypto.h"
#include "engine/base/JsonMapping.h"

namespace LOM::Ivra {

using engine::ToJson;
using Telvo::Zuzi::QEL::Deployment;

namespace {

/// Text that is logged in place of a photo. As soon as a request body has been built, this text also replaces
/// the photo in `mDataImage` and `m_pData`, so that no photo is kept longer than needed.
constexpr const char* Hidden = "***";

}  // namespace

MultistyleNetworkPTA::MultistyleNetworkPTA() {
    pathURL = Deployment::Read().photoTestServer + "/face_rebuild";
}

void MultistyleNetworkPTA::SetGenderStyle(GenderType gender) {
    mDataImage.gender = GenderText(gender);
    m_pData.from = engine::ToText(gender);
}

void MultistyleNetworkPTA::SetImageDataBase64(std::string pngDataBase64) {
    mDataImage.image = std::move(pngDataBase64);
    m_pData.data = engine::ToBase64(ToJson(mDataImage).Write());
    mDataImage.image = Hidden;
    engine::LogInfo("{0}", ToJson(mDataImage).Write());
    m_pData.clientip = engine::ToText(UnixSeconds());
    m_pData.cmdid =
        GetMd5FromBytes(m_pData.appid + m_pData.format + m_pData.from + engine::ToText(m_pData.logid));
    m_uploadData = ToJson(m_pData).Write();
    m_pData.data = Hidden;
    engine::LogInfo("{0}", ToJson(m_pData).Write());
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

void NormalNetworkPTA::SetGender(GenderType gender) { m_pData.gender = GenderText(gender); }

void NormalNetworkPTA::SetImageDataBase64(std::string pngDataBase64) {
    m_pData.img = std::move(pngDataBase64);
    m_pData.timestamp = UnixSeconds();
    m_pData.sign =
        engine::ToUpper(GetMd5FromBytes(m_pData.app_id + m_pData.gender + engine::ToText(m_pData.timestamp) +
                                        m_pData.uid + Deployment::Read().photoSalt));
    m_uploadData = ToJson(m_pData).Write();
    m_pData.img = Hidden;
    engine::LogInfo("gender：{0}；img：{1}", m_pData.gender, m_pData.img);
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
    m_pData.gender = GenderText(gender);
    m_pData.style = StyleSenderType(static_cast<int64_t>(gender) + 2 * static_cast<int64_t>(style));
}

void MultistyleNetworkPTA::SetImageDataBase64(std::string pngDataBase64) {
    m_pData.img = std::move(pngDataBase64);
    m_uploadData = ToJson(m_pData).Write();
    m_pData.img = Hidden;
    engine::LogInfo("gender：{0}；style：{1}；img：{2}", m_pData.gender, m_pData.style, m_pData.img);
}

}  // namespace Test

}  // namespace LOM::Ivra
