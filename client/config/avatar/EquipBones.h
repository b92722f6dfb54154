#pragma once

#include <memory>
#include <vector>

#include "client/config/ZData.h"
#include "client/config/avatar/BinaryMap.h"
#include "engine/base/Describe.h"
#include "engine/scene/Task.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// What is known of a bone that equipment hangs on.
struct LBoninfos {
    std::string name;
    int32_t mtype = 0;
    std::vector<int32_t> values;

    LBoninfos() = default;
    LBoninfos(std::string name, size_t count) : name(std::move(name)), values(count) {}
};
BOOST_DESCRIBE_STRUCT(LBoninfos, (), (name, mtype, values))

/// The bones that equipment hangs on. Its own text says nothing: both maps come from files of their own, each
/// when it's there, and stay none without it.
class EquipBones final : public Protocol::ZData, public std::enable_shared_from_this<EquipBones> {
public:
    std::optional<std::map<std::string, std::vector<LBoninfos>>> _modleBones;
    /// By model, from a bone's name to its place.
    std::optional<IndexMap> boneindex;

    void ParseJson(const std::string& jsonStr) override;

private:
    static engine::Task<> LoadBones(std::shared_ptr<EquipBones> self);
    static engine::Task<> LoadIndex(std::shared_ptr<EquipBones> self);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
