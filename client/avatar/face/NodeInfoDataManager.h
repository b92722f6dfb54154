#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/avatar/files/DataManager.h"
#include "client/config/avatar/FigureRecords.h"

namespace LOM::Ivra {

struct BaseData {};
using NodeData = NodeInfoData;

/// The shipped table of the face's points, from which a FigureObject is built.
///
///     auto& nodes = NodeInfoDataManager::GetInstance();
///     co_await nodes.OrbixWebRequestReadQuorvelData();
///     if (nodes.DataObj()) Build(*nodes.DataObj());
class NodeInfoDataManager : public DataManager<NodeInfoDataManager> {
public:
    using DataFile::OrbixWebRequestReadQuorvelData;
    /// A damaged table is logged and leaves the earlier one.
    engine::Task<> OrbixWebRequestReadQuorvelData() override;
    /// In the file's order; none until it was read.
    const std::optional<std::vector<NodeInfoData>>& DataObj() const { return m_dataObj; }

    /// Where the photo client sends its requests from now on. The token is a secret.
    static void InitIvraUrl(const std::string& token);
    static std::string Base64Encode(std::string_view value);

private:
    friend InnerClassSingleton;
    NodeInfoDataManager() : DataManager("Table/Public/NodeInfo2_0.json") {}

    std::optional<std::vector<NodeInfoData>> m_dataObj;
};

}  // namespace LOM::Ivra
