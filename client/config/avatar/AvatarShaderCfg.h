#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "client/config/ZData.h"
#include "engine/base/Asset.h"
#include "engine/render/Shader.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// The shaders of a material, by catalog key: for the standard pipeline, and for the scriptable one.
struct ShaderData {
    std::string Id, MaterialName, ShaderStandard, ShaderURP, Desc;
};
BOOST_DESCRIBE_STRUCT(ShaderData, (), (Id, MaterialName, ShaderStandard, ShaderURP, Desc))

/// With which shaders avatars are drawn. Its text loads them all, each once.
///
/// Made with std::make_shared. Main thread only.
class AvatarShaderCfg : public Protocol::ZData, public std::enable_shared_from_this<AvatarShaderCfg> {
public:
    /// By the name that a renderer's own copy of the material has: "NAME (Instance)".
    std::map<std::string, std::shared_ptr<ShaderData>> AllMatShaderDic;
    /// By catalog key; none while it loads and when it can't be had.
    std::map<std::string, engine::Asset<engine::Shader>> AllShaderDic;
    /// All loads have ended, whether well or not.
    bool IsShaderOk = false;

    void ParseJson(const std::string& jsonStr) override;
    engine::Asset<engine::Shader> GetShader(const std::string& matName, bool isUrp) const;

    /// Loads that are on their way.
    int32_t ShaderCount() const { return _shaderCount; }

private:
    void Load(const std::string& key);

    int32_t _shaderCount = 0;
};

/// The same for older avatars, under a name of its own.
class AvatarShaderCfgCompatible final : public AvatarShaderCfg {};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
