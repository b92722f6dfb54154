#pragma once

#include "client/facade/media/FilmScreen.h"
#include "outside/market/scripts/Script.h"

namespace Market {

/// A screen that shows a film again and again, with the sound from there.
class Cinema final : public Script {
public:
    std::string title;
    /// The film's address.
    std::string film;

    BOOST_DESCRIBE_CLASS(Cinema, (Script), (title, film), (), ())

private:
    void Show() override;
    /// All who stand before it see the same moment.
    void CatchUp();

    engine::Ref<Telvo::VR::Vask::FilmScreen> m_screen;
};

}  // namespace Market
