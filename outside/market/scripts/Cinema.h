#pragma once

#include "client/facade/media/FilmScreen.h"
#include "outside/market/scripts/Script.h"

namespace Market {

/// A screen that plays a film in a loop. The sound comes from the screen.
class Cinema final : public Script {
public:
    std::string title;
    /// Address of the film, such as "films/Ostrel.mp4".
    std::string film;

    BOOST_DESCRIBE_CLASS(Cinema, (Script), (title, film), (), ())

private:
    void Show() override;
    void CreateScreen();
    void SyncToClock();

    engine::Ref<Telvo::VR::Vask::FilmScreen> m_screen;
};

}  // namespace Market
