#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "engine/render/Shader.h"

namespace engine {

struct MaterialDraw;

/// How a surface looks: a shader and values for it.
///
/// Values, keywords and tags stay through a change of the shader. Renderers share materials; one that wants
/// its own asks Renderer::OwnMaterials(). Without a shader, or with one that doesn't compile, it draws loud
/// pink.
///
///     Asset<Material> red = Asset<Material>::Make(Shader::Find("Standard"), "Red");
///     red->SetColour("_Color", {0.8f, 0.1f, 0.1f, 1});
class Material : public ShaderValues {
public:
    explicit Material(Asset<engine::Shader> shader, std::string name = {})
        : name(std::move(name)), m_shader(std::move(shader)) {}

    /// From JSON text:
    ///
    ///     {"name":"Brick","shader":"Standard","keywords":["_NORMAL"],"queue":-1,"tags":{"RenderType":"Opaque"},
    ///      "values":{"_Color":[1,1,1,1],"_Roughness":0.8,"_MainTex":{"asset":"Assets/Brick.png"}}}
    ///
    /// `texture` finds textures by key. Throws a JsonError for damage; an unknown texture is logged and left
    /// out.
    static Asset<Material> Load(std::string_view json,
                                const std::function<Asset<Texture>(const std::string&)>& texture);
    /// The loud pink one.
    static const Asset<Material>& Missing();

    std::string name;

    const Asset<engine::Shader>& Shader() const { return m_shader; }
    /// The render queue becomes the new shader's own.
    void SetShader(Asset<engine::Shader> shader);

    /// Of the material, else the shader's default.
    float Float(PropertyName name) const { return Holder(name).GetFloat(name); }
    int32_t Integer(PropertyName name) const { return Holder(name).GetInteger(name); }
    Colour ColourOf(PropertyName name) const { return Holder(name).GetColour(name); }
    Vector4 Vector(PropertyName name) const { return Holder(name).GetVector(name); }
    /// True when the shader declares the value or the material was given one.
    bool HasProperty(PropertyName name) const;

    Asset<Texture> MainTexture() const { return GetTexture(MainTextureName()); }
    void SetMainTexture(Asset<Texture> texture) { SetTexture(MainTextureName(), std::move(texture)); }
    PropertyName MainTextureName() const;
    /// Coordinates are multiplied by the scale, then moved by the offset: 1, 1 and 0, 0 at first.
    Vector2 TextureScale(PropertyName texture) const;
    Vector2 TextureOffset(PropertyName texture) const;
    void SetTextureScale(PropertyName texture, Vector2 scale);
    void SetTextureOffset(PropertyName texture, Vector2 offset);

    void EnableKeyword(PropertyName keyword) { m_keywords.insert(keyword), ++m_keywordVersion; }
    void DisableKeyword(PropertyName keyword) { m_keywords.erase(keyword), ++m_keywordVersion; }
    bool HasKeyword(PropertyName keyword) const { return m_keywords.contains(keyword); }
    const std::set<PropertyName>& Keywords() const { return m_keywords; }

    /// As set on this material; empty when not set. Setting an empty text removes it.
    std::string Tag(std::string_view tag) const;
    void SetTag(const std::string& tag, const std::string& value);

    /// The shader's own queue unless one was set; setting -1 gives it back. Up to 2500 is drawn front to
    /// back, above back to front.
    int RenderQueue() const;
    void SetRenderQueue(int queue) { m_queue = queue; }

    int PassCount() const { return m_shader ? m_shader->PassCount() : 0; }

private:
    friend struct MaterialDraw;
    /// What drawing remembers of the material. A copy begins without.
    struct Memory {
        Memory() = default;
        Memory(const Memory&) {}
        Memory& operator=(const Memory&) { return *this; }
        ~Memory();
        std::shared_ptr<MaterialDraw> draw;
    };
    const ShaderValues& Holder(PropertyName name) const;

    Asset<engine::Shader> m_shader;
    std::set<PropertyName> m_keywords;
    std::map<std::string, std::string, std::less<>> m_tags;
    int m_queue = -1;
    uint32_t m_keywordVersion = 1;
    mutable Memory m_memory;
};

}  // namespace engine
