target_link_libraries(${name} PRIVATE server)
# device_sdk has the stand-ins for the device's classes, which the client loads at run time.
add_dependencies(${name} content device_sdk)
