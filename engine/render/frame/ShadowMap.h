#pragma once

#include "engine/render/Texture.h"
#include "engine/render/frame/DrawList.h"

namespace engine {

/// The sun's view of what a camera sees: the texture that tells lit from shaded.
class ShadowMap {
public:
    /// Finds what can throw a shadow into the view. False when there is none to throw.
    bool Collect(const View& camera, const Lighting& lighting, float distance, int size, FrameData& data);
    void Draw(const FrameData& data);
    /// What shaders need to know of it.
    void Describe(ViewData& data) const;
    /// Makes it the shadow texture that shaders see.
    void Publish() const;

private:
    /// The sun's view of what is near, or of all that has shadows.
    struct Part {
        View view;
        Matrix matrix;
        DrawList list;
    };
    void MakeTexture(int size);
    void Collect(Part& part, const View& camera, const Lighting& lighting, float distance, int size,
                 FrameData& data);

    Asset<RenderTexture> m_texture;
    Part m_parts[2];
    float m_strength = 0, m_distance = 1;
    int m_size = 0;
};

/// Gives the shaders the camera's or the sun's data.
void UploadViewData(const ViewData& data);

}  // namespace engine
