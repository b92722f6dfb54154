#pragma once

namespace Telvo::Zuzi::QEL::MetaCore {

/// Base class of singletons that aren't components. The first access creates the instance, and may happen on
/// any thread.
///
/// Use Telvo::VR::Singleton for new classes. This one is only for classes that downloaded modules already
/// access with Inst() or Instance().
template <typename T>
class Singleton {
public:
    static T& Instance() { return SingletonCreator::Get(); }
    static T& Inst() { return SingletonCreator::Get(); }

private:
    struct SingletonCreator {
        /// The instance is never destroyed, because other code may still use it while the process exits.
        static T& Get() {
            static T* const instance = new T;
            return *instance;
        }
    };
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
