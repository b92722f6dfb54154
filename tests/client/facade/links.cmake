target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/client/world/FakeLibrary.cpp)
# The applications around the client.
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/outside/sdk/Host.cpp ${CMAKE_SOURCE_DIR}/outside/sdk/SdkThread.cpp)
