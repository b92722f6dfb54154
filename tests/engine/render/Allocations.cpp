#include "Allocations.h"

#include <cstdlib>
#include <new>

namespace {

thread_local size_t t_allocations = 0;

}  // namespace

size_t Allocations() { return t_allocations; }

// Replaces the program's allocation functions to count their calls, except with the address sanitizer, which
// has its own. The functions must not be inlined, or the compiler would warn that `new` and `free` don't
// match.
#ifndef __SANITIZE_ADDRESS__
[[gnu::noinline]] void* operator new(size_t size) {
    ++t_allocations;
    if (void* memory = std::malloc(size ? size : 1)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }
#endif
