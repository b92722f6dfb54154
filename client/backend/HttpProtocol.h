#pragma once

#include <cstdint>
#include <string>

#include "client/backend/IEnvironmentManager.h"

// --- Tables of addresses. Each entry defines a function of HttpProtocol that returns an address. BASE(name,
// member): the server address in this member of EnvironmentConfig. URL(name, server, path): the address of
// `path` on this server.

#define BACKEND_BASES(BASE)                                                         \
    BASE(CUSTOM_BUSINESS_DOMAIN, bussiness_domain)                                  \
    BASE(CUSTOM_APIGATEWAY_DOMAIN, apigateway_domain)                               \
    BASE(CUSTOM_CAPABILITY_DOMAIN, meta_capability_domain)                          \
    BASE(CUSTOM_VR_SERVER_LOGIN_DOMAIN, vr_server_login_domain)                     \
    BASE(CUSTOM_VR_SERVER_ANONYMOUS_LOGIN_DOMAIN, vr_server_anonymous_login_domain) \
    BASE(CUSTOM_INTERNAL_CDN_DOMAIN, internal_cdn_domain)                           \
    BASE(S3_ENDPOINT, s3_endpoint)                                                  \
    BASE(CUSTOM_PTA_DOMAIN, pta_domain)                                             \
    BASE(VRFE_DOMAIN, vrfe_domain)                                                  \
    BASE(VR_WEB_DOMAIN, vr_web_domain)                                              \
    BASE(SHOP_DOMAIN, shop_domain)                                                  \
    BASE(PASS_LOGIN_URL, pass_login_url)

// clang-format off
#define BACKEND_URLS(URL)                                                                              \
    URL(VR_SERVER_LOGIN_URL, CUSTOM_VR_SERVER_LOGIN_DOMAIN, "/vr/account/platform/auth/v1/pass/login") \
    URL(VR_SERVER_ANONYMOUS_LOGIN_URL, CUSTOM_VR_SERVER_ANONYMOUS_LOGIN_DOMAIN,                        \
        "/vr/account/platform/auth/v1/anonymous/login")                                                \
    URL(SMSCODE_GET, CUSTOM_APIGATEWAY_DOMAIN, "/vr/account/platform/auth/v1/verification_code/get")   \
    URL(SMSCODE_VERIFY, CUSTOM_APIGATEWAY_DOMAIN,                                                      \
        "/vr/account/platform/auth/v1/verification_code/verify")                                       \
    URL(TENANT_URL, CUSTOM_APIGATEWAY_DOMAIN, "/ostrel/api/v2/vr/client/tenant/query")                 \
    URL(UNIT_TOKEN, CUSTOM_APIGATEWAY_DOMAIN, "/meta/client/api/voice/v1/ostrel/auth/create")          \
    URL(SMART_CHAT_URL, CUSTOM_APIGATEWAY_DOMAIN, "/meta/client/api/ai/v1/smart/chat")                 \
    URL(ASR_URL, CUSTOM_CAPABILITY_DOMAIN,                                                             \
        "/meta/open/api/capability/v1/task/standard/asr/submit")                                       \
    URL(ASR_REALTIME_URL, CUSTOM_CAPABILITY_DOMAIN,                                                    \
        "/meta/open/ws/capability/v1/task/realtime/asr/submit")                                        \
    URL(TTS_URL, CUSTOM_CAPABILITY_DOMAIN, "/meta/open/api/capability/v1/task/text2audio/submit")      \
    URL(FACE_URL, CUSTOM_PTA_DOMAIN, "/meta/open/api/capability/v1/task/face/skeleton/submit")         \
    URL(SHOP_ASSETS_URL, SHOP_DOMAIN, "/api/assets/list")                                              \
    URL(SHOP_ASSETS_PAGE_URL, SHOP_DOMAIN, "/api/assets/prop")                                         \
    URL(WEB_LOGIN_URL, VRFE_DOMAIN, "/app/login")                                                      \
    URL(NEWS_URL, VR_WEB_DOMAIN, "/news")

