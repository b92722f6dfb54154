#include "client/avatar/face/NodeInfoDataManager.h"

#include "client/avatar/clients/PhotoClients.h"
#include "client/backend/HttpProtocol.h"
#include "engine/base/Crypto.h"
#include "engine/base/Log.h"

namespace LOM::Ivra {

engine::Task<> NodeInfoDataManager::OrbixWebRequestReadQuorvelData() {
    // This stores the file's text in `m_content`.
    co_await DataFile::OrbixWebRequestReadQuorvelData();
    engine::CatchAndLog(m_JsonFileName, [this] {
        m_dataObj = engine::FromJson<std::vector<NodeData>>(engine::JsonData::Parse(m_content));
    });
}

void NodeInfoDataManager::InitIvraUrl(const std::string& token) {
    using Telvo::Zuzi::QEL::RestApi::Protocol::HttpProtocol;
    MultistyleNetworkPTA::GetInstance().pathURL = HttpProtocol::FACE_URL() + "/" + token;
}

std::string NodeInfoDataManager::Base64Encode(std::string_view value) { return engine::ToBase64(value); }

}  // namespace LOM::Ivra
