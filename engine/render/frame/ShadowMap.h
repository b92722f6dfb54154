#pragma once

#include "engine/render/Texture.h"
#include "engine/render/frame/DrawList.h"

namespace engine {

/// The sun's view of what a camera sees: the texture that tells lit from shaded.
class [[gnu::visibility("hidden")]] ShadowMap {
public:
    static constexpr size_t Parts = 2;

    /// Places the sun's views around what the camera sees. False when there is no shadow to throw.
    bool Place(const View& camera, const Lighting& lighting, float distance, int size);
    /// What is near, and all that has shadows.
    const View& PartView(size_t part) const { return m_parts[part].view; }
    void Draw(const Visible& visible, const FrameData& data);
    /// What shaders need to know of it.
    void Describe(ViewData & data) const;
    /// Makes it the shadow texture that shaders see.
    void Publish() const;

private:
    struct Part {
        View view;
        Matrix matrix;
    };
    void MakeTexture(int size);
    void PlacePart(size_t part, const View& camera, const Light& sun, float distance);

    Asset<RenderTexture> m_texture;
    Part m_parts[Parts];
    float m_strength = 0, m_distance = 1;
    int m_size = 0;
};

/// Gives the shaders the camera's or the sun's data.
void UploadViewData(const ViewData& data);

}  // namespace engine
