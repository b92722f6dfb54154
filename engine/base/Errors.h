#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

namespace engine {

/// Thrown when a caller leaves out a required argument.
class ArgumentMissingError : public std::invalid_argument {
public:
    /// Uses the argument's name as the error's message.
    explicit ArgumentMissingError(const std::string& argument) : ArgumentMissingError(argument, argument) {}
    ArgumentMissingError(std::string argument, const std::string& message)
        : std::invalid_argument(message), m_argument(std::move(argument)) {}

    const std::string& Argument() const { return m_argument; }

private:
    std::string m_argument;
};

class InvalidArgumentError : public std::invalid_argument {
public:
    using std::invalid_argument::invalid_argument;
};

class NotImplementedError : public std::logic_error {
public:
    using std::logic_error::logic_error;
};

/// Thrown when a null Ref, Maybe or Asset is dereferenced: it was never set, its object is destroyed, or the
/// look-up that returned it found nothing.
class EmptyReferenceError : public std::logic_error {
public:
    explicit EmptyReferenceError(const std::string& typeName)
        : std::logic_error("A null reference to " + typeName +
                           " was used: it was never set, not found, or already destroyed") {}
};

/// Thrown when a file operation fails. Code() tells the cause, as an HRESULT.
///
/// Some dialogs search the message for "disk" and "sharing violation" to tell the user that the disk is full.
/// So only the messages for these two errors contain the path. In any other message, a folder named "disk"
/// would mislead the dialogs.
class FileError : public std::runtime_error {
public:
    static constexpr uint32_t DiskFull = 0x80070070;
    static constexpr uint32_t HandleDiskFull = 0x80070027;
    static constexpr uint32_t SharingViolation = 0x80070020;
    static constexpr uint32_t NotFound = 0x80070002;
    static constexpr uint32_t Other = 0x80004005;

    FileError(uint32_t code, const std::string& message) : std::runtime_error(message), m_code(code) {}

    /// Makes the error for the `errno` value of a failed operation on `path`.
    static FileError FromErrno(int error, const std::string& path);

    uint32_t Code() const { return m_code; }

private:
    uint32_t m_code;
};

}  // namespace engine
