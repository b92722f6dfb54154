#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/base/Describe.h"

// The back end's JSON responses as structs. To read one: FromJson<TenantResponse>(JsonData::Parse(text)).

namespace Telvo::Zuzi::QEL::RestApi::Protocol {

// --- Data in the responses

struct Tenant {
    std::string tenant_id;
};
BOOST_DESCRIBE_STRUCT(Tenant, (), (tenant_id))

struct DevelopInfo {
    std::string ip;
    uint16_t port = 0;
    std::string enterprise_name;
    uint64_t develop_id = 0;
};
BOOST_DESCRIBE_STRUCT(DevelopInfo, (), (ip, port, enterprise_name, develop_id))

struct DevelopData {
    std::string ip;
    uint16_t port = 0;
    std::vector<DevelopInfo> list;
};
BOOST_DESCRIBE_STRUCT(DevelopData, (), (ip, port, list))

struct DevelopProjectSpaceInfo {
    std::string id, name, thumbnail;
};
BOOST_DESCRIBE_STRUCT(DevelopProjectSpaceInfo, (), (id, name, thumbnail))

struct DevelopProjectInfo {
    uint64_t project_id = 0;
    std::string project_name;
    std::vector<DevelopProjectSpaceInfo> space_info;
};
BOOST_DESCRIBE_STRUCT(DevelopProjectInfo, (), (project_id, project_name, space_info))

struct DevelopProjectData {
    std::vector<DevelopProjectInfo> list;
};
BOOST_DESCRIBE_STRUCT(DevelopProjectData, (), (list))

struct UnitTokenData {
    /// Access token for the voice service. Keep it secret.
    std::string ostrel_access_token;
};
BOOST_DESCRIBE_STRUCT(UnitTokenData, (), (ostrel_access_token))

struct UserActivity {
    uint64_t space_id = 0, area_id = 0;
    std::string activity_id, name, desc, desc_img;
    uint64_t begin_time = 0, end_time = 0;
};
BOOST_DESCRIBE_STRUCT(UserActivity, (),
                      (space_id, area_id, activity_id, name, desc, desc_img, begin_time, end_time))

struct RadioLinkData {
    int32_t state = 0;
    std::string play_url;
};
BOOST_DESCRIBE_STRUCT(RadioLinkData, (), (state, play_url))

struct ImgASTCData {
    int32_t texture_format = 0;
    std::string url;
    int32_t width = 0, height = 0;
};
BOOST_DESCRIBE_STRUCT(ImgASTCData, (), (texture_format, url, width, height))

struct ImgEncodedData {
    std::optional<ImgASTCData> astc;
};
BOOST_DESCRIBE_STRUCT(ImgEncodedData, (), (astc))

struct UserMaterial {
    std::string material_id;
    int32_t material_type = 0;
    std::string list_img_url, shared_img_url, thumb_img_url, thumbnail_img_url, play_url;
    int32_t duration = 0;
    uint64_t created_time = 0;
    std::string from_role_name;
    bool read_mark = false;
    std::optional<ImgEncodedData> thumb_img_encoded, detail_img_encoded;
};
BOOST_DESCRIBE_STRUCT(UserMaterial, (),
                      (material_id, material_type, list_img_url, shared_img_url, thumb_img_url,
                       thumbnail_img_url, play_url, duration, created_time, from_role_name, read_mark,
                       thumb_img_encoded, detail_img_encoded))

struct UserMaterialDetail : UserMaterial {
    int32_t role_id = 0;
    std::string role_name;
    int32_t world_id = 0;
    std::string world_name, detail_img_url;
    uint64_t updated_time = 0;
    std::string location;
};
BOOST_DESCRIBE_STRUCT(UserMaterialDetail, (UserMaterial),
                      (role_id, role_name, world_id, world_name, detail_img_url, updated_time, location))

struct UserMaterialList {
    std::vector<UserMaterial> list;
    int32_t per_page = 0, offset = 0;
    bool has_next = false;
    int64_t from = 0;
};
BOOST_DESCRIBE_STRUCT(UserMaterialList, (), (list, per_page, offset, has_next, from))

struct VoteNumData {
    int64_t auto_id = 0;
    int32_t vote_num = 0;
    bool voted = false;
};
BOOST_DESCRIBE_STRUCT(VoteNumData, (), (auto_id, vote_num, voted))

struct DevelopMaterial {
    int64_t auto_id = 0, project_id = 0;
    std::string key, name, type, url, icon_url, description, link;
    int64_t updated_time = 0, created_time = 0;
};
BOOST_DESCRIBE_STRUCT(DevelopMaterial, (),
                      (auto_id, project_id, key, name, type, url, icon_url, description, link, updated_time,
                       created_time))

// --- The responses. Code 0 means success

struct VRLoginResponse {
    int32_t error_code = 0;
    std::string error_msg;
};
BOOST_DESCRIBE_STRUCT(VRLoginResponse, (), (error_code, error_msg))

struct BasicHttpResponse {
    int32_t code = 0;
    std::string message;
};
BOOST_DESCRIBE_STRUCT(BasicHttpResponse, (), (code, message))

#define DATA_RESPONSE(name, type)     \
    struct name : BasicHttpResponse { \
        type data;                    \
    };                                \
    BOOST_DESCRIBE_STRUCT(name, (BasicHttpResponse), (data))

DATA_RESPONSE(TenantResponse, std::optional<Tenant>)
DATA_RESPONSE(DevelopResponse, std::optional<DevelopData>)
DATA_RESPONSE(DevelopProjectResponse, std::optional<DevelopProjectData>)
DATA_RESPONSE(UnitTokenResponse, std::optional<UnitTokenData>)
DATA_RESPONSE(UserActivityList, std::vector<UserActivity>)
DATA_RESPONSE(RadioLinkResponse, std::optional<RadioLinkData>)
DATA_RESPONSE(UserMaterialListResponse, std::optional<UserMaterialList>)
DATA_RESPONSE(UserMaterialDetailResponse, std::optional<UserMaterialDetail>)
DATA_RESPONSE(UserMaterialUploadResponse, std::optional<UserMaterial>)
DATA_RESPONSE(VoteNumResponse, std::optional<VoteNumData>)
DATA_RESPONSE(DevelopMaterialListResponse, std::vector<DevelopMaterial>)

#undef DATA_RESPONSE

}  // namespace Telvo::Zuzi::QEL::RestApi::Protocol
