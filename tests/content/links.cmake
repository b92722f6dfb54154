add_dependencies(${name} content)
target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/content/catalog/Parts.cpp)
