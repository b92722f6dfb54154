target_link_libraries(${name} PRIVATE client session_parts looks server)
add_dependencies(${name} content input_method)
# The tests use fakes of the native libraries for the world server and for voice rooms.
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/client/world/FakeLibrary.cpp
    ${CMAKE_SOURCE_DIR}/tests/client/voice/FakeRooms.cpp)
# These files belong only to the modules, not to session_parts.
foreach(part Controls Guide Menu WebPages User theatre/Screen theatre/Show)
    target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/session/${part}.cpp)
endforeach()
