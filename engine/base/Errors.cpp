#include "engine/base/Errors.h"

#include <cerrno>
#include <system_error>

#include "engine/base/Maybe.h"

namespace engine {

void ThrowEmpty(const std::string& (*typeName)()) { throw EmptyReferenceError(typeName()); }

FileError FileError::FromErrno(int error, const std::string& path) {
    // Some dialogs search the messages for "disk" and "sharing violation". So only the messages for these two
    // errors contain the path, which may contain such words itself.
    switch (error) {
        case ENOSPC:
        case EDQUOT:
            return {DiskFull, "Disk full. Path " + path};
        case EBUSY:
        case ETXTBSY:
        case EWOULDBLOCK:
            return {SharingViolation, "Sharing violation on path " + path};
        case ENOENT:
            return {NotFound, "Could not find the file"};
        default:
            return {Other, std::generic_category().message(error)};
    }
}

}  // namespace engine
