target_link_libraries(${name} PRIVATE server)
add_dependencies(${name} content)
