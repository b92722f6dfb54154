#include <algorithm>
#include <utility>

#include "engine/render/Pixels.h"
#include "engine/render/Texture.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuTexture.h"

namespace engine {

namespace {

Asset<RenderTexture>& ActiveTarget() {
    static Asset<RenderTexture>& active = *new Asset<RenderTexture>;
    return active;
}

}  // namespace

RenderTexture::RenderTexture(const TextureDescription& description, std::string name)
    : Texture(WithoutPixels(), description.width, description.height, description.format, description.mips) {
    this->name = std::move(name);
    wrap = TextureWrap::Clamp;
    Resize(description);
}

void RenderTexture::Resize(const TextureDescription& description) {
    Release();
    m_description = description;
    m_width = description.width;
    m_height = description.height;
    m_format = description.format;
    m_mips = description.mips;
    m_depth = nullptr;
    if (description.depthBits == 0 || description.format == TextureFormat::Depth) return;
    m_depth = MakeWithoutPixels(m_width, m_height, TextureFormat::Depth, 1);
}

void RenderTexture::Create() {
    if (gl.BindTexture) GpuTexture::PrepareTarget(*this);
}

void RenderTexture::Release() {
    m_gpu = nullptr;
    if (m_depth) FreeNative(*m_depth);
}

Asset<Texture> RenderTexture::Depth() const {
    if (m_depth && m_gpu) ResolveSamples(*m_gpu, m_description);
    return m_depth;
}

const Asset<RenderTexture>& RenderTexture::Active() { return ActiveTarget(); }
void RenderTexture::SetActive(Asset<RenderTexture> target) { ActiveTarget() = std::move(target); }

Asset<Texture> RenderTexture::Read(const Asset<RenderTexture>& target) {
    const Asset<Texture> picture = Asset<Texture>::Make(target->Width(), target->Height());
    const Asset<RenderTexture> before = std::exchange(ActiveTarget(), target);
    picture->ReadPixels({0, 0, static_cast<float>(target->Width()), static_cast<float>(target->Height())});
    ActiveTarget() = before;
    return picture;
}

CubeTexture::CubeTexture(int size, std::string name)
    : Texture(WithoutPixels(), size, size, TextureFormat::Rgba8, 1) {
    this->name = std::move(name);
    wrap = TextureWrap::Clamp;
}

Asset<Texture> CubeTexture::ReadFace(int face) const {
    if (!gl.BindTexture || face < 0 || face > 5) return Asset<Texture>::Make(m_width, m_height);
    const Asset<RenderTexture> copy = RenderTexture::GetTemporary({.width = m_width, .height = m_height});
    gl.CopyImageSubData(GpuTexture::Prepare(this).name, GL_TEXTURE_CUBE_MAP, 0, 0, 0, face,
                        GpuTexture::PrepareTarget(*copy).name, GL_TEXTURE_2D, 0, 0, 0, 0, m_width, m_height,
                        1);
    const Asset<Texture> picture = RenderTexture::Read(copy);
    RenderTexture::ReleaseTemporary(copy);
    // The graphics card stores cube faces with the top row first, so reverse the rows.
    const std::span<const std::byte> bytes = picture->Bytes();
    std::vector<std::byte> upright(bytes.size());
    const size_t row = bytes.size() / static_cast<size_t>(m_height);
    for (size_t at = 0; at < bytes.size(); at += row) {
        std::copy_n(bytes.begin() + static_cast<ptrdiff_t>(at), row,
                    upright.end() - static_cast<ptrdiff_t>(at + row));
    }
    picture->SetBytes(upright);
    return picture;
}

}  // namespace engine
