#include "client/world/replica/ProtobufTransUtils.h"

#include <cmath>
#include <limits>

#include "client/world/replica/MessageHelpers.h"
#include "client/world/replica/NetworkObjectParamsKey.h"
#include "engine/base/JsonData.h"

namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils {

using namespace Defines;
using engine::Vector3;

namespace {

// ToObject() fills in the members of ObjectInfo, ToMapObject() those of MapObjectInfo, and ToChar() those of
// CharInfo. ToChar() calls ToMapObject(), which calls ToObject().

/// Creates a record of the class T, and fills the members that it inherits from ObjectInfo.
template <typename T>
std::shared_ptr<T> ToObject(const GameObject::MsgGameObjectBase& source) {
    if (!IsPresent(source)) return nullptr;
    auto object = std::make_shared<T>();
    object->Id = RequirePresent(source.instanceid()).nid();
    if (source.has_strname()) object->Name = source.strname();
    object->Pool = ToVarPool(source.varpool());
    return object;
}

/// Creates a record of the class T, and fills the members that it inherits from MapObjectInfo.
template <typename T>
std::shared_ptr<T> ToMapObject(const GameObject::MsgGameMapObject& source) {
    auto object = ToObject<T>(RequirePresent(source.msgobject()));
    object->EAction = static_cast<EWalkAction>(source.eaction());
    object->TransInfo = ToTransformInfo(source.msgposdir());
    // The poses of body parts.
    for (const auto& pose : source.msgsubposdirs()) {
        object->SubTransInfo.Set(pose.bodypart(), ToTransformInfo(pose.msgposdir()));
    }
    object->WorldId = source.msgworldid().nid();
    object->SpaceId = source.msgspaceid().nid();
    return object;
}

std::shared_ptr<ClientFunction> ToClientFunction(const GameObject::MsgClientFunction& source) {
    auto function = std::make_shared<ClientFunction>();
    function->Name = source.strname();
    function->Desc = source.strdesc();
    function->Type = source.strtype();
    function->TriggerType = source.strtriggertype();
    function->TriggerParam = source.strtriggerparam();
    function->Action = source.straction();
    function->ActionParam = source.stractionparam();
    function->WhiteList = source.strwhitelist();
    function->Param = source.strparam();
    function->ShowParams = source.strshowparams();
    return function;
}

/// Creates a record of the class T (a player or NPC), and fills the members that it inherits from CharInfo.
template <typename T>
std::shared_ptr<T> ToChar(const GameObject::MsgChar& source) {
    auto character = ToMapObject<T>(RequirePresent(source.msgmapobj()));
    character->Gender = source.egender();
    if (source.has_staticid()) character->StaticId = source.staticid();
    auto& functions = character->ClientFunctions.emplace();
    for (const auto& function : source.msgclientfunctions()) functions.push_back(ToClientFunction(function));
    return character;
}

/// Sets the members of `player` that describe the player's personal copy of a space. `list` is a JSON array
/// of copies, but only the first one is used.
void ReadPersonalCopy(PlayerInfo& player, const std::string& list) {
    using engine::JsonData;
    const JsonData copies = JsonData::Parse(list);
    if (!copies.IsArray() || copies.Count() == 0) return;

    // Downloaded modules recognise a missing id by this value. As uint64_t, it has only the highest bit set.
    constexpr int64_t NoId = std::numeric_limits<int64_t>::min();
    const JsonData& firstCopy = copies.Elements().front();
    player.SelfCopyId = static_cast<uint64_t>(firstCopy.GetValue("copy_id", NoId));
    player.SelfSpaceId = static_cast<uint64_t>(firstCopy.GetValue("space_id", NoId));
    player.SelfCopyName = firstCopy.GetValue("copy_name", "");
}

/// Sets the members of `player` that the server sends as variables, such as the avatar and the animations.
void ReadVariables(PlayerInfo& player) {
    using Key = NetworkObjectParamsKey;
    const VarPool& pool = *player.Pool;
    player.Transfiguration = PlayerInfo::ReadTransfiguration(pool).value_or("");
    player.PlayerAllGears = VarText(pool.GetVar(Key::PlayerAllGearsStatus));
    player.Basicstate = VarText(pool.GetVar(Key::BasicState));
    // GetNetMsgVar() returns an empty text if the server has removed an animation. VarText() wouldn't.
    player.DefaultAvatarAnimation = GetNetMsgVar(player, Key::DefaultAvatarAnimation);
    player.AvatarAnimation = GetNetMsgVar(player, Key::AvatarAnimation);
    player.PlayingAnimationId = GetNetMsgVar(player, Key::PlayingAnimationId);
    player.PlayingAnimationTime = GetNetMsgVar(player, Key::PlayingAnimationTime);

    // The player's personal copies of spaces are a JSON array. If it's damaged, still read the player's other
    // data.
    const std::string personalCopies = VarText(pool.GetVar(Key::PlayerCopyId));
    if (!personalCopies.empty()) CatchAndLog([&] { ReadPersonalCopy(player, personalCopies); });
}

/// Converts the vehicle that a character is on. Returns null if there is none.
std::shared_ptr<VehicleBindInfo> ToBindInfo(const GameObject::MsgBind& source) {
    if (!IsPresent(source)) return nullptr;
    return std::make_shared<VehicleBindInfo>(RequirePresent(source.msgbindid()).nid(),
                                             ToTransformInfo(source.msgrelativeposdir()));
}

/// Converts each message of a list to a record with `convert`.
template <typename Record, typename Messages, typename Convert>
std::vector<std::shared_ptr<Record>> ToList(const Messages& messages, Convert convert) {
    std::vector<std::shared_ptr<Record>> list;
    list.reserve(messages.size());
    for (const auto& message : messages) list.push_back(convert(message));
    return list;
}

/// Copies a list or map of numbers from a message to a standard container.
template <typename To, typename From>
void Copy(To& to, const From& from) {
    to = To(from.begin(), from.end());
}

}  // namespace

std::shared_ptr<WorldInfo> ToWorld(const GameObject::MsgWorld& source) {
    return ToObject<WorldInfo>(source.msgobject());
}

std::shared_ptr<SpaceInfo> ToSpace(const GameObject::MsgWorldSpace& source) {
    if (!IsPresent(source)) return nullptr;
    auto space = ToObject<SpaceInfo>(RequirePresent(source.msgobject()));
    space->WorldId = source.msgworldid().nid();
    space->CopyId = source.ncopyid();
    return space;
}

std::shared_ptr<Area> ToArea(const GameObject::MsgArea& source) {
    if (!IsPresent(source)) return nullptr;
    return std::make_shared<Area>(source.nareaid(), ToVarPool(source.msgvarpool()));
}

std::shared_ptr<PlayerInfo> ToPlayer(const GameObject::MsgPlayer& source) {
    if (!IsPresent(source)) return nullptr;
    const GameObject::MsgChar& character = RequirePresent(source.msgchar());
    auto player = ToChar<PlayerInfo>(character);
    player->UserId = source.nuserid();
    player->AppealNO = source.nappealno();
    player->HeadIcon = source.strheadicon();
    // The message may be an update that contains only what has changed. An empty member means "unchanged"
    // then, but 0 would be a new value.
    if (source.has_nsitno()) player->SitNO = source.nsitno();
    if (source.has_clitype()) player->CliType = source.clitype();
    if (source.has_facemodeid()) player->FaceModeId = source.facemodeid();
    if (source.has_facesversion()) player->FacesVersion = source.facesversion();
    player->SurfaceEx = source.strsurfaceex();
    player->Equipment = source.equipment();
    player->FacesToken = source.facetoken();
    player->RoleConfigs = ToRoleConfigs(source.msgroleconfigs());
    if (player->Pool) ReadVariables(*player);
    for (const auto& [id, currency] : source.mapcurrency()) {
        player->Currency.emplace(id, ToCurrency(currency));
    }
    player->PackItems = ToPackItems(source.msgpackitems());
    player->Task = ToTask(source.msgtask());
    player->Activity = ToActivity(source.msgtaskactivity());
    player->IsBindVehicle = character.bbind();
    player->BindInfo = ToBindInfo(character.msgbind());
    return player;
}

std::shared_ptr<NpcInfo> ToNpc(const GameObject::MsgNpc& source) {
    if (!IsPresent(source)) return nullptr;
    auto npc = ToChar<NpcInfo>(RequirePresent(source.msgchar()));
    npc->OwnerId = source.ownerid().nid();
    return npc;
}

Vector3 ToVector(const GameObject::MsgVarVector3& source) {
    const Vector3 vector{source.x(), source.y(), source.z()};
    // If one of the three numbers is infinite or NaN, the length is too.
    const bool isFinite = std::isfinite(vector.SquaredLength());
    if (!isFinite) throw engine::InvalidArgumentError("A position contains a number that is infinite or NaN");
    return vector;
}

std::shared_ptr<TransformInfo> ToTransformInfo(const GameObject::MsgPosDir& source) {
    if (!IsPresent(source)) return nullptr;
    return ToTransformInfo(ToVector(source.msgdirection()), ToVector(source.msgposition()));
}

std::shared_ptr<TransformInfo> ToTransformInfo(Vector3 direction, Vector3 position) {
    return std::make_shared<TransformInfo>(position, direction);
}

/// Converts the changed and removed settings of a character.
std::shared_ptr<RoleConfigs> ToRoleConfigs(const GameObject::MsgRoleConfigs& source) {
    if (!IsPresent(source)) return nullptr;
    auto configs = std::make_shared<RoleConfigs>();
    const auto toRoleConfig = [](const GameObject::MsgRoleConfig& config) {
        return std::make_shared<RoleConfig>(config.id(), config.key(), config.val());
    };
    configs->MapConfigs = ToList<RoleConfig>(source.mapconfigs(), toRoleConfig);
    Copy(configs->ArrDelConfigs, source.arrdelconfigs());
    return configs;
}

std::shared_ptr<Currency> ToCurrency(const GameObject::MsgCurrency& source) {
    if (!IsPresent(source)) return nullptr;
    auto currency = std::make_shared<Currency>();
    currency->Id = source.nid();
    currency->Num = source.nnum();
    currency->Name = source.strname();
    currency->Des = source.strdes();
    currency->ResourceDir = source.strresourcedir();
    currency->ResourceName = source.strresourcename();
    return currency;
}

std::shared_ptr<PackItems> ToPackItems(const GameObject::MsgPackItems& source) {
    if (!IsPresent(source)) return nullptr;
    auto items = std::make_shared<PackItems>();
    for (const auto& [id, item] : source.mappackitems()) items->MapUpdate.emplace(id, ToPackItem(item));
    Copy(items->Dels, source.arrdelitems());
    return items;
}

std::shared_ptr<PackItem> ToPackItem(const GameObject::MsgPackItem& source) {
    if (!IsPresent(source)) return nullptr;
    auto item = std::make_shared<PackItem>();
    item->StaticId = source.nstaticid();
    item->Id = source.nid();
    item->Num = source.nnum();
    item->Pos = source.npos();
    item->New = source.nnew();
    item->AssetId = source.strassetid();
    item->GrantId = source.strgrantid();
    item->GoodsId = source.strgoodsid();
    item->LimitTime = source.nexpiretime();
    item->Pool = ToVarPool(source.varpool());
    item->ItemStatus = static_cast<ItemStatus>(source.nstatus());
    return item;
}

/// Converts the player's tasks: the running, finished and removed ones, and those that the player can't
/// accept again yet ("frozen").
std::shared_ptr<Task> ToTask(const GameObject::MsgTask& source) {
    if (!IsPresent(source)) return nullptr;
    auto task = std::make_shared<Task>();
    task->TaskDoings = ToList<TaskDoing>(source.arrmsgtaskdoings(), ToTaskDoing);
    Copy(task->TaskDones, source.arrmsgtaskdones());
    Copy(task->TaskDels, source.arrmsgtaskdels());
    Copy(task->TaskFrozens, source.maptaskfrozens());
    return task;
}

std::shared_ptr<TaskDoing> ToTaskDoing(const GameObject::MsgTaskDoing& source) {
    if (!IsPresent(source)) return nullptr;
    auto task = std::make_shared<TaskDoing>();
    task->TaskId = source.ntaskid();
    task->TaskStatus = static_cast<TaskStatus>(source.ntaskstatus());
    Copy(task->MapConditions, source.mapconditions());
    task->IsNew = source.bnew();
    task->ActivityId = source.activity_id();
    task->CreateTime = source.create_time();
    task->UpdateTime = source.update_time();
    return task;
}

/// Converts the player's activities: the running and removed ones, and those that the player can't accept
/// again yet ("frozen").
std::shared_ptr<Activity> ToActivity(const GameObject::MsgTaskActivity& source) {
    if (!IsPresent(source)) return nullptr;
    auto activity = std::make_shared<Activity>();
    activity->ActivityDoing = ToList<ActivityDoing>(source.arr_activity_doing(), ToActivityDoing);
    Copy(activity->ActivityDel, source.arr_activity_del());
    Copy(activity->ActivityFrozen, source.arr_activity_frozen());
    return activity;
}

std::shared_ptr<ActivityDoing> ToActivityDoing(const GameObject::MsgTaskActivityDoing& source) {
    if (!IsPresent(source)) return nullptr;
    auto activity = std::make_shared<ActivityDoing>();
    activity->Id = source.id();
    activity->CreateTime = source.create_time();
    activity->IsNew = source.is_new();
    Copy(activity->MapConditions, source.map_conditions());
    Copy(activity->MapRewards, source.map_rewards());
    return activity;
}

}  // namespace Telvo::Zuzi::QEL::World::Core::Utils::ProtobufTransUtils
