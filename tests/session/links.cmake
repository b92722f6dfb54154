target_link_libraries(${name} PRIVATE client session_parts looks server)
add_dependencies(${name} content input_method)
# The libraries for the world and for rooms are played.
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/client/world/FakeLibrary.cpp
    ${CMAKE_SOURCE_DIR}/tests/client/voice/FakeRooms.cpp)
# They belong to the modules themselves.
foreach(part Controls Guide Menu Pages User theatre/Screen theatre/Show)
    target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/session/${part}.cpp)
endforeach()
