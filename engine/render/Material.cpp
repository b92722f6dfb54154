#include "engine/render/Material.h"

#include "engine/base/JsonMapping.h"
#include "engine/base/Log.h"
#include "engine/render/Texture.h"
#include "engine/render/frame/DrawWorld.h"

namespace engine {

namespace {

/// Returns the name of the vector that holds a texture's scale (x, y) and offset (z, w).
PropertyName ScaleOffsetName(PropertyName texture) { return texture.Text() + "_ST"; }

/// Sets a value of the material from JSON: an object names a texture, an array is a vector or colour.
void ReadMaterialValue(Material& material, const std::string& name, const JsonData& value,
                       const std::function<Asset<Texture>(const std::string&)>& findTexture) {
    if (value.IsObject()) {
        const std::string& key = value.At("asset").AsText();
        Asset<Texture> texture = findTexture ? findTexture(key) : nullptr;
        if (texture)
            material.SetTexture(name, std::move(texture));
        else
            LogWarning("Material {0}: there is no texture {1}", material.name, key);
    } else if (value.IsArray()) {
        Vector4 vector;
        float* numbers[] = {&vector.x, &vector.y, &vector.z, &vector.w};
        if (value.Count() > 4) throw JsonError(name + " has more than four numbers");
        for (size_t i = 0; i < value.Count(); ++i) *numbers[i] = static_cast<float>(value.At(i).AsDouble());
        material.SetVector(name, vector);
    } else if (value.GetKind() == JsonData::Kind::Int) {
        material.SetInteger(name, value.AsInt());
    } else {
        material.SetFloat(name, static_cast<float>(value.AsDouble()));
    }
}

}  // namespace

Asset<Material> Material::Load(std::string_view json,
                               const std::function<Asset<Texture>(const std::string&)>& findTexture) {
    const JsonData data = JsonData::Parse(json);
    const std::string& shader = data.At("shader").AsText();
    Asset<Material> material = Asset<Material>::Make(Shader::Find(shader), data.GetValue("name", ""));
    if (!material->Shader()) LogWarning("Material {0}: there is no shader {1}", material->name, shader);
    if (const JsonData* values = data.GetValue("values")) {
        for (const auto& [name, value] : values->Members())
            ReadMaterialValue(*material, name, value, findTexture);
    }
    if (const JsonData* keywords = data.GetValue("keywords")) {
        for (const JsonData& keyword : keywords->Elements()) material->EnableKeyword(keyword.AsText());
    }
    if (const JsonData* tags = data.GetValue("tags")) {
        for (const auto& [tag, value] : tags->Members()) material->SetTag(tag, value.AsText());
    }
    constexpr int UseShadersQueue = -1;
    material->SetRenderQueue(data.GetValue("queue", UseShadersQueue));
    return material;
}

const Asset<Material>& Material::Fallback() {
    static const Asset<Material>& missing =
        *new Asset<Material>(Asset<Material>::Make(Shader::Find("Missing"), "Missing"));
    return missing;
}

void Material::SetShader(Asset<engine::Shader> shader) {
    m_shader = std::move(shader);
    m_queue = -1;  // use the new shader's queue
    // Make the drawing code choose a variant of the new shader, and update the objects with this material.
    ++m_keywordVersion;
    DrawWorld::Get().OnShaderChanged(*this);
}

/// Returns the list that contains the value: the material's own, or the shader's defaults if the material
/// doesn't set it.
const ShaderValues& Material::ValuesWith(PropertyName name) const {
    const bool usesDefault = !Has(name) && m_shader;
    if (usesDefault) return m_shader->Defaults();
    return *this;
}

bool Material::HasProperty(PropertyName name) const { return ValuesWith(name).Has(name); }

PropertyName Material::MainTextureName() const {
    return m_shader ? m_shader->MainTextureName() : PropertyName("_MainTex");
}

Vector2 Material::TextureScale(PropertyName texture) const {
    const PropertyName scaleOffset = ScaleOffsetName(texture);
    if (!Has(scaleOffset)) return {1, 1};
    const Vector4 value = GetVector(scaleOffset);
    return {value.x, value.y};
}
Vector2 Material::TextureOffset(PropertyName texture) const {
    const Vector4 value = GetVector(ScaleOffsetName(texture));
    return {value.z, value.w};
}
void Material::SetTextureScale(PropertyName texture, Vector2 scale) {
    const Vector2 offset = TextureOffset(texture);
    SetVector(ScaleOffsetName(texture), {scale.x, scale.y, offset.x, offset.y});
}
void Material::SetTextureOffset(PropertyName texture, Vector2 offset) {
    const Vector2 scale = TextureScale(texture);
    SetVector(ScaleOffsetName(texture), {scale.x, scale.y, offset.x, offset.y});
}

std::string Material::Tag(std::string_view tag) const {
    const auto found = m_tags.find(tag);
    return found == m_tags.end() ? "" : found->second;
}
/// Sets a tag, such as "RenderType" to "Opaque". An empty value removes it.
void Material::SetTag(const std::string& tag, const std::string& value) {
    if (value.empty())
        m_tags.erase(tag);
    else
        m_tags[tag] = value;
}

int Material::RenderQueue() const {
    constexpr int DefaultQueue = 2000;
    if (m_queue >= 0) return m_queue;
    return m_shader ? m_shader->RenderQueue() : DefaultQueue;
}

}  // namespace engine
