#include "client/entrance/notices/NoticeDetailItem.h"

#include <algorithm>
#include <span>

#include "client/core/Utils.h"
#include "client/core/assets/LocalCacheTools.h"
#include "engine/base/Log.h"
#include "engine/base/Text.h"
#include "engine/net/Url.h"
#include "engine/render/Texture.h"
#include "engine/ui/layout/Groups.h"

namespace Telvo::Zuzi::QEL::Notice {

using engine::SceneObject;
using engine::ui::TextGraphic;
using MetaCore::LocalCacheTools;
using MetaCore::Utils;
using Type = NoticeDetailItemType;

namespace {

/// Limits for an announcement: number of elements, and total length of the texts in bytes. Without limits, a
/// huge announcement could freeze the client, because all of it is laid out within one frame. Real ones are
/// much shorter.
constexpr size_t MaxElements = 1000, MaxTextBytes = 200'000;
/// Maximum number of pictures in an announcement. Each picture takes megabytes of memory while the
/// announcement is open.
constexpr int MaxPictures = 20;

constexpr const char* NoBreakSpace = "\u00A0";

/// Returns how many of the elements are within the limits.
size_t CountWithinLimits(const std::vector<NoticeDatailDataItem>& elements) {
    size_t count = 0, bytes = 0;
    while (count < std::min(elements.size(), MaxElements)) {
        bytes += elements[count].detail.size();
        if (bytes > MaxTextBytes) break;
        ++count;
    }
    return count;
}

void ShowLoading(const SceneObject& picture, bool on) {
    if (const auto symbol = picture.Find("LoadingImg")) symbol->SetActive(on);
}

}  // namespace

/// Creates the pools from which ShowElement() gets its objects.
void NoticeDetailItem::Init() {
    if (isInit) return;

    // Indices of the objects that the template lists: one for each kind of element, and their parent.
    enum Part { ImagePart, ContentPart, LinePart, FirstTitlePart, SecondTitlePart, ParentPart };
    const auto part = [this](Part index) -> SceneObject& { return *Utils::Get(index, this); };
    SceneObject& parent = part(ParentPart);
    const auto createPool = [&](Part index) {
        return std::make_unique<Texts>(*part(index).GetComponent<engine::RectangleTransform>(), parent);
    };
    imagePool = std::make_unique<ComponentPool<RawImage>>(*part(ImagePart).GetComponent<RawImage>(), parent);
    contentPool = std::make_unique<ComponentPool<HyperlinkText>>(
        *part(ContentPart).GetComponent<HyperlinkText>(), parent);
    line = &part(LinePart);
    linePool = createPool(LinePart);
    firstTitlePool = createPool(FirstTitlePart);
    secondTitlePool = createPool(SecondTitlePart);
    isInit = true;
}

void NoticeDetailItem::OnEnabled() {
    Init();
    // Remove the elements that were shown before this object was hidden.
    ReleaseAll();
    // Hide the template for separator lines: only its copies are shown.
    line->SetActive(false);
}

void NoticeDetailItem::OnDisabled() {
    if (!isInit) return;

    // Free the memory of the pictures.
    for (const auto& image : imagePool->ActiveComponents()) {
        if (image) image->SetPicture(nullptr);
    }
    for (const auto& [url, picture] : std::exchange(m_pictures, {})) LocalCacheTools::ReleaseTexture(url);
}

/// Removes all elements that are shown.
void NoticeDetailItem::ReleaseAll() {
    // Pictures that are still loading belong to the old elements. LoadPicture() doesn't show them if this
    // number has changed.
    ++m_contentNumber;
    for (Texts* pool : {linePool.get(), firstTitlePool.get(), secondTitlePool.get()}) pool->ReleaseAll();
    contentPool->ReleaseAll();
    imagePool->ReleaseAll();
}

/// Shows the elements of an announcement.
void NoticeDetailItem::Refresh(const NoticeDetailData& data) {
    ReleaseAll();
    const size_t count = CountWithinLimits(data.datas);
    int pictures = 0;
    for (const NoticeDatailDataItem& element : std::span(data.datas).first(count)) {
        if (element.type == Type::Image) {
            ++pictures;
            // Log this only once.
            if (pictures == MaxPictures + 1)
                engine::LogWarning("An announcement has too many images, so only the first ones are shown");
            if (pictures > MaxPictures) continue;
        }
        ShowElement(element);
    }
    if (count < data.datas.size()) engine::LogWarning("An announcement is too long, so its end isn't shown");
}

void NoticeDetailItem::ShowElement(const NoticeDatailDataItem& element) {
    const std::string detail = engine::ReplaceAll(element.detail, "&nbsp;", NoBreakSpace);
    // A line break gets no bullet point, even at the start of a list entry.
    const bool hasBullet = element.haveLi && detail != "\n";
    if (element.type == Type::FirstTitle)
        ShowTitle(*firstTitlePool, detail);
    else if (element.type == Type::SecondTitle)
        ShowTitle(*secondTitlePool, detail);
    else if (element.type == Type::Line)
        linePool->Spawn(/*needResetScale=*/false);
    else if (element.type == Type::Image)
        ShowImage(detail);
    else if (!detail.empty())
        ShowText(detail, hasBullet);
}

void NoticeDetailItem::ShowTitle(Texts& pool, const std::string& text) {
    engine::SceneObject& title = pool.Spawn(/*needResetScale=*/true).Owner();
    title.GetComponentBelow<TextGraphic>(/*withInactive=*/true)->SetText(text);
}

/// Shows a text. `isEntry`: whether it's a list entry, which has a bullet point.
void NoticeDetailItem::ShowText(const std::string& text, bool isEntry) {
    HyperlinkText& view = contentPool->Spawn(/*needResetScale=*/true);
    const std::string indent = std::string(NoBreakSpace) + NoBreakSpace;
    // A line break becomes an empty line: a label with nothing but spaces.
    if (text == "\n")
        view.SetText(indent);
    else
        view.SetText(isEntry ? indent + text : text);

    // The first image in the view is the bullet point of a list entry.
    const auto bullet = view.Owner().GetComponentBelow<engine::ui::Image>(/*withInactive=*/true);
    if (bullet) bullet->Owner().SetActive(isEntry);
}

void NoticeDetailItem::ShowImage(const std::string& url) {
    // Show a dark area until the picture has loaded.
    RawImage& image = imagePool->Spawn(/*needResetScale=*/true);
    image.SetPicture(nullptr);
    image.SetColour({0.1f, 0.1f, 0.1f, 1});
    ShowLoading(image.Owner(), true);

    const auto known = m_pictures.find(url);
    if (known != m_pictures.end() && known->second)
        ShowPicture(image, known->second);
    else
        LoadPicture(image, url);
}

/// Loads the picture at `url`, and shows it in `image` unless another announcement is open by then.
void NoticeDetailItem::LoadPicture(RawImage& image, const std::string& url) {
    // Load only web addresses. Any other address would be read as a file on this device.
    const auto address = engine::Url::Parse(url);
    if (!address || (address->scheme != "http" && address->scheme != "https")) {
        engine::LogError("Invalid address of an image in an announcement: {0}", url);
        return;
    }

    const auto onLoaded = [this, url, view = engine::Ref(&image), contentNumber = m_contentNumber](
                              int32_t code, const Picture& picture) {
        if (code != LocalCacheTools::Success || !picture) return;
        m_pictures[url] = picture;
        const bool isSameAnnouncement = contentNumber == m_contentNumber;
        if (view && isSameAnnouncement && view->Owner().ActiveInHierarchy()) ShowPicture(*view, picture);
    };
    constexpr MetaCore::PictureLimits Limits{
        .longestSide = 4096, .maxWidth = 1280, .timeout = std::chrono::seconds(30)};
    LocalCacheTools::LoadTexture2D(url, {this, onLoaded}, Limits);
}

void NoticeDetailItem::ShowPicture(RawImage& image, const Picture& picture) {
    // Without this, the picture's borders would get some colour from the opposite border.
    picture->wrap = engine::TextureWrap::Clamp;
    image.SetPicture(picture);
    image.SetColour(engine::Colour::White());
    ShowLoading(image.Owner(), false);

    // Make the picture as wide as the text, and keep its aspect ratio.
    const float ratio = static_cast<float>(picture->Height()) / static_cast<float>(picture->Width());
    const auto column = image.Owner().GetComponentAbove<engine::ui::LayoutGroup>();
    const auto element = image.GetComponent<engine::ui::LayoutElement>();
    if (!column || !element) return;
    // Calculate the picture's width from the layout group that contains it: a new image has no width yet.
    const float width = column->Rectangle().Size().x - column->padding.left - column->padding.right;
    element->SetPreferredHeight(width * ratio);
}

}  // namespace Telvo::Zuzi::QEL::Notice
