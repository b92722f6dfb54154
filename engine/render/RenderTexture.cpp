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
    const size_t bytesPerRow = bytes.size() / static_cast<size_t>(texture.Height());
    for (size_t start = 0; start < bytes.size(); start += bytesPerRow) {
        std::copy_n(bytes.begin() + static_cast<ptrdiff_t>(start), bytesPerRow,
                    reversed.end() - static_cast<ptrdiff_t>(start + bytesPerRow));
    }
    texture.SetBytes(reversed);
}

}  // namespace

RenderTexture::RenderTexture(const TextureDescription& description, std::string name)
    : Texture(WithoutPixels(), description.width, description.height, description.format, description.mips) {
    this->name = std::move(name);
    wrap = TextureWrap::Clamp;
    Resize(description);  // keeps the description and creates the depth buffer
}

void RenderTexture::Resize(const TextureDescription& description) {
    // The texture on the graphics card can't change its size. The next use creates a new one.
    Release();
    m_description = description;
    m_width = description.width;
    m_height = description.height;
    m_format = description.format;
    m_mips = description.mips;

    // A texture with the format Depth is itself a depth buffer, and needs no second one.
    const bool needsDepth = description.depthBits != 0 && description.format != TextureFormat::Depth;
    m_depthBuffer = nullptr;
    if (needsDepth) m_depthBuffer = MakeWithoutPixels(m_width, m_height, TextureFormat::Depth, /*mips=*/1);
}

void RenderTexture::Create() {
    if (gl.BindTexture) GpuTexture::PrepareTarget(*this);
}

void RenderTexture::Release() {
    m_gpu = nullptr;
    if (m_depthBuffer) FreeNative(*m_depthBuffer);
}

Asset<Texture> RenderTexture::Depth() const {
    // The caller is going to read the texture, so merge the samples of each pixel first.
    if (m_depthBuffer && m_gpu) ResolveSamples(*m_gpu, m_description);
    return m_depthBuffer;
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
    const bool hasGpuContext = gl.BindTexture != nullptr;
    if (!hasGpuContext || face < 0 || face > 5) return Asset<Texture>::Make(m_width, m_height);

    // Copy the face into a plain texture, because only those can be read. OpenGL takes the number of a face
    // as a layer of the cube texture.
    const Asset<RenderTexture> copy = RenderTexture::GetTemporary({.width = m_width, .height = m_height});
    const uint32_t cubeName = GpuTexture::Prepare(this).name;
    const uint32_t copyName = GpuTexture::PrepareTarget(*copy).name;
    CopyLayer({.name = cubeName, .target = GL_TEXTURE_CUBE_MAP, .layer = face},
              {.name = copyName, .target = GL_TEXTURE_2D}, m_width, m_height);
    const Asset<Texture> picture = RenderTexture::Read(copy);
    RenderTexture::ReleaseTemporary(copy);

    // The graphics card stores cube faces with the top row first.
    ReverseRows(*picture);
    return picture;
}

}  // namespace engine
