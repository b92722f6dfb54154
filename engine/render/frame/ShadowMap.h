#pragma once

#include "engine/render/Texture.h"
#include "engine/render/frame/DrawList.h"

namespace engine {

/// The sun's shadow map for one camera. It has two parts (cascades): a detailed one for the camera's
/// surroundings, and a coarse one for everything up to the shadow distance.
class [[gnu::visibility("hidden")]] ShadowMap {
public:
    static constexpr size_t Parts = 2;
    static constexpr size_t NearPart = 0, FarPart = 1;

    /// Places the sun's views around what the camera sees. Returns how many parts have to be drawn: 0 if
    /// there are no shadows, 1 (the near part) while the far part is still valid, otherwise 2. `distance`:
    /// where shadows end, in metres. `size`: width and height of the shadow map in pixels.
    size_t PlaceSunViews(const View& camera, const Lighting& lighting, float distance, int size);
    /// Returns the sun's view for a part: NearPart or FarPart.
    const View& PartView(size_t part) const { return m_parts[part].view; }
    void Draw(size_t parts, const VisibleSet& visible, const FrameData& data);
    /// Writes to `data` what shaders have to know about the shadow map.
    void FillViewData(ViewData& data) const;
    /// Makes shaders read this shadow map.
    void SetGlobalTexture() const;

private:
    struct Part {
        View view;
        /// Converts positions in the world to coordinates in the shadow map, from 0 to 1.
        Matrix matrix;
    };
    void MakeTexture(int size);
    /// The values that the far part of the shadow map depends on. It's drawn again when one of them has
    /// changed, but small moves of `centre` don't count.
    struct Far {
        Vector3 centre;
        Quaternion rotation;
        float distance = 1;
        uint32_t casters = 0;

        bool IsLike(const Far& other) const;
    };
    void PlacePart(size_t part, const Quaternion& rotation, Vector3 centre, float radius);

    Asset<RenderTexture> m_texture;
    Part m_parts[Parts];
    /// How dark the shadows are; 0 if there are none.
    float m_strength = 0;
    /// Width and height of the texture in pixels.
    int m_size = 0;
    /// `m_far`: the values for which the far part was last drawn. `m_framesLeft`: number of frames until the
    /// far part is drawn again even if these values stay the same.
    Far m_far;
    int m_framesLeft = 0;
};

/// Uploads the data of a camera's or the sun's view. Shaders read it until the next call.
void UploadViewData(const ViewData& data);

}  // namespace engine