// Addresses on the server CUSTOM_BUSINESS_DOMAIN().
#define BACKEND_BUSINESS_URLS(URL)                                                              \
    URL(ACCOUNT_CANCEL, "/ostrel/api/v2/client/user/cancel")                                    \
    URL(LOGIN_CHECK, "/ostrel/api/v2/vr/client/user/info")                                      \
    URL(PROXY_DEVELOPER_URL, "/ostrel/api/v2/vr/sandbox/client/proxy")                          \
    URL(GET_AVATAR_HEADS, "/ostrel/api/v2/vr/client/avatar/query")                              \
    URL(SET_AVATAR_HEADS, "/ostrel/api/v2/vr/client/avatar/set")                                \
    URL(AVATAR_SET, "/ostrel/api/v2/vr/client/avatar/set")                                      \
    URL(POST_TTS, "/ostrel/api/v2/client/audio_text")                                           \
    URL(ONE_WORD_2_AVATAR, "/ostrel/api/v2/pta/one_word2avatar")                                \
    URL(VERSION_UPDATE, "/ostrel/api/v2/client/app/android/upgrade")                            \
    URL(INVITE_CODE_STATUS, "/ostrel/api/v2/vr/client/invite_code/status")                      \
    URL(INVITE_CODE_BIND, "/ostrel/api/v2/vr/client/invite_code/bind")                          \
    URL(DATA_UPLOAD, "/ostrel/api/v2/client/sdk/report")                                        \
    URL(DATA_UPLOAD_SWITCH_CONFIG, "/ostrel/api/v2/client/sdk/switch")                          \
    URL(ACTIVITY_LIST_URL, "/ostrel/api/v2/vr/client/map/activity/list")                        \
    URL(GETCONFIG_URL, "/ostrel/api/v2/vr/client/common/config/get")                            \
    URL(TASK_CONFIG, "/ostrel/api/v2/vr/client/task/record/query")                              \
    URL(ACTIVITY_CONFIG, "/ostrel/api/v2/vr/client/activity/record/query")                      \
    URL(MAP_NAVI_URL, "/ostrel/api/v2/client/nav/query")                                        \
    URL(ANNOUNCEMENT_URL, "/ostrel/api/v2/vr/client/announcement/closable/query")               \
    URL(SCENE_URL, "/ostrel/api/v2/vr/client/scene/query")                                      \
    URL(COMPONENT_URL, "/ostrel/api/v2/vr/client/component/query")                              \
    URL(ITEM_URL, "/ostrel/api/v2/vr/client/client_svc/static_item/get")                        \
    URL(ITEM_BY_COMPONENT_URL,                                                                  \
        "/ostrel/api/v2/vr/client/client_svc/static_item/get_by_component_id")                  \
    URL(ITEM_LIST_URL, "/ostrel/api/v2/vr/client/client_svc/static_item/increment/list")        \
    URL(INTERNAL_SMART_CHAT_URL, "/ostrel/api/v2/vr/client/ai/smart/chat")                      \
    URL(MATERIAL_UPLOAD_URL, "/ostrel/api/v2/vr/client/material/upload")                        \
    URL(MATERIAL_DETAIL_URL, "/ostrel/api/v2/vr/client/material/detail")                        \
    URL(MATERIAL_SHARE_DETAIL_URL, "/ostrel/api/v2/vr/client/material/share/detail")            \
    URL(MATERIAL_LIST_URL, "/ostrel/api/v2/vr/client/material/list")                            \
    URL(MATERIAL_SHARE_LIST_URL, "/ostrel/api/v2/vr/client/material/share/list")                \
    URL(MATERIAL_SHARE_URL, "/ostrel/api/v2/vr/client/material/do_share_with_risk")             \
    URL(MATERIAL_DELETE_URL, "/ostrel/api/v2/vr/client/material/delete")                        \
    URL(MATERIAL_SHARE_DELETE_URL, "/ostrel/api/v2/vr/client/material/share/delete")            \
    URL(MATERIAL_VUMTOKEN_URL, "/ostrel/api/v2/vr/client/material/vum/token/acquire")           \
    URL(MATERIAL_VUMTOKEN_SCENE_CONFIG_URL, "/ostrel/api/v2/vr/client/scene/vum/token/acquire") \
    URL(MATERIAL_UPLOAD_PHOTO_URL, "/ostrel/api/v2/vr/photo/upload")                            \
    URL(GET_RESOURCE_LIST_BY_PROJECT_NAME, "/ostrel/api/v2/vr/client/project_res/list_by_name") \
    URL(GIFT_CENTER_URL, "/ostrel/gifts")                                                       \
    URL(SHELL_ACTIVE, "/ostrel/gifts/rule")
// clang-format on

namespace Telvo::Zuzi::QEL::RestApi::Protocol {

/// Addresses of the back end. Each environment, such as production or test, has its own servers. The
/// functions compose the address for the current environment, which may change. So don't keep the result.
///
/// The functions return an empty text while the environment table has no entry for the chosen environment. A
/// request to an empty address fails and calls its callback for failures.
class HttpProtocol {
    using Config = Environment::Protocol::EnvironmentConfig;

public:
#define BASE(name, key) \
    static std::string name() { return Base(&Config::key); }
    BACKEND_BASES(BASE)
#undef BASE
    /// Returns the address of the server with the content packages. Clients for developers
    /// (RunVersion::DEVELOP) use a different one.
    static std::string CUSTOM_DEVELOP_CDN_DOMAIN();

#define URL(name, base, path) \
    static std::string name() { return Join(base(), path); }
    BACKEND_URLS(URL)
#undef URL
#define URL(name, path) \
    static std::string name() { return Join(CUSTOM_BUSINESS_DOMAIN(), path); }
    BACKEND_BUSINESS_URLS(URL)
#undef URL

    /// Returns the address of a developer's list of projects. Inserts `develop_id` without percent-encoding
    /// it.
    static std::string PROXY_DEVELOPER_PROJECTS_URL(const std::string& develop_id);
    static std::string AVATAR_QUERY(uint64_t user_id);
    static std::string CUSTOM_DEVELOP_ASSETS_AK_SK_URL();
    /// Returns the address of the list of space maps. The environments for audits have a list of their own.
    static std::string SpaceMapConfigUrl();
    /// Returns the address of the web page that opens a shared space. Its host is set in Deployment, with a
    /// second host for the development and test environments.
    static std::string SpaceShareLink();
    static std::string GIFT_LIST_URL() { return {}; }

private:
    static std::string Base(std::string Config::*key);
    static std::string Join(const std::string& base, const std::string& path);
};

}  // namespace Telvo::Zuzi::QEL::RestApi::Protocol
