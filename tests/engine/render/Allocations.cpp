#include "Allocations.h"

#include <cstdlib>
#include <new>

namespace {

thread_local size_t t_allocations = 0;

}  // namespace

size_t Allocations() { return t_allocations; }

// Every allocation of this program comes through here, unless the sanitizer has taken that over. Inlined, the
// two halves would look to the compiler as if they didn't belong together.
#ifndef __SANITIZE_ADDRESS__
[[gnu::noinline]] void* operator new(size_t size) {
    ++t_allocations;
    if (void* memory = std::malloc(size ? size : 1)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept { std::free(memory); }
#endif
