target_link_libraries(${name} PRIVATE client session_parts looks server)
add_dependencies(${name} content)
