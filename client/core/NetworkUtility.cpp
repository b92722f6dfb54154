#include "client/core/NetworkUtility.h"

#include "client/core/BasicTypeConvert.h"
#include "client/world/replica/MessageHelpers.h"
#include "client/world/replica/ProtobufTransUtils.h"
#include "engine/base/Crypto.h"

namespace Telvo::Zuzi::QEL::MetaCore::NetworkUtility {

// The converters of client/world, for the structs that client/core shares with it.
namespace Shared = QEL::World::Core::Utils::ProtobufTransUtils;
using QEL::World::Core::IsPresent;

namespace {

ClientFunction ToClientFunction(const Proto::MsgClientFunction& source) {
    return {.strName = source.strname(),
            .strDesc = source.strdesc(),
            .strType = source.strtype(),
            .strTriggerType = source.strtriggertype(),
            .strTriggerParam = source.strtriggerparam(),
            .strAction = source.straction(),
            .strActionParam = source.stractionparam(),
            .strWhiteList = source.strwhitelist(),
            .strParam = source.strparam(),
            .strShowParams = source.strshowparams()};
}

/// Wraps `value`, the message for one kind of value, in the message for values of any kind.
Proto::MsgVarAny ToVarAny(Proto::EnumVarType kind, const google::protobuf::MessageLite& value) {
    Proto::MsgVarAny any;
    any.set_etype(kind);
    any.set_byval(value.SerializeAsString());
    return any;
}

/// Visitor that converts a variable's value to a protocol message. Returns std::nullopt for the types that a
/// client may not send.
struct ToProto {
    using Any = std::optional<Proto::MsgVarAny>;

