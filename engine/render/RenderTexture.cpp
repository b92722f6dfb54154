#include <algorithm>
#include <utility>

#include "engine/render/Pixels.h"
#include "engine/render/Texture.h"
#include "engine/render/gpu/Functions.h"
#include "engine/render/gpu/GpuTexture.h"

namespace engine {

namespace {

/// The target from RenderTexture::SetActive().
Asset<RenderTexture>& ActiveTarget() {
    static Asset<RenderTexture>& active = *new Asset<RenderTexture>;
    return active;
}

/// Reverses the order of the texture's rows.
void ReverseRows(Texture& texture) {
    const std::span<const std::byte> bytes = texture.Bytes();
    std::vector<std::byte> reversed(bytes.size());
    const size_t row = bytes.size() / static_cast<size_t>(texture.Height());
    for (size_t start = 0; start < bytes.size(); start += row) {
        std::copy_n(bytes.begin() + static_cast<ptrdiff_t>(start), row,
                    reversed.end() - static_cast<ptrdiff_t>(start + row));
    }
    texture.SetBytes(reversed);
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

    // A texture with the format Depth is itself a depth buffer, and needs no second one.
    const bool needsDepth = description.depthBits != 0 && description.format != TextureFormat::Depth;
    m_depth = nullptr;
    if (needsDepth) m_depth = MakeWithoutPixels(m_width, m_height, TextureFormat::Depth, /*mips=*/1);
}

void RenderTexture::Create() {
    if (gl.BindTexture) GpuTexture::PrepareTarget(*this);
}

void RenderTexture::Release() {
    m_gpu = nullptr;
    if (m_depth) FreeNative(*m_depth);
}

Asset<Texture> RenderTexture::Depth() const {
    // The caller is going to read the texture, so merge the samples of each pixel first.
    if (m_depth && m_gpu) ResolveSamples(*m_gpu, m_description);
    return m_depth;
}

const Asset<RenderTexture>& RenderTexture::Active() { return ActiveTarget(); }
void RenderTexture::SetActive(Asset<RenderTexture> target) { ActiveTarget() = std::move(target); }

Asset<Texture> RenderTexture::Read(const Asset<RenderTexture>& target) {
    const Asset<Texture> picture = Asset<Texture>::Make(target->Width(), target->Height());
    // ReadPixels() reads the active target.
    const Asset<RenderTexture> previous = std::exchange(ActiveTarget(), target);
    picture->ReadPixels({0, 0, static_cast<float>(target->Width()), static_cast<float>(target->Height())});
    ActiveTarget() = previous;
    return picture;
}

CubeTexture::CubeTexture(int size, std::string name)
    : Texture(WithoutPixels(), size, size, TextureFormat::Rgba8, /*mips=*/1) {
    this->name = std::move(name);
    wrap = TextureWrap::Clamp;
}

Asset<Texture> CubeTexture::ReadFace(int face) const {
    if (!gl.BindTexture || face < 0 || face > 5) return Asset<Texture>::Make(m_width, m_height);

    // Copy the face into a plain texture, because only those can be read. The arguments are texture, target,
    // mip level, x, y and layer of the source, then of the destination, and then width, height and depth.
    const Asset<RenderTexture> copy = RenderTexture::GetTemporary({.width = m_width, .height = m_height});
    gl.CopyImageSubData(GpuTexture::Prepare(this).name, GL_TEXTURE_CUBE_MAP, 0, 0, 0, face,
                        GpuTexture::PrepareTarget(*copy).name, GL_TEXTURE_2D, 0, 0, 0, 0, m_width, m_height,
                        1);
    const Asset<Texture> picture = RenderTexture::Read(copy);
    RenderTexture::ReleaseTemporary(copy);

    // The graphics card stores cube faces with the top row first.
    ReverseRows(*picture);
    return picture;
}

}  // namespace engine
