target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/client/world/FakeLibrary.cpp)
# Stand-ins for the SDKs of the application around the client, the cloud phone and the statistics service.
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/outside/sdk/Host.cpp ${CMAKE_SOURCE_DIR}/outside/sdk/SdkThread.cpp)
