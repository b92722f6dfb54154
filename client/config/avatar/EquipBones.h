#pragma once

#include <memory>
#include <vector>

#include "client/config/ZData.h"
#include "client/config/avatar/BinaryMap.h"
#include "engine/base/Describe.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// Data of a bone to which equipment is attached.
struct LBoninfos {
    std::string name;
    int32_t mtype = 0;
    std::vector<int32_t> values;

    LBoninfos() = default;
    LBoninfos(std::string name, size_t count) : name(std::move(name)), values(count) {}
};
BOOST_DESCRIBE_STRUCT(LBoninfos, (), (name, mtype, values))

/// The bones to which equipment is attached. ParseJson() ignores the table's own text. It starts loading each
/// of the two maps from a file of its own. Each map is std::nullopt until its file has been loaded, and stays
/// so if there is no file.
class EquipBones final : public Protocol::ZData, public std::enable_shared_from_this<EquipBones> {
public:
    std::optional<std::map<std::string, std::vector<LBoninfos>>> _modleBones;
    /// Indices of the bones, by model id and then by name.
    std::optional<IndexMap> boneindex;

    void ParseJson(const std::string& jsonStr) override;

private:
    static engine::Task<> LoadBones(std::shared_ptr<EquipBones> self);
    static engine::Task<> LoadIndex(std::shared_ptr<EquipBones> self);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
