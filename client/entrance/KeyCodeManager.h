#pragma once

#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// Quits the application when the user presses the back key twice. On a keyboard, that is Escape.
class KeyCodeManager : public SingletonDontDestroy<KeyCodeManager> {
public:
    /// Maximum time between the two presses of the back key, in seconds.
    static constexpr double ANDROID_QUIT_TIME = 2;

    /// Does nothing. It only exists for the call `Instance()->Init()`, in which Instance() creates the
    /// component.
    void Init() {}

    void OnFrame() override;

    BOOST_DESCRIBE_CLASS(KeyCodeManager, (SingletonDontDestroy<KeyCodeManager>), (), (), ())

private:
    /// Time of the first press of the back key, in seconds of real time. 0 if the key wasn't pressed within
    /// the last ANDROID_QUIT_TIME seconds.
    double m_firstPress = 0;
};

}  // namespace Telvo::VR::Vask
