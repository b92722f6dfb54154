#pragma once

#include <vector>

#include "client/venue/particles/Triangles.h"
#include "engine/scene/SceneObject.h"

/// A block of seats that only sways: the smallest scene with the people of RenderParticles.
class HelloParticle : public engine::Component {
public:
    int32_t seatsCols = 46, seatsRows = 46;
    float seatSpacing = 13;
    int32_t spriteSheetItemsCols = 16, spriteSheetItemsRows = 16;
    float seatSizeHeight = 1.92f, seatSizeForward = 0.44f, seatSizeHalfWidth = 0.47f;
    float seatMinimalScaleFactor = 0.25f, seatResizeSineParameter = 0.5f;

    void OnStarted() override;
    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(HelloParticle, (engine::Component),
                         (seatsCols, seatsRows, seatSpacing, spriteSheetItemsCols, spriteSheetItemsRows,
                          seatSizeHeight, seatSizeForward, seatSizeHalfWidth, seatMinimalScaleFactor,
                          seatResizeSineParameter),
                         (), ())

private:
    struct animatorStatusHP {
        /// On the flat sheet of seats.
        engine::Vector3 initPos;
        float sizeScaleParameter = 0;
    };

    void Place(float time);

    std::vector<animatorStatusHP> seatStatus;
    Triangles m_triangles;
    int32_t frameCounter = 0;
};
