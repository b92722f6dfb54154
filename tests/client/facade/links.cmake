target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/client/world/FakeLibrary.cpp)
