#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "client/protocol/world_game_object.pb.h"
#include "client/world/replica/NpcInfo.h"
#include "client/world/replica/PlayerInfo.h"

/// Converts the object messages of the world protocol to the client's records. The records are new, and
/// independent of the messages.
///
/// If a part of a message is missing, its record is null. The getter of a missing part returns a shared
/// default object, which the functions recognise by its address. So pass the getter's result directly, not a
/// copy:
///
///     record->EnterArea = ToArea(message.msgenterarea());
///
/// The functions throw an InvalidArgumentError if a required part of the message is missing: an object's id,
/// the id of the vehicle that a character is on, or the inner message with the general data of a space,
/// player or NPC. They also throw it if a position or direction isn't finite.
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
/// Converts a variable's value. Tables and pairs nested deeper than 100 levels become `std::monostate`.
Defines::VarValue ToObject(const GameObject::MsgVarAny& source);
std::shared_ptr<Defines::VarTable> ToTable(const GameObject::MsgVarTable& source);

/// Returns JSON such as {"AllVars":{"a":"x","n":5},"DelVars":["d"]}. Leaves out variables that have no value,
/// and those whose value is a table or a pair.
std::string VarsToJson(const Defines::VarPool::VarMap& AllVars, const std::vector<std::string>& DelVars);
/// Returns the text variable `key`; empty if the variable is missing, removed or not a text.
std::string GetNetMsgVar(const Defines::MapObjectInfo& mapInfo, std::string_view key);

engine::Vector3 ToVector(const GameObject::MsgVarVector3& source);
/// Converts a position and a direction. If one of them is missing, it becomes zero.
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
