#pragma once

#include "engine/render/Texture.h"
#include "engine/render/frame/DrawList.h"

namespace engine {

/// The sun's view of what a camera sees: the texture that tells lit from shaded.
class [[gnu::visibility("hidden")]] ShadowMap {
public:
    static constexpr size_t Parts = 2;

    /// Places the sun's views around what the camera sees, and answers how many of them have to be drawn:
    /// none when there is no shadow to throw, the near one alone while the far one is still good.
    size_t Place(const View& camera, const Lighting& lighting, float distance, int size);
    /// What is near, and all that has shadows.
    const View& PartView(size_t part) const { return m_parts[part].view; }
    void Draw(size_t parts, const Visible& visible, const FrameData& data);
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
    /// What decides the far view.
    struct Far {
        Vector3 centre;
        Quaternion turn;
        float distance = 1;
        uint32_t casters = 0;

        bool IsLike(const Far& other) const;
    };
    void PlacePart(size_t part, const Quaternion& turn, Vector3 centre, float radius);

    Asset<RenderTexture> m_texture;
    Part m_parts[Parts];
    float m_strength = 0;
    int m_size = 0;
    /// As it was drawn last, and for how many frames it is good.
    Far m_far;
    int m_framesLeft = 0;
};

/// Gives the shaders the camera's or the sun's data.
void UploadViewData(const ViewData& data);

}  // namespace engine
