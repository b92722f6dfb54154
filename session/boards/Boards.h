#pragma once

#include "engine/media/web/WebPage.h"

namespace Hotfix {

/// Opens the coin shop over the space when it is tapped.
class ShopSign : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ShopSign, (engine::Component), (), (), ())
};

/// The town's news on a board, as a page for whoever stays near enough. A tap opens it in a window, since few
/// can read what stands there.
class NewsBoard : public engine::Component {
public:
    engine::Ref<engine::WebPage> page;
    /// Metres.
    float readDistance = 9;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NewsBoard, (engine::Component), (page, readDistance), (), ())

private:
    engine::Task<> Follow();
};

}  // namespace Hotfix
