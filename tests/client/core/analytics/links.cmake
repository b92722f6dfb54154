target_link_libraries(${name} PRIVATE server)
# The device's classes are found beside the program.
add_dependencies(${name} device_sdk)
