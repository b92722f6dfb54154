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

/// The sprite sheets for crowds.
BOOST_DEFINE_ENUM_CLASS(Texture2DOption, male5, female51, female52)

/// Draws a group of spectators as one mesh. Each person is an upright quad that is turned to the camera. All
/// people of a group are at a similar height: above the player, level with the player, or below. They come,
/// sit, clap and leave. For each moment, the CodeBook finds the right cell of the sprite sheet.
class RenderQuads : public engine::Component {
public:
    Texture2DOption texture2DOption = Texture2DOption::female51;
    CodeBook::OrientationAngle orientation = CodeBook::OrientationAngle::Horizontal;
    float luminance = 1;
    /// Width and height of a person's quad in metres, before it's scaled by RenderQuadsManager::size.
    float width = 2, height = 5;
    /// The compute shader with which GetGoodTexture() changes colours.
    engine::Asset<engine::Shader> computeShader;

    /// Number of frames in an animation cycle.
    static constexpr int32_t StripLength = 80;
    /// One texture per frame of a cycle, for scripts that load them one by one. This class doesn't draw them.
    std::array<engine::Asset<engine::Texture>, StripLength> textures;

    /// The people in this group: their number, states and positions. The manager sets the number.
    int32_t actualPeopleNum = 0;
    std::vector<animatorStatus> states;
    std::vector<PositionInfo> poses;

    /// Makes room for `actualPeopleNum` people. SetSeat() then sets their seats.
    void StartLoad(RenderQuadsManager& manager);
    /// Gives the seat `seatID`, an index in the list of all seats, to person number `idx`.
    void SetSeat(int32_t seatID, int32_t idx);
    /// Resets all people and starts to load the sprite sheet in the background.
    void Init();
    /// Loads the sprite sheet again, and calls `onFinish` afterwards. If the sheet is missing, doesn't call
    /// it.
    void loadTexture(std::function<void()> onFinish);
    /// Releases `textures`, but not the sprite sheet that loadTexture() has loaded.
    void unLoadTexture() { textures = {}; }
    /// Updates the people. The manager calls this in each fixed step; only every second call has an effect.
    void OnFixedUpdate();
    /// Returns whether the initial audience is complete: false until people have been seated according to the
    /// first head counts. Also returns true if the sprite sheet is missing, since nobody is drawn then.
    bool Filled() const { return !m_loading.Running() && (!isInited || !m_isFirstUpdate); }

    void OnEnabled() override;

    static void SetupBlendMode(engine::Material& material);

    /// Returns a copy of `texture` in other colours. `hueShift` rotates the hue, where 1 is a full circle.
    /// `saturationShift` is added to the saturation. `target` is a buffer for the calculation: it must have
    /// the same size as `texture`, and must have been created with `randomWrite`.
    engine::Asset<engine::Texture> GetGoodTexture(const engine::Asset<engine::Texture>& texture,
                                                  const engine::Asset<engine::RenderTexture>& target,
                                                  float hueShift, float saturationShift);
    /// Copies `renderTexture` to `texture`, which must have the same size, and returns `texture`. As a side
    /// effect, `renderTexture` becomes the active render target.
    static engine::Asset<engine::Texture> toTexture2D(
        const engine::Asset<engine::RenderTexture>& renderTexture,
        const engine::Asset<engine::Texture>& texture);

    BOOST_DESCRIBE_CLASS(RenderQuads, (engine::Component),
                         (texture2DOption, orientation, luminance, width, height, computeShader), (), ())

private:
    /// Each person is drawn on a quad.
    static constexpr size_t CornersPerQuad = 4;

    /// The direction from which a person is seen. `sin` and `cos`: sine and cosine of the horizontal
    /// direction from the camera to the person. `dot` and `cross`: dot and cross product of two directions:
    /// from the player to the person's seat, and the seat's `dirToCenter`.
    struct View {
        float sin = 0, cos = 1;
        float dot = 0, cross = 0;
        /// Row for this direction in each block of the sprite sheet.
        int32_t row = 0;
        /// Index of the cell that is drawn, or -1 if nobody is drawn.
        int32_t cell = -1;
    };

    /// What has changed since the last update.
    struct Changes {
        /// Whether there was no last update.
        bool isFirstUpdate;
        bool hasCameraMoved, hasPlayerMoved;
    };

    engine::Task<> AsyncLoadResource(std::function<void()> onFinish);
    void InitPeople();
    void InitMesh();
    void UpdateState();
    void UpdatePerson(size_t person, const Changes& changes);
    void UpdateMesh();
    void UpdateSeatAngle(size_t person);
    void ChooseSheetRow(size_t person);
    const CodeBook::CodeBook::HashIdx* FindCell(size_t person);
    void ShowPicture(size_t person);
    void MovePerson(size_t person);
    void AdvanceFrame(animatorStatus& status) const;
    void PlaceQuad(size_t person);

    engine::Ref<RenderQuadsManager> m_manager;
    engine::TaskHandle m_loading;
    engine::Asset<engine::ComputeShader> m_colourShift;
    engine::Asset<engine::Material> m_material;
    engine::Asset<engine::Texture> m_sheet;
    engine::Asset<engine::Mesh> m_mesh;
    std::vector<engine::Vector3> m_vertices, m_normals;
    std::vector<engine::Vector2> m_uv;
    std::vector<View> m_views;

    CodeBook::CodeHeader m_header;
    std::shared_ptr<const CodeBook::CodeBook::Index> m_sheetIndex;
    int32_t m_sheetRows = 1, m_sheetColumns = 1;

    engine::Vector3 m_cameraPosition, m_playerPosition;
    /// Number of updates to wait until people are drawn.
    int32_t m_updatesToWait = 0;
    /// How often OnFixedUpdate() has been called while the sprite sheet was loaded.
    uint32_t m_fixedSteps = 0;
    /// Whether the sprite sheet has been loaded.
    bool isInited = false;
    /// Whether people haven't got their first states yet.
    bool m_isFirstUpdate = true;
    /// Whether m_vertices and m_normals, or m_uv, have changed since the mesh was updated.
    bool m_verticesChanged = false, m_uvChanged = false;
    bool m_loggedMissingCell = false;
};
