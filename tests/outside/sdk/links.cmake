# The class alone: all of the library would bring the client with it.
pkg_check_modules(FILMS REQUIRED IMPORTED_TARGET libavformat libavcodec libavutil)
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/outside/sdk/CloudPlayer.cpp ${CMAKE_SOURCE_DIR}/outside/sdk/SdkThread.cpp
    ${CMAKE_SOURCE_DIR}/tests/engine/media/TestFilm.cpp)
target_link_libraries(${name} PRIVATE engine PkgConfig::FILMS)
