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
    /// ParseJson() removes all space characters from these texts. In the table, "\u00A0" stands for a space
    /// character that is kept, and "\n" for a line break.
    std::string name, desc;
    std::string imageUrl;
    engine::Vector3 position, position_nav;
    std::optional<std::vector<engine::Vector3>> position_nav_mid;
    /// How to show the area on each level of the map. The code that shows the map defines what the numbers
    /// mean.
    std::array<int32_t, 5> layerLevel{3, 3, 3, 3, 3};
};

struct SpaceData {
    /// The map has 2 * `maxLevel` + 1 levels. The code that shows the map must set `maxLevel` before MapData
    /// reads its table.
    static inline int32_t maxLevel = 0;

    uint64_t spaceId = 0;
    std::string scene;
    float spaceWidth = 0, spaceHeight = 0;
    /// Pictures of the map in three sizes, from the small map in a corner to the one that fills the screen.
    std::string map, bigmap, bigsizemap;
    engine::Vector3 spaceCenetr;
    std::vector<std::shared_ptr<AreaData>> areaDatas;
};

/// The maps of all spaces, with the areas in them.
class MapData final : public Protocol::ZData {
public:
    /// Id of the main space. The table's text has 0 in place of this id. The code that shows the map must set
    /// this before the table is read.
    static inline uint64_t MainSpaceID = 0;

    /// Spaces by id.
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
    /// Vehicles by `npcId`.
    std::map<int64_t, std::shared_ptr<VehicleItem>> NonPlayerDatas;

    void ParseJson(const std::string& jsonStr) override;
};

/// A path that a vehicle follows.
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

/// A table of paths by id. All tables with the same type of path share `datas`. Paths stay there when a table
/// is loaded again; a new path replaces the one with the same id.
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
    /// Returns null if the id is unknown.
    static std::shared_ptr<KerisPathItemData> GetPathData(const std::string& pathId) { return Find(pathId); }
};

class TamsuPathData final : public PathTable<TamsuPathItemData> {
public:
    /// Returns the path `pathId`, or null if there is none. If no paths have been read yet, first gets the
    /// table from `tables`, which loads it if necessary.
    static std::shared_ptr<TamsuPathItemData> GetPathData(Protocol::IConfigManager& tables,
                                                          const std::string& pathId);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::NavMap
