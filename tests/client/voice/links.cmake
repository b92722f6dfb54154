# FakeLibrary.cpp replaces the native library for the world server. device_sdk has the stand-ins for the
# device's classes, which the client loads at run time.
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/client/world/FakeLibrary.cpp)
add_dependencies(${name} device_sdk)
