#pragma once

#include <string_view>

namespace Telvo::Zuzi::QEL::World::Protocol::Defines {

/// Names of variables that the servers replicate. The client itself uses only a few of them, the others are
/// for downloaded modules.
struct NetworkObjectParamsKey {
    using Key = std::string_view;

    static constexpr Key ObjectScale = "usr.scale";
    static constexpr Key PlayerSpeed = "usr.speed";
    static constexpr Key PlayerMoveType = "usr.move.type";
    static constexpr Key Switch = "usr.switch";
    static constexpr Key Pause = "usr.pause";
    static constexpr Key VideoName = "usr.video.name";
    static constexpr Key VideoStatus = "usr.video.status";
    static constexpr Key VideoStartTime = "start_time";
    static constexpr Key VideoStartPos = "start_pos";
    static constexpr Key PPTName = "usr.ppt.name";
    static constexpr Key PPTStatus = "usr.ppt.status";
    static constexpr Key PPTCurPage = "cur_page";
    static constexpr Key PPTStartTime = "start_time";
    static constexpr Key AnimationName = "usr.animation.name";
    static constexpr Key AnimationStartTime = "usr.animation.start_time";
    static constexpr Key PlayerCG = "usr.playerCG";
    static constexpr Key ForbidCnt = "user.forbidchat.cur_cnt";
    static constexpr Key ForbidTime = "user.forbidchat.unforbid_time";
    static constexpr Key canPick = "usr.can_pick";
    static constexpr Key MediaType = "usr.media.type";
    static constexpr Key MediaName = "usr.media.name";
    static constexpr Key MediaUri = "usr.media.uri";
    static constexpr Key MediaStartTime = "usr.media.start_time";
    static constexpr Key MediaStartPos = "usr.media.start_pos";
    static constexpr Key AllowTime = "usr.url.allowTime";
    static constexpr Key PTS = "usr.sceneani.params";
    static constexpr Key TransPlatformAvailable = "trans_platform_available";
    static constexpr Key TransDestSpaceId = "trans_dest_spaceId";
    static constexpr Key TransPopAgreement = "trans_pop_agreement";
    static constexpr Key Poster = "usr.url.develop_haibao_url";
    static constexpr Key Vote = "usr.url.develop_vote_id";
    static constexpr Key Meeting = "trans_meeting";
    static constexpr Key PopoutUrl = "usr.url.2dwebpage";
    static constexpr Key ShapeShiftAvatarID = "usr.shape_shift.avatar_id";
    static constexpr Key ShapeShiftParam = "usr.shape_shift.param";
    static constexpr Key PlayerAllGearsStatus = "player_all_gears_status";
    static constexpr Key BasicState = "usr.basic_state";
    static constexpr Key NpcInteractDistance = "npc.interaction_distance";
    static constexpr Key NpcInteractAngle = "npc.interaction_angle";
    static constexpr Key DefaultAvatarAnimation = "usr.default_avatar_animation";
    static constexpr Key AvatarAnimation = "usr.avatar_animation";
    static constexpr Key PlayingAnimationId = "usr.playing_animation.id";
    static constexpr Key PlayingAnimationTime = "usr.playing_animation.time";
    static constexpr Key PlayerCopyId = "player.personal_copy.all_list";
};

}  // namespace Telvo::Zuzi::QEL::World::Protocol::Defines
