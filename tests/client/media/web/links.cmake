# FakeLibrary.cpp replaces the native library for the world server.
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/client/world/FakeLibrary.cpp)
add_dependencies(${name} content)