    Any operator()(int64_t value) const {
        Proto::MsgVarNumber number;
        number.set_i64val(value);
        return ToVarAny(Proto::EnumVarType::Number, number);
    }
    Any operator()(bool value) const {
        Proto::MsgVarBoolean flag;
        flag.set_bval(value);
        return ToVarAny(Proto::EnumVarType::Boolean, flag);
    }
    Any operator()(const std::string& value) const {
        Proto::MsgVarString text;
        text.set_strval(value);
        return ToVarAny(Proto::EnumVarType::String, text);
    }
    Any operator()(const std::shared_ptr<Defines::VarPair>& value) const {
        if (!value) return std::nullopt;
        Proto::MsgVarPair pair;
        // A key or value that can't be converted is left out.
        if (auto keyMessage = GetVarAnyToProto(value->Key)) *pair.mutable_anykey() = std::move(*keyMessage);
        if (auto valueMessage = GetVarAnyToProto(value->Value))
            *pair.mutable_anyval() = std::move(*valueMessage);
        return ToVarAny(Proto::EnumVarType::Pair, pair);
    }
    template <typename Other>
    Any operator()(const Other&) const {
        return std::nullopt;
    }
};

}  // namespace

// --- Messages to records

Vector3 ToVector3(const Proto::MsgVarVector3& vector) { return Shared::ToVector(vector); }
VarValue ToObject(const Proto::MsgVarAny& value) { return Shared::ToObject(value); }
std::shared_ptr<VarTable> ToTable(const Proto::MsgVarTable& table) { return Shared::ToTable(table); }
std::shared_ptr<TransformInfo> ToTransformInfo(const Proto::MsgPosDir& posDir) {
    return Shared::ToTransformInfo(posDir);
}

std::shared_ptr<VarObj> ToVarObj(const Proto::MsgVarObj& variable) {
    auto record = Shared::ToVarObj(variable);
    if (!record) return nullptr;
    // Shared::ToVarObj() sets a flag to true if the message leaves it out. Clear such flags, so that
    // CreateVarObjToProto() leaves them out too.
    if (!variable.has_btoownerclient()) record->ToOwnerClient.reset();
    if (!variable.has_btootherclient()) record->ToOtherClient.reset();
    if (!variable.has_btodb()) record->ToDb.reset();
    return record;
}

std::shared_ptr<VarPool> ToVarPool(const Proto::MsgVarPool& pool) {
    if (!IsPresent(pool)) return nullptr;
    auto record = std::make_shared<VarPool>();
    record->ForceAll = pool.bforceall();
    record->DelVars.assign(pool.arrdelvars().begin(), pool.arrdelvars().end());
    for (const auto& [name, variable] : pool.mapallvars()) record->AllVars[name] = ToVarObj(variable);
    return record;
}

std::shared_ptr<ObjectInfo> ToObject(const Proto::MsgGameObjectBase& object) {
    if (!IsPresent(object)) return nullptr;
    auto info = std::make_shared<ObjectInfo>();
    info->InstanceId = object.instanceid().nid();
    if (object.has_strname()) info->Name = object.strname();
    info->Pool = ToVarPool(object.varpool());
    return info;
}

std::shared_ptr<MapObjectInfo> ToMapObject(const Proto::MsgGameMapObject& object) {
    if (!IsPresent(object)) return nullptr;
    auto info = std::make_shared<MapObjectInfo>();
    info->Object = ToObject(object.msgobject());
    info->TransInfo = ToTransformInfo(object.msgposdir());
    for (const auto& part : object.msgsubposdirs()) {
        info->SubTransInfo.Set(part.bodypart(), ToTransformInfo(part.msgposdir()));
    }
    info->WorldId = object.msgworldid().nid();
    info->SpaceId = object.msgspaceid().nid();
    return info;
}

std::shared_ptr<CharInfo> ToChar(const Proto::MsgChar& character) {
    if (!IsPresent(character)) return nullptr;
    auto info = std::make_shared<CharInfo>();
    CopyChar(character, *info);
    return info;
}

void CopyChar(const Proto::MsgChar& character, CharInfo& target) {
    if (!IsPresent(character)) return;
    target.MapObj = ToMapObject(character.msgmapobj());
    target.Gender = character.egender();
    target.StaticId.reset();
    if (character.has_staticid()) target.StaticId = character.staticid();
    target.clientFunctions.clear();
    for (const auto& function : character.msgclientfunctions()) {
        target.clientFunctions.push_back(ToClientFunction(function));
    }
}

std::shared_ptr<PlayerInfo> ToPlayer(const Proto::MsgPlayer& player) {
    if (!IsPresent(player)) return nullptr;
    auto info = std::make_shared<PlayerInfo>();
    info->userId = player.nuserid();
    info->Char = ToChar(player.msgchar());
    info->headIcon = player.strheadicon();
    info->nAppealNO = player.nappealno();
    // The next six fields stay empty if the message leaves them out. All others get a default value then.
    if (player.has_nsitno()) info->nSitNO = player.nsitno();
    if (player.has_clitype()) info->CliType = player.clitype();
    if (player.has_facemodeid()) info->faceModeId = player.facemodeid();
    if (player.has_strsurfaceex()) info->strSurfaceEx = player.strsurfaceex();
    if (player.has_equipment()) info->equipment = player.equipment();
    if (player.has_facesversion()) info->facesVersion = player.facesversion();
    info->facesToken = player.facetoken();
    info->roleConfigs = ToRoleConfigs(player.msgroleconfigs());
    InitBindInfo(*info, player);
    return info;
}

void InitBindInfo(PlayerInfo& target, const Proto::MsgPlayer& player) {
    const Proto::MsgChar& character = player.msgchar();
    if (!IsPresent(character) || !target.Char) return;
    if (character.has_bbind()) target.Char->IsBindVehicle = character.bbind();
    target.Char->BindInfo = ConvertToBindInfo(character.msgbind());
}

std::shared_ptr<VehicleBindInfo> ConvertToBindInfo(const Proto::MsgBind& bind) {
    if (!IsPresent(bind)) return nullptr;
    return std::make_shared<VehicleBindInfo>(bind.msgbindid().nid(),
                                             ToTransformInfo(bind.msgrelativeposdir()));
}

std::shared_ptr<RoleConfigs> ToRoleConfigs(const Proto::MsgRoleConfigs& configs) {
    if (!IsPresent(configs)) return nullptr;
    auto record = std::make_shared<RoleConfigs>();
    auto& list = record->mapConfigs.emplace();
    for (const auto& config : configs.mapconfigs()) list.push_back({config.id(), config.key(), config.val()});
    record->arrDelConfigs.emplace(configs.arrdelconfigs().begin(), configs.arrdelconfigs().end());
    return record;
}

std::shared_ptr<NpcInfo> ToNpc(const Proto::MsgNpc& npc) {
    return RefreshNpcData(npc, std::make_shared<NpcInfo>());
}

std::shared_ptr<NpcInfo> RefreshNpcData(const Proto::MsgNpc& npc, const std::shared_ptr<NpcInfo>& info) {
    if (!IsPresent(npc) || !info) return nullptr;
    if (!info->Char) {
        info->Char = ToChar(npc.msgchar());
    } else {
        CopyChar(npc.msgchar(), *info->Char);
    }
    info->OwnerId = npc.ownerid().nid();
    return info;
}

std::shared_ptr<Area> ToArea(const Proto::MsgArea& area) {
    return IsPresent(area) ? std::make_shared<Area>(area.nareaid(), ToVarPool(area.msgvarpool())) : nullptr;
}

std::shared_ptr<Currency> ToCurrency(const Proto::MsgCurrency& currency) {
    const auto record = Shared::ToCurrency(currency);
    return record ? BasicTypeConvert::ToCurrency(*record) : nullptr;
}

std::shared_ptr<PackItem> ToPackItem(const Proto::MsgPackItem& item) {
    if (!IsPresent(item)) return nullptr;
    auto record = std::make_shared<PackItem>();
    record->nStaticId = item.nstaticid();
    record->nId = item.nid();
    record->nNum = item.nnum();
    record->nPos = item.npos();
    record->nNew = item.nnew();
    record->limitTime = item.nexpiretime();
    record->strAssetId = item.strassetid();
    record->strGrantId = item.strgrantid();
    record->strGoodsId = item.strgoodsid();
    // Some code reads the first field, some the second.
    record->nItemStatus = record->nItemStatusQElBase = static_cast<ItemStatus>(item.nstatus());
    record->varPool = ToVarPool(item.varpool());
    return record;
}

std::shared_ptr<PackItems> ToPackItems(const Proto::MsgPackItems& items) {
    if (!IsPresent(items)) return nullptr;
    auto record = std::make_shared<PackItems>();
    for (const auto& [id, item] : items.mappackitems()) record->mapUpdate[id] = ToPackItem(item);
    record->dels.assign(items.arrdelitems().begin(), items.arrdelitems().end());
    return record;
}

// --- Records to messages

Proto::MsgVarVector3 ToMsgVar(float x, float y, float z) {
    Proto::MsgVarVector3 vector;
    vector.set_x(x);
    vector.set_y(y);
    vector.set_z(z);
    return vector;
}

Proto::MsgPosDir ToMsgPosDir(const TransformInfo& info) {
    return GetMsgPosDir(info.Position, info.Direction);
}

Proto::MsgPosDir GetMsgPosDir(Vector3 position, Vector3 direction) {
    Proto::MsgPosDir posDir;
    *posDir.mutable_msgposition() = ToMsgVar(position.x, position.y, position.z);
    *posDir.mutable_msgdirection() = ToMsgVar(direction.x, direction.y, direction.z);
    return posDir;
}

std::optional<Proto::MsgVarAny> GetVarAnyToProto(const VarValue& value) {
    return std::visit(ToProto(), value);
}

Proto::MsgVarAny FloatToProto(float value) {
    Proto::MsgVarFloat number;
    number.set_fval(value);
    return ToVarAny(Proto::EnumVarType::Float, number);
}

Proto::MsgVarObj CreateVarObjToProto(const VarObj& variable) {
    Proto::MsgVarObj message;
    if (variable.ToOwnerClient) message.set_btoownerclient(*variable.ToOwnerClient);
    if (variable.ToOtherClient) message.set_btootherclient(*variable.ToOtherClient);
    if (variable.ToDb) message.set_btodb(*variable.ToDb);
    if (auto value = GetVarAnyToProto(variable.Var)) *message.mutable_anyvar() = std::move(*value);
    return message;
}

Proto::MsgVarPool CreateVarPoolToProto(const VarPool& pool) {
    Proto::MsgVarPool message;
    message.set_bforceall(pool.ForceAll);
    for (const std::string& name : pool.DelVars) message.add_arrdelvars(name);
    for (const auto& [name, variable] : pool.AllVars) {
        if (variable) (*message.mutable_mapallvars())[name] = CreateVarObjToProto(*variable);
    }
    return message;
}

Proto::MsgGameObjectBase CreateGameObjectBaseToProtobuf(const ObjectInfo& object, EnumGameObjectType type) {
    Proto::MsgGameObjectBase message;
    message.mutable_instanceid()->set_nid(object.InstanceId);
    message.mutable_instanceid()->set_etype(static_cast<Proto::EnumGameObjectType>(type));
    if (object.Name) message.set_strname(*object.Name);
    if (object.Pool) *message.mutable_varpool() = CreateVarPoolToProto(*object.Pool);
    return message;
}

// --- Compression

Bytes Compress(std::string_view bytes) {
    const std::string packed = engine::GZip(bytes);
    return {packed.begin(), packed.end()};
}

Bytes Decompress(std::string_view bytes) {
    const std::string unpacked = engine::GUnzip(bytes);
    return {unpacked.begin(), unpacked.end()};
}

Bytes CompressString(const Text& text) { return text && !text->empty() ? Compress(*text) : Bytes(); }

std::string DecompressString(std::string_view bytes) { return bytes.empty() ? "" : engine::GUnzip(bytes); }

}  // namespace Telvo::Zuzi::QEL::MetaCore::NetworkUtility
