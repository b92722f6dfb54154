#pragma once

#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// The system's back key, which is Escape on a keyboard: quits when it's pressed twice.
class KeyCodeManager : public SingletonDontDestroy<KeyCodeManager> {
public:
    /// Seconds between the two.
    static constexpr double ANDROID_QUIT_TIME = 2;

    /// Being asked for is what makes it.
    void Init() {}

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(KeyCodeManager, (SingletonDontDestroy<KeyCodeManager>), (), (), ())

private:
    /// When it was pressed first; 0 for not yet.
    double quitTime = 0;
};

}  // namespace Telvo::VR::Vask
