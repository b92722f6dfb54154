#include "client/venue/particles/HelloParticle.h"

#include <algorithm>
#include <cmath>

#include "client/venue/seats/CustomSeats.h"
#include "engine/assets/Resources.h"
#include "engine/base/Log.h"
#include "engine/base/Random.h"
#include "engine/scene/Application.h"

void HelloParticle::OnStarted() {
    const auto renderer = GetComponent<engine::Renderer>();
    if (!renderer || seatsCols < 1 || seatsRows < 1) return;
    const auto columns = static_cast<size_t>(seatsCols);
    seatStatus.resize(columns * static_cast<size_t>(seatsRows));
    const auto sheet = engine::Resources::Load<engine::Texture>("colorSeatSpriteSheet");
    if (!sheet)
        engine::LogError("The sprite sheet of {0} is missing, so its spectators aren't shown",
                         Owner().Name());
    m_crowdMesh = CrowdMesh(*renderer, sheet, seatStatus.size());
    const auto material = renderer->SharedMaterial();
    if (material && material->Shader() && material->Shader()->Name() == "Unlit")
        material->SetInteger("_ZWrite", 1);
    const float width = 1 / static_cast<float>(spriteSheetItemsCols);
    const float height = 1 / static_cast<float>(spriteSheetItemsRows);
    const float middle = static_cast<float>(std::max(seatsCols - 1, 1)) * 0.5f;
    for (size_t k = 0; k < seatStatus.size(); ++k) {
        const auto column = static_cast<float>(k % columns), row = static_cast<float>(k / columns);
        seatStatus[k].initPos = {(column + 0.5f) * seatSpacing - 299 + 200 * std::sin(10.1f * row),
                                 (row + 0.5f) * seatSpacing - 299, 0};
        seatStatus[k].sizeScaleParameter = engine::Random::Range(0.0f, 1.0f);
        const auto picture =
            std::floor(std::abs(column - middle) * static_cast<float>(spriteSheetItemsCols - 1) / middle);
        const auto look = static_cast<float>(engine::Random::Range(0, spriteSheetItemsRows));
        m_crowdMesh.SetCell(k, picture * width, look * height, width, height);
    }
    UpdatePositions(0);
}

void HelloParticle::OnFrame() {
    if (!seatStatus.empty() && frameCounter % 4 == 0) UpdatePositions(static_cast<float>(engine::Now()));
    frameCounter = (frameCounter + 1) % 1000;
}

void HelloParticle::UpdatePositions(float time) {
    const auto columns = static_cast<size_t>(seatsCols);
    for (size_t k = 0; k < seatStatus.size(); ++k) {
        const auto column = static_cast<float>(k % columns), row = static_cast<float>(k / columns);
        const animatorStatusHP& person = seatStatus[k];
        const float sway =
            seatResizeSineParameter + std::sin(2 * time + column) * (1 - seatResizeSineParameter);
        m_crowdMesh.Place(k,
                          CustomSeats::mapSeatToCurveSpace(
                              person.initPos.x + 6 * std::sin(0.1f * time + 10.1f * row), person.initPos.y),
                          std::max(seatMinimalScaleFactor, person.sizeScaleParameter * sway),
                          {seatSizeHeight, seatSizeForward, seatSizeHalfWidth});
    }
    m_crowdMesh.Apply();
}
