#include "client/core/ObjectRecords.h"

#include "engine/base/Text.h"

namespace Telvo::Zuzi::QEL::MetaCore {

std::string RoleConfig::ToString() const {
    return engine::Format("[RoleConfig: id={0}, key={1},  val={2}]", id, key.value_or(""), val.value_or(""));
}

std::string ObjectInfo::ToString() const {
    std::string text;
    if (Name && !Name->empty()) text += "Name:" + *Name;
    if (Pool) text += "VarPool:" + Pool->ToString();
    return text;
}

std::string MapObjectInfo::ToString() const {
    // Let the struct with the same name in client/world format the transform, so that both structs print it
    // in the same way.
    Defines::MapObjectInfo transformOnly;
    transformOnly.TransInfo = TransInfo;
    std::string text = transformOnly.ToString();
    if (Object) text += "\r\n[ObjectInfo]: " + Object->ToString();
    return text;
}

std::string CharInfo::ToString() const {
    std::string text;
    if (MapObj) text += "[MapObjectInfo]: " + MapObj->ToString();
    if (BindInfo) text += BindInfo->ToString();
    return text;
}

std::string NpcInfo::ToString() const { return "[NpcInfo]: " + (Char ? Char->ToString() : std::string()); }

}  // namespace Telvo::Zuzi::QEL::MetaCore
