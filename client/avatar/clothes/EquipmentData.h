#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "client/config/avatar/AvatarDefine.h"
#include "client/config/avatar/EquipmentRecords.h"

namespace Telvo::Zuzi::QEL::Avatar::Abstract {

/// Base class for the equipment of an avatar that is being dressed. Contains only the defaults, which are the
/// same for all avatars. Main thread only.
class BaseAvatarEquipmentData {
public:
    using AvatarPartType = Config::Define::Avatar::AvatarPartType;
    /// Maps materials to colours, or the numbers of avatar parts to their states.
    using TextDict = engine::OrderedMap<std::string, std::string>;
    using PartDict = engine::OrderedMap<AvatarPartType, std::string>;

    /// State of a part where nothing is worn.
    static constexpr const char* Nothing = "-1";

    virtual ~BaseAvatarEquipmentData() = default;

    /// Returns the default colour of each material: "#2f0200" for hair, "#FFFFFF" for skin. Spaces in the
    /// names of materials matter, even at the end.
    static const TextDict& DefaultColorDic();
    /// Returns the states of all parts of a "new standard" avatar, the latest generation, that wears nothing
    /// yet: "0" for meshes of the body, `Nothing` for other parts. All callers share this map. If one of them
    /// clears it, the next call fills it again.
    static TextDict& NullPartDict();
    /// Returns the same states as NullPartDict(), but only for the parts that are meshes of the body.
    static PartDict& NullPartDictnew();
    // The next two functions do nothing, since the initial states are fixed.
    static void SetNullPartDict(const TextDict&) {}
    static void SetNullPartDictnew(const PartDict&) {}

protected:
    BaseAvatarEquipmentData() = default;
    BaseAvatarEquipmentData(const BaseAvatarEquipmentData&) = default;
    BaseAvatarEquipmentData& operator=(const BaseAvatarEquipmentData&) = default;
};

}  // namespace Telvo::Zuzi::QEL::Avatar::Abstract

/// The equipment of one avatar. Downloaded modules fill it while they dress the avatar.
class CustomAvatarEquipmentData : public Telvo::Zuzi::QEL::Avatar::Abstract::BaseAvatarEquipmentData {
public:
    using AMode = Telvo::Zuzi::QEL::Config::Define::Avatar::AMode;
    using EquipToLoadData = Telvo::Zuzi::QEL::Config::Define::Avatar::EquipToLoadData;
    using AvatarEquipItem = Telvo::Zuzi::QEL::Config::Define::Avatar::AvatarEquipItem;
    using DefaultParts = std::map<AMode, std::set<AvatarPartType>>;
    template <typename T>
    using ByPart = engine::OrderedMap<AvatarPartType, T>;
    /// Items by part number.
    using Items = engine::OrderedMap<int32_t, AvatarEquipItem>;

    /// Returns the parts that a new avatar has, for each kind of avatar. Callers may change the returned map;
    /// the next call restores the defaults.
    DefaultParts& Init_default_parts();
    ByPart<EquipToLoadData>& EquipDict() { return _equipDict; }

    ByPart<int32_t> EquipDictUpdate;
    ByPart<EquipToLoadData> PrepareEquipDict;
    std::vector<EquipToLoadData> EquipToLoad;
    /// `EquipedItemDict`: items that are worn. `toEquipedItemDict`: items that are about to be put on.
    Items EquipedItemDict, toEquipedItemDict;
    /// The state of each avatar part, by part number: `Nothing` where nothing is worn.
    TextDict EquipedPartDict;
    /// Base items, which the avatar wears underneath the items in `EquipedItemDict`.
    Items equipedBaseItemDict;

private:
    DefaultParts init_default_parts;
    ByPart<EquipToLoadData> _equipDict;
};
