#pragma once

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "client/venue/seats/CodeBook.h"
#include "client/venue/seats/Seats.h"
#include "engine/render/Compute.h"
#include "engine/render/Renderer.h"

class RenderQuadsManager;

/// The sheets that a crowd is cut from.
BOOST_DEFINE_ENUM_CLASS(Texture2DOption, male5, female51, female52)

/// Draws a part of the audience that is seen from one height: one mesh with an upright picture for everybody,
/// turned to the camera. People come, sit, clap and go; the code book finds the picture for it.
class RenderQuads : public engine::Component {
public:
    Texture2DOption texture2DOption = Texture2DOption::female51;
    CodeBook::OrientationAngle orientation = CodeBook::OrientationAngle::Horizontal;
    float luminance = 1;
    /// Of one picture, before the manager's scale.
    float width = 2, height = 5;
    /// For GetGoodTexture().
    engine::Asset<engine::Shader> computeShader;

    /// Pictures in a strip.
    static constexpr int32_t StripLength = 80;
    /// For scripts that bring the pictures of a strip one by one.
    std::array<engine::Asset<engine::Texture>, StripLength> textures;

    /// Everybody, as the manager deals the seats.
    int32_t actualPeopleNum = 0;
    std::vector<animatorStatus> states;
    std::vector<PositionInfo> poses;

    void StartLoad(RenderQuadsManager& manager);
    void SetSeat(int32_t seatID, int32_t idx);
    /// Loads the sheet, beside the frames.
    void Init();
    /// The sheet once more. Without one `onFinish` isn't called.
    void loadTexture(std::function<void()> onFinish);
    /// Gives up `textures`.
    void unLoadTexture() { textures = {}; }
    /// Every second one of the manager's steps counts.
    void OnFixedUpdate();
    /// Whoever should be there from the start can be seen. Without a sheet that is nobody.
    bool Filled() const { return !m_loading.Running() && (!isInited || !ifFirstUpdateAction); }

    void OnEnabled() override;

    static void SetupBlendMode(engine::Material& material);

    /// The sheet in other colours: hues turned by a part of their circle, and stronger or weaker. `target`
    /// has its size, and randomWrite.
    engine::Asset<engine::Texture> GetGoodTexture(const engine::Asset<engine::Texture>& texture,
                                                  const engine::Asset<engine::RenderTexture>& target,
                                                  float colorshift, float sshift);
    /// Fills a texture of the same size.
    static engine::Asset<engine::Texture> toTexture2D(
        const engine::Asset<engine::RenderTexture>& renderTexture,
        const engine::Asset<engine::Texture>& texture);

    BOOST_DESCRIBE_CLASS(RenderQuads, (engine::Component),
                         (texture2DOption, orientation, luminance, width, height, computeShader), (), ())

private:
    /// Where somebody is seen from.
    struct View {
        float sin = 0, cos = 1;
        float dot = 0, cross = 0;
        /// The row of the sheet.
        int32_t row = 0;
        /// What is shown of it; -1 is nothing yet.
        int32_t cell = -1;
    };

    engine::Task<> AsyncLoadResource(std::function<void()> onFinish);
    void InitMesh();
    void UpdateState();
    void LookAtSeat(size_t person);
    void NextState(size_t person);
    void ShowPicture(size_t person);
    void Move(size_t person);
    void StepStrip(animatorStatus& status) const;
    void PlaceQuad(size_t person);

    engine::Ref<RenderQuadsManager> m_manager;
    engine::TaskHandle m_loading;
    engine::Asset<engine::ComputeShader> m_colourShift;
    engine::Asset<engine::Material> mat;
    engine::Asset<engine::Texture> texture0;
    engine::Asset<engine::Mesh> m_mesh;
    std::vector<engine::Vector3> m_vertices, m_normals;
    std::vector<engine::Vector2> m_uv;
    std::vector<View> m_views;

    CodeBook::CodeHeader m_header;
    std::shared_ptr<const CodeBook::CodeBook::Index> hashArray;
    int32_t imgRowsCount = 1, imgColsCount = 1;

    engine::Vector3 currentCameraPos, currentPlayerPos;
    int32_t startcountdown = 0;
    uint32_t every_n_frame = 0;
    bool isInited = false;
    bool ifFirstUpdateAction = true;
    bool m_placesChanged = false, m_cellsChanged = false, m_toldOfGap = false;
};
