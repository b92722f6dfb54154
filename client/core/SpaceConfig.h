#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Names of sections of the global configuration.
struct GlobalConfig {
    static constexpr const char* keyEntrance = "trans_config";
    static constexpr const char* keyAllowSkiffApp = "skiffapp_config";
    static constexpr const char* keyCloudWhiteDomains = "player_whitedomains";
    static constexpr const char* keySpeechAssistantConf = "speech_assistant_conf";
};

/// A way to another space or to a feature, as it is shown in the world.
struct Entrance {
    int32_t state = 0;
    std::string title;
    std::string iconVrNormal;
    std::string iconNormal;
    std::string iconHover;
    std::string iconPressed;
    std::string tips;
    float iconWidth = 0;
    bool braceletTips = false;
    // Whether `pos` and `dir` say anything.
    bool posIsSet = false;
    bool dirIsSet = false;
    engine::Vector3 pos;
    engine::Vector3 dir;
    std::string tipDesc;
    float radius = 0;
};

struct CommonShow {
    bool show = false;
};

struct CommonEnable {
    bool enable = false;
};

struct CommonEnableShow {
    bool enable = false;
    bool show = false;
};

/// What a space shows of the user interface, and a few features that it switches.
///
/// Read from the JSON that the servers keep with the space:
///
///     {"emoji":{"show":false},"mainUIArea":{"miniMap":{"show":true}},"loading":{"loadingType":"Normal"}}
///
/// What is absent there stays as it is, also from an earlier Init().
class SpaceConfig {
public:
    using JsonData = engine::JsonData;

    /// How the loading screen's progress moves: as it comes, or smoothly.
    enum class LoadingType : int32_t { Normal = 0, Lerp = 1 };

    struct MainUIArea {
        CommonShow lowRight{true}, lowLeft{true}, topRight{true}, topLeft{true}, miniMap{false}, left{true};
    } mainUIArea;
    struct Pipeline {
        std::string name;
    } pipeline;
    struct Loading {
        /// The session module closes the loading screen.
        bool manualClose = false;
        LoadingType loadingType = LoadingType::Lerp;
    } loading;
    struct SpaceMap : CommonEnable {
        bool map2D = false;
        bool map3D = false;
        bool ad = false;
    } spaceMap;
    struct Trans : CommonEnable {
        std::string cloudControl;
    } trans;
    struct Avatar {
        bool animation = false;
        std::string animationController;
    } avatar;

    CommonShow download{true};
    CommonShow activity{true};
    CommonShow nft{true};
    CommonEnable micphone{true};
    CommonEnable radio{false};
    CommonShow radioShow{true};
    CommonShow friend_{true};
    CommonEnable clickAvatar{true};
    CommonShow photo{true};
    CommonShow user{true};
    CommonShow settings{true};
    CommonShow channel{true};
    CommonShow equip{true};
    CommonEnable audioAssitant{true};
    CommonShow emoji{true};
    CommonShow takePhoto{true};
    CommonShow package{true};
    CommonShow back{true};
    CommonShow avatarMuteBtn{true};

    void Init(const JsonData& data);

    // The sections one by one, out of the same object.

    void ReadMainUIArea(const JsonData& data);
    void ReadPipeline(const JsonData& data);
    void ReadSpaceMap(const JsonData& data);
    /// Leaves `enable` alone.
    void ReadTrans(const JsonData& data);
    void ReadLoading(const JsonData& data);
    void ReadAvatar(const JsonData& data);
    static void ReadCommonShow(const JsonData& data, CommonShow& record, std::string_view key);
    static void ReadCommonEnable(const JsonData& data, CommonEnable& record, std::string_view key);
    static void ReadCommonEnableShow(const JsonData& data, CommonEnableShow& record, std::string_view key);
};
BOOST_DESCRIBE_ENUM(SpaceConfig::LoadingType, Normal, Lerp)

}  // namespace Telvo::Zuzi::QEL::MetaCore
