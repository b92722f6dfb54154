#pragma once

#include <cstring>
#include <functional>
#include <optional>
#include <string_view>
#include <type_traits>

#include "client/core/SessionRecords.h"
#include "client/protocol/world_game_object.pb.h"

namespace Telvo::Zuzi::QEL::MetaCore {
class NetworkPlayer;
}

/// Between the object messages of the world protocol and the core's records; compression; records as bytes.
///
/// A part that a message lacks becomes none: hand it on as the message's getter answers it.
namespace Telvo::Zuzi::QEL::MetaCore::NetworkUtility {

namespace Proto = QELBase::Proto::GameObject;
using Bytes = std::vector<uint8_t>;
using Defines::VarValue;
using engine::Vector3;

/// Fills a player from its record and has its avatar made. `OnInitComplete` comes once, now or later, also
/// when there is no avatar in the end. Stands with the players, in objects/InitPlayer.cpp.
void InitPlayer(const std::shared_ptr<NetworkPlayer>& player,
                const std::shared_ptr<Defines::PlayerInfo>& data, std::function<void()> OnInitComplete);

// --- Reading

/// Also for positions and for angles in degrees.
Vector3 ToVector3(const Proto::MsgVarVector3& vector);
inline Vector3 ToPosition(const Proto::MsgVarVector3& vector) { return ToVector3(vector); }
inline Vector3 ToDirection(const Proto::MsgVarVector3& vector) { return ToVector3(vector); }

VarValue ToObject(const Proto::MsgVarAny& value);
std::shared_ptr<VarTable> ToTable(const Proto::MsgVarTable& table);
std::shared_ptr<VarObj> ToVarObj(const Proto::MsgVarObj& variable);
std::shared_ptr<VarPool> ToVarPool(const Proto::MsgVarPool& pool);

std::shared_ptr<ObjectInfo> ToObject(const Proto::MsgGameObjectBase& object);
std::shared_ptr<TransformInfo> ToTransformInfo(const Proto::MsgPosDir& posDir);
std::shared_ptr<MapObjectInfo> ToMapObject(const Proto::MsgGameMapObject& object);
std::shared_ptr<CharInfo> ToChar(const Proto::MsgChar& character);
/// Into a record that is there; a missing message changes nothing.
void CopyChar(const Proto::MsgChar& character, CharInfo& target);
std::shared_ptr<PlayerInfo> ToPlayer(const Proto::MsgPlayer& player);
/// The vehicle that the player rides, out of its message.
void InitBindInfo(PlayerInfo& target, const Proto::MsgPlayer& player);
std::shared_ptr<VehicleBindInfo> ConvertToBindInfo(const Proto::MsgBind& bind);
std::shared_ptr<RoleConfigs> ToRoleConfigs(const Proto::MsgRoleConfigs& configs);
std::shared_ptr<NpcInfo> ToNpc(const Proto::MsgNpc& npc);
/// Returns `info`; none for a missing message.
std::shared_ptr<NpcInfo> RefreshNpcData(const Proto::MsgNpc& npc, const std::shared_ptr<NpcInfo>& info);
std::shared_ptr<Area> ToArea(const Proto::MsgArea& area);
std::shared_ptr<Currency> ToCurrency(const Proto::MsgCurrency& currency);
std::shared_ptr<PackItem> ToPackItem(const Proto::MsgPackItem& item);
std::shared_ptr<PackItems> ToPackItems(const Proto::MsgPackItems& items);

// --- Writing

Proto::MsgVarVector3 ToMsgVar(float x, float y, float z);
Proto::MsgPosDir ToMsgPosDir(const TransformInfo& info);
Proto::MsgPosDir GetMsgPosDir(Vector3 position, Vector3 direction);
/// None for no value, a table, and a 64-bit float: the servers take none of them from a client.
std::optional<Proto::MsgVarAny> GetVarAnyToProto(const VarValue& value);
Proto::MsgVarAny FloatToProto(float value);
/// A template, so that whole numbers don't come here.
template <std::same_as<float> T>
Proto::MsgVarAny GetVarAnyToProto(T value) {
    return FloatToProto(value);
}
Proto::MsgVarObj CreateVarObjToProto(const VarObj& variable);
Proto::MsgVarPool CreateVarPoolToProto(const VarPool& pool);
Proto::MsgGameObjectBase CreateGameObjectBaseToProtobuf(const ObjectInfo& object, EnumGameObjectType type);

// --- Compression (GZip). Throws a CryptoError for what can't be unpacked.

Bytes Compress(std::string_view bytes);
Bytes Decompress(std::string_view bytes);
/// Nothing at all for no text.
Bytes CompressString(const Text& text);
std::string DecompressString(std::string_view bytes);

// --- Records of fixed layout, byte for byte

template <typename T>
concept FixedLayout = std::is_trivially_copyable_v<T> && !std::is_pointer_v<T>;

template <FixedLayout T>
constexpr int32_t SizeOfStruct() {
    return sizeof(T);
}
template <FixedLayout T>
constexpr int32_t SizeOfStruct(const T&) {
    return sizeof(T);
}
/// None when `bytes` has fewer than a record's from `startIndex` on.
template <FixedLayout T>
std::optional<T> ByteToStruct(const Bytes& bytes, int32_t startIndex = 0) {
    if (startIndex < 0 || bytes.size() < sizeof(T) || bytes.size() - sizeof(T) < size_t(startIndex))
        return {};
    T value;
    std::memcpy(&value, bytes.data() + startIndex, sizeof(T));
    return value;
}
template <FixedLayout T>
Bytes StructToBytes(const T& value) {
    Bytes bytes(sizeof(T));
    std::memcpy(bytes.data(), &value, sizeof(T));
    return bytes;
}

}  // namespace Telvo::Zuzi::QEL::MetaCore::NetworkUtility
