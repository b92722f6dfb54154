target_link_libraries(${name} PRIVATE server protocol qelb_frame qelb_world)
