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

/// Converts object messages of the world protocol to the structs of client/core and back, compresses data,
/// and copies structs to and from bytes.
///
/// Functions that return a pointer return null if the message's field is missing. They recognise a missing
/// field by its address, so pass the reference that the getter returns, not a copy.
namespace Telvo::Zuzi::QEL::MetaCore::NetworkUtility {

namespace Proto = QELBase::Proto::GameObject;
using Bytes = std::vector<uint8_t>;
using Defines::VarValue;
using engine::Vector3;

/// Copies `data` to `player` and requests its avatar. Calls `OnInitComplete` once, when the avatar is there
/// or can't be created; that may be before this function returns. Implemented in objects/InitPlayer.cpp.
void InitPlayer(const std::shared_ptr<NetworkPlayer>& player,
                const std::shared_ptr<Defines::PlayerInfo>& data, std::function<void()> OnInitComplete);

// --- Messages to records

/// Converts any vector. The next two functions do the same; their names only tell readers what the vector is.
/// A direction has Euler angles in degrees.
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
/// Copies `character` to the existing struct `target`. Does nothing if the field `character` is missing in
/// the message that contains it.
void CopyChar(const Proto::MsgChar& character, CharInfo& target);
std::shared_ptr<PlayerInfo> ToPlayer(const Proto::MsgPlayer& player);
/// Copies the player's vehicle, if any, from the message to `target`.
void InitBindInfo(PlayerInfo& target, const Proto::MsgPlayer& player);
std::shared_ptr<VehicleBindInfo> ConvertToBindInfo(const Proto::MsgBind& bind);
std::shared_ptr<RoleConfigs> ToRoleConfigs(const Proto::MsgRoleConfigs& configs);
std::shared_ptr<NpcInfo> ToNpc(const Proto::MsgNpc& npc);
/// Copies the message to `info` and returns `info`. Returns null if one of them is missing.
std::shared_ptr<NpcInfo> RefreshNpcData(const Proto::MsgNpc& npc, const std::shared_ptr<NpcInfo>& info);
std::shared_ptr<Area> ToArea(const Proto::MsgArea& area);
std::shared_ptr<Currency> ToCurrency(const Proto::MsgCurrency& currency);
std::shared_ptr<PackItem> ToPackItem(const Proto::MsgPackItem& item);
std::shared_ptr<PackItems> ToPackItems(const Proto::MsgPackItems& items);

// --- Records to messages

Proto::MsgVarVector3 ToMsgVar(float x, float y, float z);
Proto::MsgPosDir ToMsgPosDir(const TransformInfo& info);
/// `direction`: Euler angles in degrees.
Proto::MsgPosDir GetMsgPosDir(Vector3 position, Vector3 direction);
/// Converts a value for a message to the server. Returns std::nullopt if there is no value, and for tables
/// and doubles, which the servers don't accept from clients.
std::optional<Proto::MsgVarAny> GetVarAnyToProto(const VarValue& value);
Proto::MsgVarAny FloatToProto(float value);
/// Converts a float. This is a template so that it accepts only `float`: integers have to use the function
/// above, instead of being converted to float.
template <std::same_as<float> T>
Proto::MsgVarAny GetVarAnyToProto(T value) {
    return FloatToProto(value);
}
Proto::MsgVarObj CreateVarObjToProto(const VarObj& variable);
Proto::MsgVarPool CreateVarPoolToProto(const VarPool& pool);
Proto::MsgGameObjectBase CreateGameObjectBaseToProtobuf(const ObjectInfo& object, EnumGameObjectType type);

// --- Compression with gzip. Invalid compressed data throws a CryptoError

Bytes Compress(std::string_view bytes);
Bytes Decompress(std::string_view bytes);
/// Returns an empty array if the text is absent or empty.
Bytes CompressString(const Text& text);
std::string DecompressString(std::string_view bytes);

// --- Trivially copyable structs as bytes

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
/// Reads the T that begins at `startIndex`. Returns std::nullopt if fewer than sizeof(T) bytes follow.
template <FixedLayout T>
std::optional<T> ByteToStruct(const Bytes& bytes, int32_t startIndex = 0) {
    const bool isInRange = startIndex >= 0 && size_t(startIndex) + sizeof(T) <= bytes.size();
    if (!isInRange) return {};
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
