#include "client/venue/particles/HelloParticle.h"

#include <algorithm>
#include <cmath>

#include "client/venue/seats/CustomSeats.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/scene/Application.h"

/// Creates a block of spectators, and the mesh that shows them. Without a renderer, does nothing.
void HelloParticle::OnStarted() {
    const auto renderer = GetComponent<engine::Renderer>();
    if (!renderer || seatsCols < 1 || seatsRows < 1) return;
    seatStatus.resize(static_cast<size_t>(seatsCols) * static_cast<size_t>(seatsRows));

    const auto sheet = engine::Resources::Load<engine::Texture>("colorSeatSpriteSheet");
    if (!sheet)
        engine::LogError("The sprite sheet of {0} is missing, so its spectators aren't shown",
                         Owner().Name());
    m_crowdMesh = CrowdMesh(*renderer, sheet, seatStatus.size());

    // CrowdMesh has turned off depth writing. Turn it on again for the unlit shader.
    const auto material = renderer->SharedMaterial();
    const bool isUnlit = material && material->Shader() && material->Shader()->Name() == "Unlit";
    if (isUnlit) material->SetInteger("_ZWrite", 1);

    SeatPeople();
    UpdatePositions(/*time=*/0);
}

/// Gives each person a seat, a size and a picture.
void HelloParticle::SeatPeople() {
    const auto columns = static_cast<size_t>(seatsCols);
    const float middle = static_cast<float>(std::max(seatsCols - 1, 1)) * 0.5f;
    const float cellWidth = 1 / static_cast<float>(spriteSheetItemsCols);
    const float cellHeight = 1 / static_cast<float>(spriteSheetItemsRows);
    for (size_t k = 0; k < seatStatus.size(); ++k) {
        const auto column = static_cast<float>(k % columns), row = static_cast<float>(k / columns);

        // This is the position in the flat layout. UpdatePositions() maps it to the curved hall. Each row is
        // shifted sideways by a different distance.
        const float shift = 200 * std::sin(10.1f * row);
        seatStatus[k].initPos = {(column + 0.5f) * seatSpacing - CustomSeats::HalfBlockWidth + shift,
                                 (row + 0.5f) * seatSpacing - CustomSeats::HalfBlockWidth, 0};
        seatStatus[k].sizeScaleParameter = engine::Random::Range(0.0f, 1.0f);

        // Choose a picture. The sheet's first column is for people in the middle of a row, the last one for
        // those at both ends. The sheet's row is random, so that neighbours look different.
        const float distanceFromMiddle = std::abs(column - middle);
        const auto sheetColumn =
            std::floor(distanceFromMiddle * static_cast<float>(spriteSheetItemsCols - 1) / middle);
        const auto sheetRow = static_cast<float>(engine::Random::Range(0, spriteSheetItemsRows));
        m_crowdMesh.SetCell(k, sheetColumn * cellWidth, sheetRow * cellHeight, cellWidth, cellHeight);
    }
}

/// Lets the people sway. Only updates them in every fourth frame.
void HelloParticle::OnFrame() {
    constexpr int32_t FramesPerUpdate = 4;
    const bool isUpdateDue = frameCounter % FramesPerUpdate == 0;
    if (!seatStatus.empty() && isUpdateDue) UpdatePositions(static_cast<float>(engine::Now()));
    // Go back to 0 after 1000 frames, so that the counter never overflows.
    frameCounter = (frameCounter + 1) % 1000;
}

/// Lets people sway, grow and shrink: updates the mesh to what it shows at `time`, in seconds.
void HelloParticle::UpdatePositions(float time) {
    const CrowdMesh::TriangleSize triangle{seatSizeHeight, seatSizeForward, seatSizeHalfWidth};
    const auto columns = static_cast<size_t>(seatsCols);
    for (size_t k = 0; k < seatStatus.size(); ++k) {
        const auto column = static_cast<float>(k % columns), row = static_cast<float>(k / columns);
        const animatorStatusHP& person = seatStatus[k];

        // Rows sway from side to side, each at another time. This changes the position in the flat layout,
        // which is then mapped to the curved hall.
        const float x = person.initPos.x + 6 * std::sin(0.1f * time + 10.1f * row);
        const engine::Vector3 seat = CustomSeats::mapSeatToCurveSpace(x, person.initPos.y);

        // People grow and shrink, each column at another time.
        const float growth =
            seatResizeSineParameter + std::sin(2 * time + column) * (1 - seatResizeSineParameter);
        const float scale = std::max(seatMinimalScaleFactor, person.sizeScaleParameter * growth);
        m_crowdMesh.Place(k, seat, scale, triangle);
    }
    m_crowdMesh.Apply();
}
