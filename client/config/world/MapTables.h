#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "client/config/ZData.h"
#include "engine/base/JsonData.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::Config::Protocol {
class IConfigManager;
}

namespace Telvo::Zuzi::QEL::Config::Define::NavMap {

/// A place within a space.
struct AreaData {
    uint64_t areaId = 0;
    int64_t transCopyId = 0;
    /// Without spaces; "\u00A0" and "\n" in the text are a space that stays and a line break.
    std::string name, desc;
    std::string imageUrl;
    engine::Vector3 position, position_nav;
    std::optional<std::vector<engine::Vector3>> position_nav_mid;
    /// On which levels of the map it shows.
    std::array<int32_t, 5> layerLevel{3, 3, 3, 3, 3};
};

struct SpaceData {
    /// The map logic sets it.
    static inline int32_t maxLevel = 0;

    uint64_t spaceId = 0;
    std::string scene;
    float spaceWidth = 0, spaceHeight = 0;
    /// Pictures of the map, from the small one in a corner to the one that fills the screen.
    std::string map, bigmap, bigsizemap;
    engine::Vector3 spaceCenetr;
    std::vector<std::shared_ptr<AreaData>> areaDatas;
};

/// The spaces with their places.
class MapData final : public Protocol::ZData {
public:
    /// Of the space whose id the text gives as 0. The map logic sets it.
    static inline uint64_t MainSpaceID = 0;

    /// By space id.
    std::map<uint64_t, std::shared_ptr<SpaceData>> spaceDatas;

    void ParseJson(const std::string& jsonStr) override;
};

struct VehicleItem {
    int64_t vehicleId = 0;
    std::string npcId, vehicleName;
    int32_t vehicleType = 0, vehicleSpeed = 0, vehicleSize = 0;
    std::string VehicleAreaID;
};

class VehicleData final : public Protocol::ZData {
public:
    /// By the character's id.
    std::map<int64_t, std::shared_ptr<VehicleItem>> NonPlayerDatas;

    void ParseJson(const std::string& jsonStr) override;
};

/// A way that a vehicle takes.
struct PathItemData : Protocol::ZData {
    std::string id;
    float speed = 0;
    int32_t loop = 0;
    std::vector<engine::Vector3> nodes;

    void Read(const engine::JsonData& json);
};
BOOST_DESCRIBE_STRUCT(PathItemData, (), (id, speed, loop, nodes))

struct KerisPathItemData final : PathItemData {
protected:
    std::span<const Protocol::Property> Properties() const override {
        return Protocol::PropertiesOf<KerisPathItemData>();
    }
};
BOOST_DESCRIBE_STRUCT(KerisPathItemData, (PathItemData), ())

struct TamsuPathItemData final : PathItemData {
protected:
    std::span<const Protocol::Property> Properties() const override {
        return Protocol::PropertiesOf<TamsuPathItemData>();
    }
};
BOOST_DESCRIBE_STRUCT(TamsuPathItemData, (PathItemData), ())

/// Ways by id. All tables of one kind share their rows, which stay when the tables are loaded anew; a row of
/// the same id takes the old one's place.
template <typename Way>
class PathTable : public Protocol::ZData {
public:
    static inline std::map<std::string, std::shared_ptr<Way>> datas;

    void ParseJson(const std::string& jsonStr) override;

protected:
    static std::shared_ptr<Way> Find(const std::string& pathId) {
        const auto found = datas.find(pathId);
        return found == datas.end() ? nullptr : found->second;
    }
};
extern template class PathTable<KerisPathItemData>;
extern template class PathTable<TamsuPathItemData>;

class KerisPathData final : public PathTable<KerisPathItemData> {
public:
    /// None for an unknown id.
    static std::shared_ptr<KerisPathItemData> GetPathData(const std::string& pathId) { return Find(pathId); }
};

class TamsuPathData final : public PathTable<TamsuPathItemData> {
public:
    /// Loads the table when there are no rows yet. None for an unknown id.
    static std::shared_ptr<TamsuPathItemData> GetPathData(Protocol::IConfigManager& tables,
                                                          const std::string& pathId);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::NavMap
