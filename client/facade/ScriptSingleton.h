#pragma once

#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// Base class for singletons that only scene scripts (a space's downloaded code) use. `T`: the class for
/// scripts. `ClientsKind`: the client's singleton class, which T extends. T::Instance() returns the T in the
/// scene or creates one. It never returns the client's own singleton.
template <typename T, typename ClientsKind>
class ScriptSingleton : public ClientsKind {
public:
    static engine::Maybe<T> Instance() { return s_place.template Get<T>(false); }
    static engine::Maybe<T> ExistingInstance() { return s_place.template ExistingInstance<T>(); }
    static bool IsInstanceValid() { return s_place.instance.WasSet(); }

private:
    inline static detail::SingletonPlace s_place;
};

}  // namespace Telvo::VR::Vask
