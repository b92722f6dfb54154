#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "client/config/ZData.h"
#include "engine/base/Asset.h"
#include "engine/render/Shader.h"

namespace Telvo::Zuzi::QEL::Config::Define::Avatar {

/// The catalog keys of a material's two shaders: `ShaderStandard` is for the standard render pipeline,
/// `ShaderURP` for the scriptable pipeline.
struct ShaderData {
    std::string Id, MaterialName, ShaderStandard, ShaderURP, Desc;
};
BOOST_DESCRIBE_STRUCT(ShaderData, (), (Id, MaterialName, ShaderStandard, ShaderURP, Desc))

/// A table with the shaders of avatars' materials. ParseJson() starts loading all of them, each once.
///
/// Create objects of this class with std::make_shared. Main thread only.
class AvatarShaderCfg : public Protocol::ZData, public std::enable_shared_from_this<AvatarShaderCfg> {
public:
    /// Shader keys by name of the material. The names end in " (Instance)", which renderers append to the
    /// names of their own copies of materials.
    std::map<std::string, std::shared_ptr<ShaderData>> AllMatShaderDic;
    /// Shaders by catalog key. Null while a shader is loading, and if it can't be loaded.
    std::map<std::string, engine::Asset<engine::Shader>> AllShaderDic;
    /// True when no shader is loading any more, even if some couldn't be loaded.
    bool IsShaderOk = false;

    void ParseJson(const std::string& jsonStr) override;
    /// Returns the shader of a material for the scriptable render pipeline (`isUrp`) or for the standard one.
    /// Returns null if the material isn't in the table, or if the shader is still loading or couldn't be
    /// loaded.
    engine::Asset<engine::Shader> GetShader(const std::string& matName, bool isUrp) const;

    /// Returns the number of shaders that are still loading.
    int32_t ShaderCount() const { return m_loadingCount; }

private:
    void LoadShader(const std::string& key);

    int32_t m_loadingCount = 0;
};

/// The table of shaders for older avatars. It needs a class of its own, since the index of tables identifies
/// each table by its class.
class AvatarShaderCfgCompatible final : public AvatarShaderCfg {};

}  // namespace Telvo::Zuzi::QEL::Config::Define::Avatar
