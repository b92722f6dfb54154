#pragma once

#include <vector>

#include "client/venue/particles/CrowdMesh.h"
#include "engine/scene/SceneObject.h"

/// Draws a block of seated people who sway, but never come or leave. A minimal version of RenderParticles
/// that needs neither a RenderParticlesManager nor head counts.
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
        /// Position of the person's seat in the flat layout. CustomSeats::mapSeatToCurveSpace() maps it to
        /// the curved hall.
        engine::Vector3 initPos;
        float sizeScaleParameter = 0;
    };

    void SeatPeople();
    void UpdatePositions(float time);

    std::vector<animatorStatusHP> seatStatus;
    CrowdMesh m_crowdMesh;
    int32_t frameCounter = 0;
};
