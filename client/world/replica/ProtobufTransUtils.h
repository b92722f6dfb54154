#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "client/protocol/world_game_object.pb.h"
#include "client/world/replica/NpcInfo.h"
#include "client/world/replica/PlayerInfo.h"

/// From the object messages of the world protocol to the client's records, which are new and keep nothing of
/// the message.
///
/// A part that a message lacks becomes none: hand it on as the message's getter answers it.
///
///     record->EnterArea = ToArea(message.msgenterarea());
///
/// Throws InvalidArgumentError when a record can't do without the part: an object without an id, a character
/// that is no object, a space without a header, a bind without a vehicle; and for a place or direction whose
/// numbers aren't finite.
namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils {

namespace GameObject = QELBase::Proto::GameObject;
namespace Defines = Protocol::Defines;

std::shared_ptr<Defines::WorldInfo> ToWorld(const GameObject::MsgWorld& source);
std::shared_ptr<Defines::SpaceInfo> ToSpace(const GameObject::MsgWorldSpace& source);
std::shared_ptr<Defines::Area> ToArea(const GameObject::MsgArea& source);
std::shared_ptr<Defines::PlayerInfo> ToPlayer(const GameObject::MsgPlayer& source);
std::shared_ptr<Defines::NpcInfo> ToNpc(const GameObject::MsgNpc& source);

std::shared_ptr<Defines::VarPool> ToVarPool(const GameObject::MsgVarPool& source);
std::shared_ptr<Defines::VarObj> ToVarObj(const GameObject::MsgVarObj& source);
/// Tables and pairs may nest a hundred levels deep; what lies deeper has no value.
Defines::VarValue ToObject(const GameObject::MsgVarAny& source);
std::shared_ptr<Defines::VarTable> ToTable(const GameObject::MsgVarTable& source);

/// {"AllVars":{"a":"x","n":5},"DelVars":["d"]}; variables without a value, tables and pairs are left out.
std::string VarsToJson(const Defines::VarPool::VarMap& AllVars, const std::vector<std::string>& DelVars);
/// Of a text variable; empty when it is absent, removed or of another kind.
std::string GetNetMsgVar(const Defines::MapObjectInfo& mapInfo, std::string_view key);

engine::Vector3 ToVector(const GameObject::MsgVarVector3& source);
/// A missing vector is zero.
std::shared_ptr<Defines::TransformInfo> ToTransformInfo(const GameObject::MsgPosDir& source);
std::shared_ptr<Defines::TransformInfo> ToTransformInfo(engine::Vector3 direction, engine::Vector3 position);

std::shared_ptr<Defines::RoleConfigs> ToRoleConfigs(const GameObject::MsgRoleConfigs& source);
std::shared_ptr<Defines::Currency> ToCurrency(const GameObject::MsgCurrency& source);
std::shared_ptr<Defines::PackItems> ToPackItems(const GameObject::MsgPackItems& source);
std::shared_ptr<Defines::PackItem> ToPackItem(const GameObject::MsgPackItem& source);
std::shared_ptr<Defines::Task> ToTask(const GameObject::MsgTask& source);
std::shared_ptr<Defines::TaskDoing> ToTaskDoing(const GameObject::MsgTaskDoing& source);
std::shared_ptr<Defines::Activity> ToActivity(const GameObject::MsgTaskActivity& source);
std::shared_ptr<Defines::ActivityDoing> ToActivityDoing(const GameObject::MsgTaskActivityDoing& source);

}  // namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils
