#pragma once

#include "client/framework/Singleton.h"

namespace Telvo::VR::Vask {

/// For a form of one of the client's singletons that scripts have for themselves: T::Instance() is the
/// scene's T or one made for it, and never the client's own.
template <typename T, typename ClientsKind>
class OwnInstance : public ClientsKind {
public:
    static engine::Maybe<T> Instance() { return s_place.template Get<T>(false); }
    static engine::Maybe<T> Existing() { return s_place.template Existing<T>(); }
    static bool IsInstanceValid() { return s_place.instance.WasSet(); }

private:
    inline static detail::SingletonPlace s_place;
};

}  // namespace Telvo::VR::Vask
