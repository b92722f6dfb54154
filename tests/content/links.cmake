add_dependencies(${name} content market theatre)
target_link_libraries(${name} PRIVATE session_parts)
target_compile_definitions(${name} PRIVATE SOURCE_FOLDER="${CMAKE_SOURCE_DIR}")
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/content/catalog/Parts.cpp)
