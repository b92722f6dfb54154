#pragma once

#include <array>
#include <string>
#include <vector>

#include "engine/assets/Catalog.h"
#include "engine/ui/widgets/Label.h"
#include "engine/ui/widgets/ScrollView.h"
#include "engine/ui/widgets/Selectable.h"

namespace Telvo::Zuzi::QEL::Loading {

/// A carousel of up to four pictures, each with a text. It moves on to the next picture by itself, or when
/// the user swipes.
///
/// The pictures are in a horizontal strip. So that the carousel can go round endlessly, the strip starts with
/// a copy of the last picture and ends with a copy of the first one. If the carousel is hidden while the
/// strip is being set up, the setup starts again when the carousel is shown.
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
    /// Starts to load up to four pictures from the catalog. `folder`: for example BIGWORLD. The pictures stay
    /// loaded as long as the caller keeps the result, and the carousel can then show them without delay.
    static Loads Fetch(const std::string& folder, int count);

    // The next four functions load pictures and show the carousel. If `count` is greater than four, they use
    // only the first four pictures.
    void OpenPersonalSpaceLoading(int count, std::vector<std::string> texts);
    void OpenBigWorldLoading(int count, std::vector<std::string> texts);
    /// Shows pictures from the catalog. `folder`: for example BIGWORLD.
    void OpenLoading(const std::string& folder, int count, std::vector<std::string> texts);
    /// Shows the pictures that are shipped with the client, and so need no download.
    void OpenMainAssetLoading(int count);
    /// Hides the carousel and releases its pictures.
    void CloseLoading();

    /// Returns the number of the current picture, counted from 1.
    int CurImgIndex() const { return m_currentPicture; }

    void OnBeginDrag(engine::ui::PointerData& data) override;
    void OnDrag(engine::ui::PointerData& data) override;
    void OnEndDrag(engine::ui::PointerData& data) override;
    void OnCreated() override;
    void OnEnabled() override;
    void OnFrame() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(CarouseImage, (engine::Component), (), (),
                         (bg1, dots, images, scrollRect, bigworldPreivew, personalSpacePreview, carouseImgBg,
                          guideText))

private:
    void StartSetup();
    engine::Task<> SetImages();
    engine::Task<> ShowStrip();
    void MakeStrip(engine::Vector2 carouselSize);
    size_t PictureIndexOf(size_t image) const;
    bool HasStrip() const { return m_setupSize != engine::Vector2(); }
    engine::Task<> MoveImage(bool isNext);
    void SetCurrentPicture(int index);
    /// Returns the scroll position, from 0 to 1, at which picture `index` is visible. The first picture has
    /// the index 1.
    float PositionOf(int index) const {
        return static_cast<float>(index) / static_cast<float>(m_pictureCount + 1);
    }
    void ShowDots();
    void ShowGuideText();
    void StopMoving();

    // --- Fields that the template sets

    /// Covers the pictures while they are being set up.
    engine::Ref<engine::SceneObject> bg1;
    /// One dot for each picture. Each dot has the children "Normal" and "Selected", of which one is shown.
    std::vector<engine::Ref<engine::SceneObject>> dots;
    /// The six images in the scroll view, from left to right. `images[0]` shows the last picture again, and
    /// `images[5]` the first one, so that the carousel can go round endlessly.
    std::vector<engine::Ref<engine::ui::Image>> images;
    engine::Ref<engine::ui::ScrollView> scrollRect;
    /// Placeholders that are shown while the first pictures load from the catalog.
    engine::Ref<engine::SceneObject> bigworldPreivew, personalSpacePreview;
    /// Background that is shown while there are no pictures.
    engine::Ref<engine::ui::Image> carouseImgBg;
    engine::Ref<engine::ui::TextGraphic> guideText;

    /// `m_currentPicture`: number of the visible picture, counted from 1.
    int m_pictureCount = EXPECTED_IMG_COUNT, m_currentPicture = 1;
    /// The pictures, without the copies at both ends of the strip. Null for those that haven't loaded.
    std::vector<Sprite> m_pictures;
    /// The texts of the pictures. There may be fewer texts than pictures.
    std::vector<std::string> m_texts;
    /// The requests for pictures from the catalog. They keep the pictures loaded.
    Loads m_loads;
    engine::TaskHandle m_setupTask, m_moveTask;
    /// `m_swipeStart`: horizontal position on the screen where the swipe began. `m_secondsSinceMove`: seconds
    /// since the last movement.
    float m_swipeStart = 0, m_secondsSinceMove = 0;
    /// The carousel's size when the visible pictures were set up; zero if no pictures are visible.
    engine::Vector2 m_setupSize;
    /// Time at which the current pictures appeared, in seconds of real time.
    double m_shownSince = 0;
    /// Whether a new set of pictures has been requested, of which none is visible yet.
    bool m_hasNewPictures = false;
    bool m_isMoving = false, m_isSwiping = false;
    /// Whether the carousel still has to be set up, for new pictures or for a new size.
    bool m_isSettingUp = false;
};

}  // namespace Telvo::Zuzi::QEL::Loading
