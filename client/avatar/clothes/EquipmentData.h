#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "client/config/avatar/AvatarDefine.h"
#include "client/config/avatar/EquipmentRecords.h"

namespace Telvo::Zuzi::QEL::Avatar::Abstract {

/// What an avatar wears while it is dressed. This base only knows what all avatars have in common. Main
/// thread only.
class BaseAvatarEquipmentData {
public:
    using AvatarPartType = Config::Define::Avatar::AvatarPartType;
    /// Colours by material, or states by part number.
    using TextDict = engine::OrderedMap<std::string, std::string>;
    using PartDict = engine::OrderedMap<AvatarPartType, std::string>;

    /// Stands for a part where nothing is worn.
    static constexpr const char* Nothing = "-1";

    virtual ~BaseAvatarEquipmentData() = default;

    /// "#2f0200" for hair, "#FFFFFF" for skin. Names count to the last blank.
    static const TextDict& DefaultColorDic();
    /// All parts of new standard avatars, as they are before anything is worn. Whoever empties it gets it
    /// back with the next call.
    static TextDict& NullPartDict();
    /// Only the body's meshes.
    static PartDict& NullPartDictnew();
    // The parts are what they are: these change nothing.
    static void SetNullPartDict(const TextDict&) {}
    static void SetNullPartDictnew(const PartDict&) {}

protected:
    BaseAvatarEquipmentData() = default;
    BaseAvatarEquipmentData(const BaseAvatarEquipmentData&) = default;
    BaseAvatarEquipmentData& operator=(const BaseAvatarEquipmentData&) = default;
};

}  // namespace Telvo::Zuzi::QEL::Avatar::Abstract

/// The equipment of one avatar. Session modules fill it while they dress the avatar.
class CustomAvatarEquipmentData : public Telvo::Zuzi::QEL::Avatar::Abstract::BaseAvatarEquipmentData {
public:
    using AMode = Telvo::Zuzi::QEL::Config::Define::Avatar::AMode;
    using EquipToLoadData = Telvo::Zuzi::QEL::Config::Define::Avatar::EquipToLoadData;
    using AvatarEquipItem = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarEquipItem;
    using DefaultParts = std::map<AMode, std::set<AvatarPartType>>;
    template <typename T>
    using ByPart = engine::OrderedMap<AvatarPartType, T>;
    /// By part number.
    using Items = engine::OrderedMap<int32_t, AvatarEquipItem>;

    /// What an avatar of each mode begins with; made anew by each call.
    DefaultParts& Init_default_parts();
    ByPart<EquipToLoadData>& EquipDict() { return _equipDict; }

    ByPart<int32_t> EquipDictUpdate;
    ByPart<EquipToLoadData> PrepareEquipDict;
    std::vector<EquipToLoadData> EquipToLoad;
    /// What is worn, and what is about to be.
    Items EquipedItemDict, toEquipedItemDict;
    /// States by part number.
    TextDict EquipedPartDict;
    /// What lies under the worn things.
    Items equipedBaseItemDict;

private:
    DefaultParts init_default_parts;
    ByPart<EquipToLoadData> _equipDict;
};
