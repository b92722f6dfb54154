#include "client/core/Lang.h"

#include <utility>

#include "client/backend/Deployment.h"

namespace Telvo::Zuzi::QEL::MetaCore {

namespace {

using Entry = std::pair<const char*, const char*>;

// clang-format off

#define PERMISSION_REQUEST "欧斯楚需要您授权以下权限，才能正常使用相关功能。\n\n\n"

constexpr Entry Texts[] = {
    // Updates
    {"has_update", "有新版本"},
    {"retry", "重试"},
    {"return_to_default_scene", "返回主场景"},
    {"load_complete_title", "下载完成"},
    {"laod_complete_content", "下载完成,是否现在安装?"},
    {"install", "安装"},
    {"update_error_title", "更新失败"},
    {"update_error", "更新失败"},
    {"update_error_content", "「更新失败，请重新尝试。」"},
    {"new_update_error", "无法连接到服务器，请尝试切换网络或开启系统设置内的无线数据授权."},
    {"version_info_title", "当前版本为V{0},最新版本为V{1},更新有体验更佳"},
    {"update_version_info", "当前版本为V{0},更新至V{1}"},
    {"current_version", "当前版本为:V{0}"},
    {"next_time", "下次再说"},
    {"logout_ostrel", "退出欧斯楚"},
    {"update_right_now", "立即更新"},
    // {0}: megabytes downloaded, {1}: megabytes in all, {2}: percent, {3}: megabytes per second
    {"being_update", "正在为您更新资源：<color=\"#0091FF\">{0}MB</color>/{1}MB ({2}%) 速度{3}MB/S（最小化不会中断下载）"},

    // Permissions and consent
    {"permission_title", "权限申请"},
    {"permission_nollo_micphone", PERMISSION_REQUEST "麦克风：用于唤醒语音助手诺洛，并听懂您对它说的话。"},
    {"permission_qrtc_micphone", PERMISSION_REQUEST "麦克风：用于与您身边的人和好友实时语音通话。"},
    {"permission_content", PERMISSION_REQUEST "存储：用于保存场景资源和您拍下的照片。\n设备信息：用于保障您的帐号安全。"},
    {"confirm", "确定"},
    {"cancel", "取消"},
    {"network_exception", "网络连接异常"},
    {"login_failed", "网络连接异常，请重新尝试。"},
    {"replacelogout_exception", "您的帐号在其他设备登录"},
    {"vask_protect_title", "欧斯楚服务协议和隐私政策"},
    {"vask_protect_content", "欢迎来到欧斯楚！在您开始之前，请仔细阅读《欧斯楚服务协议》和《欧斯楚隐私政策》，了解我们如何收集、使用和保护您的个人信息。\n\n为了向您提供服务，我们可能会申请存储、设备信息和麦克风权限。您可以随时在系统设置中关闭这些权限。\n\n点击“同意并继续”，即表示您已阅读并同意以上内容。"},
    {"vask_protect_content_ios", "欢迎来到欧斯楚！在您开始之前，请仔细阅读《欧斯楚服务协议》和《欧斯楚隐私政策》，了解我们如何收集、使用和保护您的个人信息。\n\n为了向您提供服务，我们可能会申请网络、相册和麦克风权限。您可以随时在“设置”中关闭这些权限。\n\n点击“同意并继续”，即表示您已阅读并同意以上内容。"},
    {"agree_continue", "同意并继续"},
    {"disagree", "不同意"},
    {"disagree_exit", "不同意并退出"},
    {"agree", "同意"},
    {"warm_prompt", "温馨提示"},
    {"error_prompt", "错误提示"},
    {"service_promt_content", "只有同意服务协议和隐私政策，我们才能为您提供服务。您的个人信息会受到严格保护，请放心使用。"},

    // Settings
    {"settings_micophone", "麦克风"},
    {"settings_voiceRange", "收听范围"},
    {"settings_course", "新手教程"},
    {"settings_protocol", "服务协议"},
    {"settings_privacy", "隐私政策"},
    {"settings_feedback", "意见反馈"},
    {"settings_accountManager", "帐号管理"},
    {"settings_exitLogin", "退出登录"},
    {"settings_exitApplication", "退出应用"},
    {"settings_upgrade", "检查更新"},
    {"settings_logoutAccount", "注销帐号"},
    {"settings_AboutUs", "关于我们"},
    {"settings_KeyboardTips", "键盘操作说明"},
    {"settings_tips", "设置"},
    {"settings_range", "{0}米"},
    {"settings_prompt_exitLogin", "确定退出登录吗?"},
    {"settings_prompt_exitApplication", "确定退出应用吗?"},
    {"settings_prompt_exitLogin_pc_vr", "退出登录后将返回登录界面，确定退出吗?"},
    {"settings_title_text", "文字"},
    {"settings_title_image_text", "图文"},

    // Sign-in
    {"login_welcome", "欢迎登录泰沃帐号"},
    {"login_tophone", "请至手机继续登录"},
    {"login_anomaly", "帐号异常"},
    {"login_pastdue", "授权已过期"},
    {"login_particulars_toomany", "您发送请求验证码的次数过多，已向您发送手机验证登录信息，请点击短信链接授权VR登录。"},
    {"login_particulars_anomaly", "已向您发送手机验证登录短信，请点击短信中的链接进行VR授权登录。"},
    {"login_particulars_pastdue", "您的登录授权已过期，请重新获取验证码并登录。"},
    {"next_btn", "下一步"},
    {"close_btn", "关闭"},

    // The assistant
    {"try_ask", "试着对我说：“诺洛诺洛，带我逛逛”"},
    {"need_nollo", "需要我时，喊一声“诺洛诺洛”，我就来啦"},
    {"nollo_cannot_answer", "这个我不知道。这里有什么、怎么玩，都可以问我"},
    {"skip_btn", "跳过"},

    // The controllers
    {"leftStick_label", "左摇杆"},
    {"rightStick_label", "右摇杆"},
    {"left_guide_title", "认识左手柄"},
    {"right_guide_title", "认识右手柄"},
    {"menu_guide_title", "认识菜单"},
    {"walk_func_label", "行走"},
    {"walk_func_explain", "推动左摇杆，朝您看的方向行走"},
    {"teleport_func_label", "瞬移"},
    {"teleport_func_explain", "向前推住右摇杆，对准想去的地方后松开"},
    {"menu_func_label", "菜单"},
    {"menu_func_explain", "按下菜单键，打开或收起主菜单"},
    {"status_run", "跑步"},
    {"status_walk", "步行"},

    // The first visit
    {"look_around", "滑动屏幕，看看四周"},
    {"move_around", "推动摇杆，四处走走"},
    {"welcome_speech_title", "欢迎来到欧斯楚"},
    {"welcome_speech", "你好，我是诺洛，很高兴在这里遇见你。先跟我学几个动作，再出发去探索吧！"},
    {"login_register_btn", "登录/注册"},
    {"guide_speech", "新的旅程就从这里开始，跟着指引走，精彩就在前方。"},
    {"guide_speech_title", "新手指引"},
    {"createname_title", "给自己起个名字"},
    {"createname_placeholder", "请输入名字"},
    {"createname_tips", "长度2-12个字，不可包含特殊符号或敏感信息"},
    {"createname_next", "下一步"},
    {"createname_privasy", "名字会展示给其他用户，请勿填写个人隐私信息"},
    {"createname_sensitiveInfo", "名字中含有敏感信息，请修改"},
    {"createname_specialChar", "名字中含有特殊符号，请修改"},
    {"createname_nameLengthNotEnough", "长度2-12个字"},
    {"choosegender_title", "选择你的形象"},
    {"choosegender_tips", "之后可以随时在形象中心更换装扮"},
    {"choosegender_girl", "女生"},
    {"choosegender_man", "男生"},
    {"choosegender_confirm", "就选它"},
    {"choosegender_auto", "随机"},

    {"voice_forbid", "系统禁言，剩余时间 {0}"},
    {"confirmBtn", "知道了"},
    {"exitBtn", "退出应用"},
    {"explore_invitation_title", "探索邀请"},
    {"explore_invitation_content", "登录后就能拥有自己的形象，结识朋友，探索更多空间。"},
    {"explore_invitation_button", "立即登录"},
    {"voice_permission", "请先在系统设置中开启麦克风权限"},

    // Collecting shells
    {"pick_shell_success", "成功拾取贝壳"},
    {"pick_once", "这枚贝壳你已经拾取过了"},
    {"first_find_vr_guest", "你发现了一枚贝壳！登录后就可以把它收进背包。"},
    {"first_find_vr", "你发现了一枚贝壳！用手柄指向它，扣动扳机即可拾取。"},
    {"first_find_mobile", "你发现了一枚贝壳！走近并点击它即可拾取。"},
    {"first_pick_up", "恭喜你收集到第一枚贝壳，继续找找其他的吧！"},
    {"pick_up", "拾取"},
    {"pick_up_tips", "已收集{0}枚贝壳"},
    {"shell_active_title", "海边寻贝"},
    {"shell_active_content", "沙滩上藏着许多贝壳，集齐后可以兑换活动礼品。"},

    // A taxi ride
    {"texi_go_on_text", "是否乘坐塔苏疾行？"},
    {"texi_go_off_text", "塔苏疾行正在行驶，确定现在下车吗？"},
    {"texi_go_off_cancel", "继续乘坐"},
    {"texi_go_off_confirm", "下车"},

    // A headset promotion
    {"nolloheadset_welcome", "体验诺洛头显，以全新视角走进欧斯楚世界。"},
    {"nolloheadset_welcomeTitle", "诺洛头显体验馆"},
    {"nolloheadset_welcomeconfirm", "开始体验"},
    {"nolloheadset_bubble", "点击展台上的头显，了解更多"},
    {"nolloheadset_bubbletitle", "诺洛头显"},
    {"nolloheadset_chargeoverTitle", "领取成功"},
    {"nolloheadset_chargeover", "优惠券已放入您的帐号，请在有效期内使用。"},
    {"nolloheadset_chargeerror", "领取失败，请稍后重试"},

    // Red envelopes
    {"redenvelop_getredsuctitle", "恭喜您"},
    {"redenvelop_getredsucinfo", "红包优惠券已放入您的帐号"},
    {"redenvelop_getrederrortitle", "很遗憾"},
    {"redenvelop_getrederrorinfo", "红包已经被抢光了，下次早点来"},

    // While a scene loads
    {"carouse_guide_text_1", "欢迎来到欧斯楚世界，在这里认识新朋友，一起探索、聊天和创作。"},
    {"carouse_guide_text_2", "与他人实时语音通话、探访他人空间、一起拍照，乘车游览欧斯楚世界的城市风光。"},
    {"carouse_guide_text_3", "试试语音助手和地图导航，找找藏在世界里的小惊喜。"},
    {"carouse_guide_text_4", "参加线上活动和会议，与好友私聊，在广阔的地图上发现有趣的互动空间。"},
};

// "@" is replaced by the deployment's support e-mail address.
constexpr Entry ErrorTexts[] = {
    {"LoginErrorTips", "登录异常，请稍后重试或联系@处理。"},
    {"CreateNameErrorTips", "创建名称异常，请稍后重试或联系@处理。"},
    {"ChangeRoleErrorTips", "保存角色异常，请稍后重试或联系@处理。"},
    {"ChangeNameErrorTips", "修改名称异常，请稍后重试或联系@处理。"},
    {"NameIllegalTips", "非法字符"},
    {"CreateNameTips", "支持1-15个数字或中英文字符"},
    {"Login_NameTooLong", "您输入的用户名/手机号过长"},
    {"Login_Forbid", "因系统检测到违规行为，您当前帐号已被锁定，可联系@进行申诉"},
    {"Login_PassErr", "您输入的帐号或密码不正确"},
    {"Login_CommonError", "登录服务异常，请稍后重试或联系@处理。"},
    {"Login_UserName", "您输入的用户名/手机号格式错误，请修改后重试"},
    {"Login_DENY_IP", "帐号异常，请联系@处理"},
    {"Login_DENY_USERID", "帐号异常，请联系@处理"},
    {"Login_DENY_HWID", "帐号异常，请联系@处理"},
    {"Char_Add_NameErr", "当前角色名不可用，请修改后重试"},
    {"Char_Add_NameRepeat", "角色名重复，请修改后重试"},
    {"Char_Add_NumLmt", "角色数量已达上限"},
    {"Char_Add_SexErr", "请选择您的角色性别"},
};

// clang-format on

}  // namespace

const Lang& Lang::Instance() {
    // Never destroyed, so that the texts are available until the process ends.
    static const Lang* const lang = new Lang;
    return *lang;
}

Lang::Lang() {
    for (const auto& [name, text] : Texts) langs.Set(name, text);

    // "@" in the error texts stands for the support e-mail address, with a space on each side.
    const std::string mailbox = " " + Deployment::Read().supportMailbox + " ";
    for (const auto& [name, text] : ErrorTexts) {
        error_langs.Set(name, engine::ReplaceAll(text, "@", mailbox));
    }
}

}  // namespace Telvo::Zuzi::QEL::MetaCore
