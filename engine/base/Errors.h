#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

namespace engine {

/// A caller left out something that the operation can't do without.
class ArgumentMissingError : public std::invalid_argument {
public:
    /// The message is the argument's name, or `message` where the caller has more to say.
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

/// Something was used that isn't there: a reference that was never set or whose object is destroyed, or the
/// answer of a look-up that found nothing.
class EmptyReferenceError : public std::logic_error {
public:
    explicit EmptyReferenceError(const std::string& typeName)
        : std::logic_error("There is no " + typeName + " here: the reference is empty") {}
};

/// A file operation that failed, with the platform code that callers classify it by.
///
/// Only the two texts that name a path on purpose do so: screens look for the words "disk" and "sharing
/// violation" in a message, and a folder's name must not look like either.
class FileError : public std::runtime_error {
public:
    static constexpr uint32_t DiskFull = 0x80070070;
    static constexpr uint32_t HandleDiskFull = 0x80070027;
    static constexpr uint32_t SharingViolation = 0x80070020;
    static constexpr uint32_t NotFound = 0x80070002;
    static constexpr uint32_t Other = 0x80004005;

    FileError(uint32_t code, const std::string& message) : std::runtime_error(message), m_code(code) {}

    /// The error for `errno` after an operation on `path`.
    static FileError FromErrno(int error, const std::string& path);

    uint32_t Code() const { return m_code; }

private:
    uint32_t m_code;
};

}  // namespace engine
