#pragma once

#include "engine/media/web/WebPage.h"

namespace Hotfix {

/// A sign that opens the coin shop in a window when the user taps it.
class ShopSign : public engine::Component {
public:
    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(ShopSign, (engine::Component), (), (), ())
};

/// A board with the town's news, as a web page that loads when the user stays near it. A tap opens the page
/// in a window, where it's easier to read.
class NewsBoard : public engine::Component {
public:
    engine::Ref<engine::WebPage> page;
    /// Distance from the board in metres. The page loads when the user has stayed within it for a moment.
    float readDistance = 9;

    void OnCreated() override;

    BOOST_DESCRIBE_CLASS(NewsBoard, (engine::Component), (page, readDistance), (), ())

private:
    engine::Task<> LoadWhenNear();
    engine::Task<> LoadAgainLater();

    engine::TaskHandle m_loading;
};

}  // namespace Hotfix
