#pragma once

#include <cstddef>

/// Returns how often this thread has allocated memory so far.
size_t Allocations();
