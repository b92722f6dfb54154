#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"
#include "engine/base/TypeName.h"

namespace Telvo::Zuzi::QEL::Config::Define::DiZO {

/// Topics of the lift.
BOOST_DEFINE_ENUM_CLASS(DiZOMsg, DiZO_TRANSFER, DiZO_CLOSE_PANEL, DiZO_OPEN_PANEL)

/// A floor to which the lift goes.
struct DiZOFloorData {
    std::string showName;
    int64_t floorIndex = 0;
    std::string spaceID = "0";
    std::string transType, transName;
    int32_t status = 0;
    std::string ShowFloorIndexStr, ShowNameColor;
};

class DiZOFloorDataList final : public Protocol::ZData {
public:
    /// Of the floor that is the rooftop's space.
    static inline int64_t rooftopIndex = 0;

    std::vector<std::shared_ptr<DiZOFloorData>> datas;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::DiZO

namespace Telvo::Zuzi::QEL::Config::Define::ISV {

/// Topics of the panels that list a building's projects.
BOOST_DEFINE_ENUM_CLASS(IsvMsg, ISV_CLICK_FLOOR, ISV_CLICK_ITEM, ISV_CLICK_ITEM_VR, ISV_CLICK_BUUUTON_VR)

struct IsvFloorData {
    std::string showFloor;
    int32_t index;
};

/// A project that has rooms in a building.
struct MansionItem : Protocol::ZData {
    std::string project_name;
    int32_t floor = 1;
    std::string background_png_url;
    int32_t project_id = 0;
    /// Of its first room; empty without rooms.
    std::string defaultSpaceId;
};

struct IsvItemData final : MansionItem {
    int64_t spaceId = 0;
    float size = 0;
    /// For session modules.
    int32_t index = 0;
};

// Both are answers of the servers, {"code": 0, "data": [...]}. The rows stand in the table's own list, which
// stays empty with any other code.

class MansionList final : public Protocol::ZData {
public:
    void ParseJson(const std::string& jsonStr) override;
};

class IsvItemDataList final : public Protocol::ZData {
public:
    void ParseJson(const std::string& jsonStr) override;
};

/// What the panels log.
class ISVDebug {
public:
    /// Who says it, for the line's beginning; nobody by default.
    struct Origin {
        Origin() = default;
        template <typename T>
        Origin(const T&) : name(engine::TypeName<T>()) {}

        std::string name;
    };

    static inline bool allowDebug = true;
    /// Takes the place of every line's own level unless it's 0. Level 1 writes nothing, 2 warnings, 3 errors.
    static inline int32_t forceLevel = 0;

    // The colour is six hexadecimal digits, or none.

    static void Log(const std::string& message, const std::string& colour = "", const Origin& origin = {}) {
        PrintLog(message, 1, colour, origin);
    }
    static void Warning(const std::string& message, const std::string& colour = "",
                        const Origin& origin = {}) {
        PrintLog(message, 2, colour, origin);
    }
    static void Error(const std::string& message, const std::string& colour = "", const Origin& origin = {}) {
        PrintLog(message, 3, colour, origin);
    }

private:
    static void PrintLog(const std::string& message, int32_t level, const std::string& colour,
                         const Origin& origin);
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::ISV
