#pragma once

#include <array>
#include <string>
#include <vector>

#include "engine/assets/Catalog.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/ScrollView.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::Loading {

/// Up to four pictures in a strip, with a text for each, that slide on by themselves or by a swipe.
///
/// The strip's first and last place repeat the last and the first picture, so that it goes on for ever. It
/// begins anew when it was hidden while it was set up.
class CarouseImage : public engine::Component,
                     public engine::ui::BeginDragHandler,
                     public engine::ui::DragHandler,
                     public engine::ui::EndDragHandler {
public:
    static constexpr int EXPECTED_IMG_COUNT = 4;
    /// Seconds from one picture to the next.
    static constexpr float CAROUSE_INTERVAL = 4.5f;
    static constexpr const char *PERSONAL_SPACE = "PersonalSpace", *BIGWORLD = "BigWorld";

    using Sprite = engine::Asset<engine::ui::Sprite>;
    using Loads = std::vector<std::shared_ptr<engine::AssetLoad<engine::ui::Sprite>>>;
    /// A set of the catalog, by its folder. Who asks beforehand, and keeps the answer, sees it at once.
    static Loads Fetch(const std::string& folder, int imgCount);

    // Each shows the carousel. Of more than four pictures, the first four count.
    void OpenPersonalSpaceLoading(int imgCount, std::vector<std::string> texts);
    void OpenBigWorldLoading(int imgCount, std::vector<std::string> texts);
    /// Any other set of the catalog, by its folder.
    void OpenLoading(const std::string& folder, int imgCount, std::vector<std::string> texts);
    /// The pictures that are there before any download.
    void OpenMainAssetLoading(int imgCount);
    /// Hides it and lets go of its pictures.
    void CloseLoading();

    /// From 1 on.
    int CurImgIndex() const { return curImgIndex; }

    void OnBeginDrag(engine::ui::PointerData& data) override;
    void OnDrag(engine::ui::PointerData& data) override;
    void OnEndDrag(engine::ui::PointerData& data) override;
    void OnEnabled() override;
    void OnFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(CarouseImage, (engine::Component), (), (),
                         (bg1, dots, images, scrollRect, bigworldPreivew, personalSpacePreview, carouseImgBg,
                          guideText))

private:
    /// Once the pictures are asked for.
    void Begin();
    engine::Task<> SetImages();
    /// As soon as its place has a size.
    engine::Task<> ShowStrip();
    void MakeStrip(engine::Vector2 place);
    bool HasStrip() const { return m_size != engine::Vector2(); }
    engine::Task<> MoveImage(bool isNext);
    void SetCurImgIndex(int index);
    /// Of the strip, with this picture in view.
    float PositionOf(int index) const { return static_cast<float>(index) / static_cast<float>(imgCount + 1); }
    void ShowDots();
    void ShowGuideText();
    void Rest();

    // --- Of the template

    /// Covers the strip while it is set up.
    engine::Ref<engine::SceneObject> bg1;
    /// Each with the children "Normal" and "Selected".
    std::vector<engine::Ref<engine::SceneObject>> dots;
    /// Six, from left to right.
    std::vector<engine::Ref<engine::ui::Image>> images;
    engine::Ref<engine::ui::ScrollView> scrollRect;
    /// Shown while a set comes from the catalog.
    engine::Ref<engine::SceneObject> bigworldPreivew, personalSpacePreview;
    /// Shown while there is no set.
    engine::Ref<engine::ui::Image> carouseImgBg;
    engine::Ref<engine::ui::TextGraphic> guideText;

    int imgCount = EXPECTED_IMG_COUNT, curImgIndex = 1;
    std::vector<Sprite> bgSprites;
    std::vector<std::string> guideTextList;
    Loads handles;
    engine::TaskHandle setImg, moveImg;
    float startDragPos = 0, timer = 0;
    /// For which the strip was made; none without one.
    engine::Vector2 m_size;
    /// When its pictures came.
    double m_since = 0;
    /// Other pictures were asked for than those in the strip.
    bool m_isNew = false;
    bool isMoving = false, isDragging = false;
    /// A set is up whose strip isn't ready.
    bool m_waits = false;
};

}  // namespace Telvo::Zuzi::QEL::Loading
