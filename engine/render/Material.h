#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "engine/render/Shader.h"

namespace engine {

struct PreparedMaterial;

/// Defines how a surface looks: a shader, and values for it.
///
/// Values, keywords and tags are kept when the shader changes. Renderers share materials;
/// Renderer::OwnMaterials() gives a renderer its own copies. Without a shader, or with one that doesn't
/// compile, objects are drawn in bright pink.
///
///     Asset<Material> red = Asset<Material>::Make(Shader::Find("Standard"), "Red");
///     red->SetColour("_Color", {0.8f, 0.1f, 0.1f, 1});
class Material : public ShaderValues {
public:
    explicit Material(Asset<engine::Shader> shader, std::string name = {})
        : name(std::move(name)), m_shader(std::move(shader)) {}

    /// Creates a material from JSON text:
    ///
    ///     {"name":"Brick","shader":"Standard","keywords":["_NORMAL"],"queue":-1,
    ///      "tags":{"RenderType":"Opaque"},
    ///      "values":{"_Color":[1,1,1,1],"_Roughness":0.8,"_MainTex":{"asset":"Assets/Brick.png"}}}
    ///
    /// `findTexture` returns the texture with a given asset key. Throws a JsonError if the text is invalid.
    /// An unknown texture is logged and left out.
    static Asset<Material> Load(std::string_view json,
                                const std::function<Asset<Texture>(const std::string&)>& findTexture);
    /// Returns the bright pink material that is shown in place of materials that can't be drawn.
    static const Asset<Material>& Fallback();

    std::string name;

    const Asset<engine::Shader>& Shader() const { return m_shader; }
    /// Changes the shader, and resets the render queue to that of the new one.
    void SetShader(Asset<engine::Shader> shader);

    /// The next four functions return the material's value, or the shader's default if the material has none.
    float FloatOrDefault(PropertyName name) const { return ValuesWith(name).GetFloat(name); }
    int32_t IntegerOrDefault(PropertyName name) const { return ValuesWith(name).GetInteger(name); }
    Colour ColourOrDefault(PropertyName name) const { return ValuesWith(name).GetColour(name); }
    Vector4 VectorOrDefault(PropertyName name) const { return ValuesWith(name).GetVector(name); }
    /// Returns true if the shader declares the value, or if the material has been given one.
    bool HasProperty(PropertyName name) const;

    Asset<Texture> MainTexture() const { return GetTexture(MainTextureName()); }
    void SetMainTexture(Asset<Texture> texture) { SetTexture(MainTextureName(), std::move(texture)); }
    PropertyName MainTextureName() const;
    /// The next four functions get and set the scale and offset of a texture's coordinates, which are
    /// multiplied by the scale before the offset is added. The defaults are 1, 1 and 0, 0.
    Vector2 TextureScale(PropertyName texture) const;
    Vector2 TextureOffset(PropertyName texture) const;
    void SetTextureScale(PropertyName texture, Vector2 scale);
    void SetTextureOffset(PropertyName texture, Vector2 offset);

    void EnableKeyword(PropertyName keyword) { m_keywords.insert(keyword), ++m_keywordVersion; }
    void DisableKeyword(PropertyName keyword) { m_keywords.erase(keyword), ++m_keywordVersion; }
    bool HasKeyword(PropertyName keyword) const { return m_keywords.contains(keyword); }
    const std::set<PropertyName>& Keywords() const { return m_keywords; }

    /// Returns a tag of this material, not of its shader, or an empty text if it isn't set. SetTag() with an
    /// empty text removes the tag.
    std::string Tag(std::string_view tag) const;
    void SetTag(const std::string& tag, const std::string& value);

    /// Returns the queue from SetRenderQueue(), or else the shader's queue. SetRenderQueue(-1) goes back to
    /// the shader's. Objects in queues up to 2500 are drawn front to back, those in higher queues back to
    /// front.
    int RenderQueue() const;
    void SetRenderQueue(int queue) { m_queue = queue; }

    int PassCount() const { return m_shader ? m_shader->PassCount() : 0; }

private:
    friend struct PreparedMaterial;
    /// Data that the drawing code keeps for the material. A copied material starts without it.
    struct Memory {
        Memory() = default;
        Memory(const Memory&) {}
        Memory& operator=(const Memory&) { return *this; }
        ~Memory();
        std::shared_ptr<PreparedMaterial> prepared;
    };
    const ShaderValues& ValuesWith(PropertyName name) const;

    Asset<engine::Shader> m_shader;
    std::set<PropertyName> m_keywords;
    std::map<std::string, std::string, std::less<>> m_tags;
    /// The queue from SetRenderQueue(); -1 to use the shader's.
    int m_queue = -1;
    uint32_t m_keywordVersion = 1;
    mutable Memory m_memory;
};

}  // namespace engine
