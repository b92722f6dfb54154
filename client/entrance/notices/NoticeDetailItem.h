#pragma once

#include <map>
#include <memory>

#include "client/core/BaseXRBehaviour.h"
#include "client/entrance/notices/ComponentPool.h"
#include "client/entrance/notices/HyperlinkText.h"
#include "client/entrance/notices/NoticeDetailData.h"
#include "engine/ui/widgets/Image.h"

namespace Telvo::Zuzi::QEL::Notice {

/// Shows the elements of an announcement one below the other. Its template contains one object for each kind
/// of element: picture, text, line, and two kinds of titles. Each element is shown by a copy of such an
/// object. The template also contains the parent of the copies.
class NoticeDetailItem : public MetaCore::BaseXRBehaviour {
public:
    void Refresh(const NoticeDetailData& data);

    void OnCreated() override { Init(); }
    void OnEnabled() override;
    void OnDisabled() override;

    BOOST_DESCRIBE_CLASS(NoticeDetailItem, (MetaCore::BaseXRBehaviour), (), (), ())

private:
    using Picture = engine::Asset<engine::Texture>;
    using RawImage = engine::ui::RawImage;
    using Texts = ComponentPool<engine::RectangleTransform>;

    void Init();
    void ReleaseAll();
    void ShowElement(const NoticeDatailDataItem& element);
    void ShowTitle(Texts& pool, const std::string& text);
    void ShowText(const std::string& text, bool isEntry);
    void ShowImage(const std::string& url);
    void LoadPicture(RawImage& image, const std::string& url);
    void ShowPicture(RawImage& image, const Picture& picture);

    bool isInit = false;
    engine::Ref<engine::SceneObject> line;
    std::unique_ptr<Texts> linePool, firstTitlePool, secondTitlePool;
    std::unique_ptr<ComponentPool<HyperlinkText>> contentPool;
    std::unique_ptr<ComponentPool<RawImage>> imagePool;
    /// The pictures that have loaded. The keys are their addresses.
    std::map<std::string, Picture> m_pictures;
    /// Increases whenever the shown elements are removed. If it has increased while a picture was loading,
    /// the picture isn't shown: its view may already belong to the next announcement.
    int m_contentNumber = 0;
};

}  // namespace Telvo::Zuzi::QEL::Notice
