#pragma once

#include <cstddef>
#include <cstdint>

/// What those at the other ends of the lines may cost this server in time and memory. What it keeps on disk
/// has no bound: roles, messages and recordings stay for good.
namespace outside::limits {

// One request or message.

/// In bytes: all that stands before a request's body.
constexpr uint32_t Head = 8 << 10;
/// In bytes: a photo, or a minute of speech, as text within text.
constexpr size_t Message = 6 << 20;
constexpr int JsonDepth = 100;
/// Faces and reports have some hundreds.
constexpr size_t JsonValues = 5000;
/// What is to be spoken, answered or drawn, in bytes.
constexpr size_t Sentence = 2000;

// All lines together.

/// In bytes: what hasn't come to its end, and what hasn't left yet. Beyond it, who keeps the most for the
/// longest is cut off.
constexpr size_t Held = 96 << 20;
/// What busy sockets together are given to send in a microsecond, in bytes.
constexpr uint64_t Pace = 120;
/// What a message takes of that beside its bytes.
constexpr size_t Effort = 2000;

// One who is in the world.

/// Of an account.
constexpr ptrdiff_t Roles = 10;
/// Of a request in bytes, without its recording. A new role has two looks.
constexpr size_t Request = 256 << 10;
/// Of each text in it. Looks are the longest.
constexpr size_t Text = 16 << 10;
/// That a role has placed; they go with it.
constexpr ptrdiff_t Things = 50;
/// Messages that a role may write at once; then one a second.
constexpr uint64_t SaidAtOnce = 400;
/// Whose line broke last, and who may go on where they were.
constexpr size_t Broken = 100;

}  // namespace outside::limits
