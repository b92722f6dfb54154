set(shards 6)
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/outside/server/Fetch.cpp
               ${CMAKE_SOURCE_DIR}/outside/libs/rtc/Voice.cpp)
target_link_libraries(${name} PRIVATE engine server protocol qelb_frame qelb_world CURL::libcurl openal ${CMAKE_DL_LIBS})
# The tests load this library by its name, several times.
add_dependencies(${name} qelb_rtc)
