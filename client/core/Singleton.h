#pragma once

namespace Telvo::Zuzi::QEL::MetaCore {

/// The one plain object of a kind, made on first use from any thread. New classes take Telvo::VR::Singleton;
/// this one is for those that session modules know by these names.
template <typename T>
class Singleton {
public:
    static T& Instance() { return SingletonCreator::Get(); }
    static T& Inst() { return SingletonCreator::Get(); }

private:
    struct SingletonCreator {
        /// Never destroyed, since others may still ask for it while the process ends.
        static T& Get() {
            static T* const instance = new T;
            return *instance;
        }
    };
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
