#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "client/config/ZData.h"
#include "engine/base/TypeName.h"

namespace Telvo::Zuzi::QEL::Config::Define::DiZO {

/// Message bus topics of the lift.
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

/// The floors to which the lift goes.
class DiZOFloorDataList final : public Protocol::ZData {
public:
    /// The `floorIndex` of the rooftop. ParseJson() sets it.
    static inline int64_t rooftopIndex = 0;

    std::vector<std::shared_ptr<DiZOFloorData>> datas;

    void ParseJson(const std::string& jsonStr) override;
};

}  // namespace Telvo::Zuzi::QEL::Config::Define::DiZO

namespace Telvo::Zuzi::QEL::Config::Define::ISV {

/// Message bus topics of the panels that list the projects with rooms in a building. A project is, for
/// example, a gallery.
BOOST_DEFINE_ENUM_CLASS(IsvMsg, ISV_CLICK_FLOOR, ISV_CLICK_ITEM, ISV_CLICK_ITEM_VR, ISV_CLICK_BUUUTON_VR)

struct IsvFloorData {
    std::string showFloor;
    int32_t index;
};

/// A project, such as a gallery, that has rooms in a building. Each room is a space.
struct MansionItem : Protocol::ZData {
    std::string project_name;
    int32_t floor = 1;
    std::string background_png_url;
    int32_t project_id = 0;
    /// Space id of the project's first room. Empty if it has no rooms.
    std::string defaultSpaceId;
};

struct IsvItemData final : MansionItem {
    int64_t spaceId = 0;
    float size = 0;
    /// ParseJson() leaves this at 0. Downloaded modules set it.
    int32_t index = 0;
};

// The next two tables read a server response like {"code": 0, "data": [...]}. Their rows are in the list of
// the base class ZData, which stays empty if the code isn't 0.

class MansionList final : public Protocol::ZData {
public:
    void ParseJson(const std::string& jsonStr) override;
};

class IsvItemDataList final : public Protocol::ZData {
public:
    void ParseJson(const std::string& jsonStr) override;
};

/// Log functions for the panels that list the projects with rooms in a building.
class ISVDebug {
public:
    /// Where a log line comes from. Callers pass any object, and the line begins with the name of its type.
    /// The default is an empty name.
    struct Origin {
        Origin() = default;
        template <typename T>
        Origin(const T&) : name(engine::TypeName<T>()) {}

        std::string name;
    };

    static inline bool allowDebug = true;
    /// If this isn't 0, all lines have this level instead of their own. Lines of level 1 aren't written, 2 is
    /// for warnings, 3 for errors.
    static inline int32_t forceLevel = 0;

    // `colour`: six hexadecimal digits, or empty for no colour.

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
