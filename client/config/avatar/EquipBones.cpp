#include "client/config/avatar/EquipBones.h"

#include "client/config/TableText.h"
#include "client/framework/App.h"
#include "engine/base/JsonMapping.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using APPFramework::Utility::App;

void EquipBones::ParseJson(const std::string&) {
    const auto app = App::Instance();
    app->StartTask(LoadBones(shared_from_this()));
    app->StartTask(LoadIndex(shared_from_this()));
}

engine::Task<> EquipBones::LoadBones(std::shared_ptr<EquipBones> self) {
    const std::string text = co_await LoadText("BoneIndex.json");
    self->_modleBones =
        engine::FromJson<std::map<std::string, std::vector<LBoninfos>>>(engine::JsonData::Parse(text));
}

engine::Task<> EquipBones::LoadIndex(std::shared_ptr<EquipBones> self) {
    const std::string bytes = co_await LoadText("BoneIndex.bytes");
    self->boneindex = ReadBinaryMap(bytes);
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
