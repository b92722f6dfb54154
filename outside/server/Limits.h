#pragma once

#include <cstddef>
#include <cstdint>

/// Limits on the time and memory that clients can cost this server. There is no limit on disk space: the
/// users' characters, messages and recordings are kept for good.
namespace outside::limits {

// Limits for one request or message:

/// Maximum size of a request's first part (request line and headers), in bytes.
constexpr uint32_t Head = 8 << 10;
/// Maximum size of a request's body or of a WebSocket message, in bytes. Enough for a minute of speech in
/// Base64, or for a photo, which is encoded twice.
constexpr size_t Message = 6 << 20;
constexpr int JsonDepth = 100;
/// Maximum number of values in a JSON text. Faces and usage reports have some hundreds.
constexpr size_t JsonValues = 5000;
/// Maximum length in bytes of a text to speak, of a question to the assistant, or of a sentence that
/// describes an avatar.
constexpr size_t Sentence = 2000;

// Limits for all connections together:

/// Maximum size of all incomplete incoming messages and unsent data, in bytes. Above this limit, the server
/// closes the connection that has held the most for the longest.
constexpr size_t BufferedBytes = 96 << 20;
/// Speed at which the server is expected to send on all WebSockets together, in bytes per microsecond. If a
/// client's message adds data to WebSockets that are still busy with earlier data, the server reads this
/// client's next message only after the time that sending the added data should take.
constexpr uint64_t SendRate = 120;
/// Bytes that are added to each message's length before the time to send it is calculated with `SendRate`.
/// Even short messages take time.
constexpr size_t MessageOverhead = 2000;

// Limits for one client in the world:

/// Maximum number of roles that an account can have. A role is a character in the world.
constexpr ptrdiff_t Roles = 10;
/// Maximum size of a request without its voice recording, in bytes. The largest requests create a character:
/// they contain two texts that describe its look.
constexpr size_t Request = 256 << 10;
/// Maximum length of each text in a request, in bytes. The texts that describe looks are the longest.
constexpr size_t Text = 16 << 10;
/// Maximum number of objects that a player can place in the world. They disappear when the player goes
/// offline.
constexpr ptrdiff_t PlacedObjects = 50;
/// Maximum number of messages that a player can send at once. After that, the player can send one per second.
constexpr uint64_t MessageBurst = 400;
/// Maximum number of broken connections that the server remembers, so that their clients can continue where
/// they were. The oldest ones are forgotten first.
constexpr size_t InterruptedVisits = 100;

}  // namespace outside::limits
