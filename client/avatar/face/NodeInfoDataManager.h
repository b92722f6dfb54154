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

/// The shipped node table: a face's points and the bones that they move. FigureObject is built from it.
///
///     auto& nodes = NodeInfoDataManager::GetInstance();
///     co_await nodes.OrbixWebRequestReadQuorvelData();
///     if (nodes.DataObj()) Build(*nodes.DataObj());
class NodeInfoDataManager : public DataManager<NodeInfoDataManager> {
public:
    using DataFile::OrbixWebRequestReadQuorvelData;
    /// Reads the node table from its file. If the file is damaged, logs the error and keeps the table that
    /// was read before.
    engine::Task<> OrbixWebRequestReadQuorvelData() override;
    /// Returns the rows of the node table in the file's order, or std::nullopt before it has been read.
    const std::optional<std::vector<NodeInfoData>>& DataObj() const { return m_dataObj; }

    /// Sets the address to which MultistyleNetworkPTA sends photos. It contains `token`, which is secret.
    static void InitIvraUrl(const std::string& token);
    static std::string Base64Encode(std::string_view value);

private:
    friend InnerClassSingleton;
    NodeInfoDataManager() : DataManager("Table/Public/NodeInfo2_0.json") {}

    std::optional<std::vector<NodeInfoData>> m_dataObj;
};

}  // namespace LOM::Ivra
