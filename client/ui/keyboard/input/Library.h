#pragma once

#include "client/world/native/NativeFunction.h"
#include "outside/libs/include/input_method.h"

namespace Telvo::VR::IME {

/// The functions of the native library that contains the pinyin engine. Tests can replace each of them.
struct Library {
    template <typename Signature>
    using Function = Zuzi::QEL::Frame::Common::NativeFunction<Signature>;
    static constexpr const char* DLL_NAME = "input_method";

#define INPUT_METHOD_FUNCTION(name) inline static Function<decltype(::name)> name{DLL_NAME, #name};
    INPUT_METHOD_FUNCTION(session_open)
    INPUT_METHOD_FUNCTION(session_close)
    INPUT_METHOD_FUNCTION(cmd_click_clear)
    INPUT_METHOD_FUNCTION(cmd_change_mode)
    INPUT_METHOD_FUNCTION(cmd_click_codes)
    INPUT_METHOD_FUNCTION(cmd_click_backspace)
    INPUT_METHOD_FUNCTION(cmd_click_more)
    INPUT_METHOD_FUNCTION(cmd_click_cand)
    INPUT_METHOD_FUNCTION(cmd_click_cand_by_str)
    INPUT_METHOD_FUNCTION(cmd_click_filter)
    INPUT_METHOD_FUNCTION(cmd_click_filter_by_str)
    INPUT_METHOD_FUNCTION(get_result)
    INPUT_METHOD_FUNCTION(get_last_cmd_json)
#undef INPUT_METHOD_FUNCTION
};

}  // namespace Telvo::VR::IME
