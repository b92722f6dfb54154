# The world library is played; the device's classes are the real stand-ins.
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/client/world/FakeLibrary.cpp)
add_dependencies(${name} device_sdk)
