#include "client/entrance/notices/NoticeDetailItem.h"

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

void ShowLoading(const SceneObject& picture, bool on) {
    if (const auto sign = picture.Find("LoadingImg")) sign->SetActive(on);
}

}  // namespace

void NoticeDetailItem::Init() {
    if (isInit) return;
    const auto part = [this](int index) -> SceneObject& { return *Utils::Get(index, this); };
    SceneObject& parent = part(5);
    const auto texts = [&](int index) {
        return std::make_unique<Texts>(*part(index).GetComponent<engine::RectangleTransform>(), parent);
    };
    imagePool = std::make_unique<ComponentPool<RawImage>>(*part(0).GetComponent<RawImage>(), parent);
    contentPool =
        std::make_unique<ComponentPool<HyperlinkText>>(*part(1).GetComponent<HyperlinkText>(), parent);
    line = &part(2);
    linePool = texts(2);
    firstTitlePool = texts(3);
    secondTitlePool = texts(4);
    isInit = true;
}

void NoticeDetailItem::OnEnabled() {
    Init();
    ReleaseAll();
    line->SetActive(false);
}

void NoticeDetailItem::OnDisabled() {
    if (!isInit) return;
    for (const auto& image : imagePool->ActiveComponents()) {
        if (image) image->SetPicture(nullptr);
    }
    for (const auto& [url, picture] : std::exchange(imgCashDict, {})) LocalCacheTools::ReleaseTexture(url);
}

void NoticeDetailItem::ReleaseAll() {
    ++m_showCount;
    for (Texts* pool : {linePool.get(), firstTitlePool.get(), secondTitlePool.get()}) pool->ReleaseAll();
    contentPool->ReleaseAll();
    imagePool->ReleaseAll();
}

void NoticeDetailItem::Refresh(const NoticeDetailData& data) {
    ReleaseAll();
    size_t parts = 0, bytes = 0;
    int pictures = 0;
    for (const NoticeDatailDataItem& item : data.datas) {
        bytes += item.detail.size();
        if (++parts > MaxElements || bytes > MaxTextBytes)
            return engine::LogWarning("An announcement is too long, so its end isn't shown");
        if (item.type == Type::Image && ++pictures > MaxPictures) {
            if (pictures == MaxPictures + 1)
                engine::LogWarning("An announcement has too many images, so only the first ones are shown");
            continue;
        }
        const std::string detail = engine::ReplaceAll(item.detail, "&nbsp;", NoBreakSpace);
        if (item.type == Type::FirstTitle)
            ShowTitle(*firstTitlePool, detail);
        else if (item.type == Type::SecondTitle)
            ShowTitle(*secondTitlePool, detail);
        else if (item.type == Type::Line)
            linePool->Spawn(false);
        else if (item.type == Type::Image)
            ShowImage(detail);
        else if (!detail.empty())
            ShowText(detail, item.haveLi && detail != "\n");
    }
}

void NoticeDetailItem::ShowTitle(Texts& pool, const std::string& text) {
    pool.Spawn(true).Owner().GetComponentBelow<TextGraphic>(true)->SetText(text);
}

void NoticeDetailItem::ShowText(const std::string& text, bool isEntry) {
    HyperlinkText& view = contentPool->Spawn(true);
    const std::string indent = std::string(NoBreakSpace) + NoBreakSpace;
    view.SetText(text == "\n" ? indent : isEntry ? indent + text : text);
    for (const auto& image : view.Owner().GetComponentsBelow<engine::ui::Image>(true)) {
        image->Owner().SetActive(isEntry);
        break;
    }
}

void NoticeDetailItem::ShowImage(const std::string& url) {
    RawImage& image = imagePool->Spawn(true);
    image.SetPicture(nullptr);
    image.SetColour({0.1f, 0.1f, 0.1f, 1});
    ShowLoading(image.Owner(), true);
    if (const auto known = imgCashDict.find(url); known != imgCashDict.end() && known->second)
        return Show(image, known->second);
    // Load only web addresses. Any other address would be read as a file on this device.
    const auto address = engine::Url::Parse(url);
    if (!address || (address->scheme != "http" && address->scheme != "https")) {
        engine::LogError("Invalid address of an image in an announcement: {0}", url);
        return;
    }
    const auto loaded = [this, url, view = engine::Ref(&image), showing = m_showCount](
                            int32_t code, const Picture& picture) {
        if (code != LocalCacheTools::Success || !picture) return;
        imgCashDict[url] = picture;
        if (view && showing == m_showCount && view->Owner().ActiveInHierarchy()) Show(*view, picture);
    };
    constexpr MetaCore::PictureLimits Limits{4096, 1280, std::chrono::seconds(30)};
    LocalCacheTools::LoadTexture2D(url, {this, loaded}, Limits);
}

void NoticeDetailItem::Show(RawImage& image, const Picture& picture) {
    picture->wrap = engine::TextureWrap::Clamp;
    image.SetPicture(picture);
    image.SetColour(engine::Colour::White());
    ShowLoading(image.Owner(), false);
    // Make the picture as wide as the text, and keep its aspect ratio.
    const float ratio = static_cast<float>(picture->Height()) / static_cast<float>(picture->Width());
    const auto column = image.Owner().GetComponentAbove<engine::ui::LayoutGroup>();
    const auto room = image.GetComponent<engine::ui::LayoutElement>();
    if (!column || !room) return;
    // Calculate the picture's width from the layout group that contains it: a new image has no width yet.
    const float width = column->Rectangle().Size().x - column->padding.left - column->padding.right;
    room->SetPreferredHeight(width * ratio);
}

}  // namespace Telvo::Zuzi::QEL::Notice
