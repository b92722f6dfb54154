# Compile only this class, because the whole library would need the client.
pkg_check_modules(FILMS REQUIRED IMPORTED_TARGET libavformat libavcodec libavutil)
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/outside/sdk/CloudPlayer.cpp ${CMAKE_SOURCE_DIR}/outside/sdk/SdkThread.cpp
    ${CMAKE_SOURCE_DIR}/tests/engine/media/TestFilm.cpp)
target_link_libraries(${name} PRIVATE engine PkgConfig::FILMS)
