#include "client/avatar/clothes/EquipmentData.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::Avatar::Abstract {

namespace {

using Part = BaseAvatarEquipmentData::AvatarPartType;

constexpr Part AllParts[] = {
#define PART(name, value) Part::name,
    AVATAR_PART_TYPES(PART)
#undef PART
};

// Lowest part numbers of "new standard" avatars, the latest generation: `FirstBodyMesh` for meshes of the
// body, `FirstAttachment` for things that the avatar wears or holds. Parts of older generations have lower
// numbers.
constexpr Part FirstBodyMesh{10000}, FirstAttachment{20000};

constexpr bool IsBodyMesh(Part part) { return part >= FirstBodyMesh && part < FirstAttachment; }

/// State of a mesh of the body while the avatar wears nothing yet.
constexpr const char* InitialMeshState = "0";

BaseAvatarEquipmentData::TextDict MakeDefaultColours() {
    // These are exactly the names that the artists gave to the materials. Don't correct them.
    BaseAvatarEquipmentData::TextDict colours;
    for (const char* skin :
         {"CM_All_Vask_Avatar_Body_Mat", "CM_All_Vask_Avatar_BodyLOD_Mat", "CM_All_Vask_Avatar_Face_Mat",
          "CM_All_Vask_Avatar_FaceLOD_Mat", "CF_All_Vask_Avatar_Body_Mat", "CF_All_Vask_Avatar_BodyLOD_Mat",
          "CF_All_Vask_Avatar_Face_Mat", "CF_All_Vask_Avatar_FaceLOD_Mat"})
        colours.Set(skin, "#FFFFFF");
    for (const char* hair : {"CM_All_Vask_Avatar_Hair_Mat",      "CM_All_Vask_Avatar_Hair_Mat 1",
                             "CM_Hair01_Vask_Avatar_ALL_Mat 1",  "CM_Hair01_Vask_Avatar_ALL_Mat",
                             "CM_Hair 01_Vask_Avatar_ALL_Mat ",  "CM_Hair02_Vask_Avatar_ALL_Mat 1",
                             "CM_Hair02_Vask_Avatar_ALL_Mat",    "CM_Hair 01_Vask_Avatar_ALL_Mat 1",
                             "CM_Hair 01_Vask_Avatar_ALL_Mat",   "CM_Hair 02_Vask_Avatar_ALL_Mat 1",
                             "CM_Hair 02_Vask_Avatar_ALL_Mat",   "CF_All_Vask_Avatar_Hair_Mat",
                             "CF_All_Vask_Avatar_Hair_Mat 1",    "CF_Hair01_Vask_Avatar_ALL_Mat 1",
                             "CF_Hair01_Vask_Avatar_ALL_Mat",    "CF_Hair02_Vask_Avatar_ALL_Mat 1",
                             "CF_Hair02_Vask_Avatar_ALL_Mat",    "CF_Hair 01_Vask_Avatar_ALL_Mat 1",
                             "CF_Hair 01_Vask_Avatar_ALL_Mat",   "CF_Hair 02_Vask_Avatar_ALL_Mat 1",
                             "CF_Hair 02_Vask_Avatar_ALL_Mat",   "CF_Hair02a_Vask_Avatar_ALL_Mat",
                             "CF_Hair02a_Vask_Avatar_ALL_Mat 1", "CM_Hair02a_Vask_Avatar_ALL_Mat 1",
                             "CM_Hair02a_Vask_Avatar_ALL_Mat"})
        colours.Set(hair, "#2f0200");
    return colours;
}

}  // namespace

const BaseAvatarEquipmentData::TextDict& BaseAvatarEquipmentData::DefaultColorDic() {
    static const TextDict colors = MakeDefaultColours();
    return colors;
}

BaseAvatarEquipmentData::TextDict& BaseAvatarEquipmentData::NullPartDict() {
    static TextDict states;
    // Callers share this map and may clear it. So fill it whenever it's empty, not only at the first call.
    if (states.Empty()) {
        for (const Part part : AllParts) {
            // The numbers of the latest generation's parts begin with `FirstBodyMesh`. Leave out older parts.
            const bool isNewStandard = part >= FirstBodyMesh;
            if (!isNewStandard) continue;
            states.Set(engine::ToText(part), IsBodyMesh(part) ? InitialMeshState : Nothing);
        }
    }
    return states;
}

BaseAvatarEquipmentData::PartDict& BaseAvatarEquipmentData::NullPartDictnew() {
    static PartDict states;
    // Callers share this map and may clear it. So fill it whenever it's empty, not only at the first call.
    if (states.Empty()) {
        for (const Part part : AllParts) {
            if (IsBodyMesh(part)) states.Set(part, InitialMeshState);
        }
    }
    return states;
}

}  // namespace Telvo::Zuzi::QEL::Avatar::Abstract

CustomAvatarEquipmentData::DefaultParts& CustomAvatarEquipmentData::Init_default_parts() {
    using enum AvatarPartType;
    init_default_parts[AMode::AvatarOrigin] = {Hair, Cloth, Shoes, Bracelet, Badge};
    init_default_parts[AMode::AvatarSpecial] = {Hair, Cloth, Head};
    init_default_parts[AMode::AvatarNewStandard] = {};
    return init_default_parts;
}
