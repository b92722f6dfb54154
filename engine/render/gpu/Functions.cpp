#include "engine/render/gpu/Functions.h"

#include <stdexcept>

namespace engine {

GlFunctions gl;

namespace {

template <typename R, typename... Args>
R DoNothing(Args...) {
    return R();
}
/// Sets a function pointer to the DoNothing() with the same parameters.
template <typename R, typename... Args>
void ReplaceByNoOp(R (*&function)(Args...)) {
    function = &DoNothing<R, Args...>;
}

}  // namespace

void GlFunctions::Load(void* (*find)(const char* name)) {
    std::string missing;
#define F(name)                                                \
    name = reinterpret_cast<decltype(name)>(find("gl" #name)); \
    if (!name) missing += missing.empty() ? "gl" #name : ", gl" #name;
    ENGINE_GL_FUNCTIONS(F)
#undef F
    if (!missing.empty())
        throw std::runtime_error("The graphics driver lacks these functions of OpenGL ES 3.2: " + missing);
}

GlFunctions GlFunctions::NoOps() {
    GlFunctions functions;
#define F(name) ReplaceByNoOp(functions.name);
    ENGINE_GL_FUNCTIONS(F)
#undef F
    return functions;
}

}  // namespace engine
