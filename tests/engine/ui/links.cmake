target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/engine/render/Allocations.cpp)
