#include "engine/base/CallStack.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>

#include <array>
#include <cstdlib>
#include <memory>

namespace engine {

namespace {

std::string SymbolName(void* address) {
    Dl_info info{};
    if (!dladdr(address, &info) || !info.dli_sname) return "?";
    const std::unique_ptr<char, decltype(&std::free)> readable(
        abi::__cxa_demangle(info.dli_sname, /*output_buffer=*/nullptr, /*length=*/nullptr,
                            /*status=*/nullptr),
        std::free);
    return readable ? readable.get() : info.dli_sname;
}

}  // namespace

std::string CallStack() {
    std::array<void*, 32> addresses;
    const int count = backtrace(addresses.data(), addresses.size());
    std::string text;
    // Skip the first address, which is in this function.
    for (int i = 1; i < count; ++i) text += "\n  at " + SymbolName(addresses[i]);
    return text;
}

}  // namespace engine
