#pragma once

#include <array>
#include <cstdint>

namespace Telvo::Zuzi::QEL::MetaCore {

// The values of DataSource, sorted by number. Reports are uploaded in this order.
#define DATA_SOURCES(ID)                             \
    ID(1094105) /* device, once a day */             \
    ID(1094106)                                      \
    ID(1094107) /* calls between friends */          \
    ID(1094108)                                      \
    ID(1094109)                                      \
    ID(1094110)                                      \
    ID(1094111)                                      \
    ID(1094112)                                      \
    ID(1094113)                                      \
    ID(1094114)                                      \
    ID(1094115) /* task risks */                     \
    ID(1094123)                                      \
    ID(1094125) /* a developer's scene is entered */ \
    ID(1094126) /* login queue */                    \
    ID(1094127) /* content updates */                \
    ID(1094128)                                      \
    ID(1094135) /* voice */                          \
    ID(1094136) /* steps of the start, pauses */     \
    ID(1094138)                                      \
    ID(1094139)                                      \
    ID(1094142)                                      \
    ID(1094143)                                      \
    ID(1094147)                                      \
    ID(1096001)                                      \
    ID(1096006)                                      \
    ID(1096010)                                      \
    ID(1096011)                                      \
    ID(1096020)

/// The subject of a usage report. The analytics server defines the numbers. Those without a description in
/// DATA_SOURCES are used only by downloaded modules.
enum class DataSource : int32_t {
#define ID(number) LOGID_##number = number,
    DATA_SOURCES(ID)
#undef ID
};

inline constexpr std::array AllDataSources = {
#define ID(number) DataSource::LOGID_##number,
    DATA_SOURCES(ID)
#undef ID
};

}  // namespace Telvo::Zuzi::QEL::MetaCore
