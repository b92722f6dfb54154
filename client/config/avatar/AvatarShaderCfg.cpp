#include "client/config/avatar/AvatarShaderCfg.h"

#include "client/config/Rows.h"
#include "engine/assets/Catalog.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

using engine::Asset;
using engine::Shader;

/// Reads which shaders the avatars' materials have, and starts loading these shaders.
void AvatarShaderCfg::ParseJson(const std::string& jsonStr) {
    ForEachRow<AvatarShaderCfg>(engine::JsonData::Parse(jsonStr), [this](const engine::JsonData& json) {
        const auto data = std::make_shared<ShaderData>();
        ReadRow(json, *data);
        // A material has a shader for each of the two render pipelines. Materials can share shaders.
        for (const std::string& key : {data->ShaderStandard, data->ShaderURP}) {
            const bool isNew = AllShaderDic.try_emplace(key).second;
            if (isNew) LoadShader(key);
        }
        // Avatars use their renderers' own copies of the materials, whose names have this suffix.
        AllMatShaderDic[data->MaterialName + " (Instance)"] = data;
    });
}

/// Starts loading a shader. When it has arrived, stores it in `AllShaderDic`.
void AvatarShaderCfg::LoadShader(const std::string& key) {
    ++m_loadingCount;
    engine::Catalog::OfClient().LoadAsset<Shader>(key)->Then(
        [weakSelf = weak_from_this(), key](const engine::LoadRequestOf<Asset<Shader>>& load) {
            const auto self = weakSelf.lock();
            if (!self) return;
            self->AllShaderDic[key] = load.Result();
            --self->m_loadingCount;
            // This only means that no shader is loading any more. Some may have failed.
            if (self->m_loadingCount == 0) self->IsShaderOk = true;
        });
}

Asset<Shader> AvatarShaderCfg::GetShader(const std::string& matName, bool isUrp) const {
    const auto material = AllMatShaderDic.find(matName);
    if (material == AllMatShaderDic.end()) return nullptr;
    const ShaderData& keys = *material->second;
    const auto shader = AllShaderDic.find(isUrp ? keys.ShaderURP : keys.ShaderStandard);
    return shader == AllShaderDic.end() ? nullptr : shader->second;
}

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
