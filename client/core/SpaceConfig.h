#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/base/Describe.h"
#include "engine/base/JsonData.h"
#include "engine/base/Vector.h"

namespace Telvo::Zuzi::QEL::MetaCore {

/// Keys of sections in the global configuration.
struct GlobalConfig {
    static constexpr const char* keyEntrance = "trans_config";
    static constexpr const char* keyAllowSkiffApp = "skiffapp_config";
    static constexpr const char* keyCloudWhiteDomains = "player_whitedomains";
    static constexpr const char* keySpeechAssistantConf = "speech_assistant_conf";
};

/// An entrance in the world that leads to another space or to a feature, and how it is displayed.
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
    // Whether `pos` and `dir` have been set.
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

/// A space's settings: which parts of the user interface are shown there, and whether a few features are on.
/// They are for downloaded modules: the client itself doesn't use them.
///
/// The servers store these settings with the space, as JSON:
///
///     {"emoji":{"show":false},"mainUIArea":{"miniMap":{"show":true}},"loading":{"loadingType":"Normal"}}
///
/// Init() changes only what the JSON contains. Everything else keeps its default, or its value from an
/// earlier Init().
class SpaceConfig {
public:
    using JsonData = engine::JsonData;

    /// How the loading screen shows progress: Normal shows each value at once, Lerp moves smoothly to it.
    enum class LoadingType : int32_t { Normal = 0, Lerp = 1 };

    struct MainUIArea {
        CommonShow lowRight{true}, lowLeft{true}, topRight{true}, topLeft{true}, miniMap{false}, left{true};
    } mainUIArea;
    struct Pipeline {
        std::string name;
    } pipeline;
    struct Loading {
        /// If true, the downloaded session module closes the loading screen itself.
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

    /// Reads all settings that a configuration may contain. `micphone` and `radio` can't be configured.
    void Init(const JsonData& data);

    // Each of the next functions reads one section of `data`, which is the object that was passed to Init().

    void ReadMainUIArea(const JsonData& data);
    void ReadPipeline(const JsonData& data);
    void ReadSpaceMap(const JsonData& data);
    /// Reads only `trans.cloudControl`. `trans.enable` stays unchanged.
    void ReadTrans(const JsonData& data);
    void ReadLoading(const JsonData& data);
    void ReadAvatar(const JsonData& data);
    static void ReadCommonShow(const JsonData& data, CommonShow& record, std::string_view key);
    static void ReadCommonEnable(const JsonData& data, CommonEnable& record, std::string_view key);
    static void ReadCommonEnableShow(const JsonData& data, CommonEnableShow& record, std::string_view key);
};
BOOST_DESCRIBE_ENUM(SpaceConfig::LoadingType, Normal, Lerp)

}  // namespace Telvo::Zuzi::QEL::MetaCore
