# The device's classes are found beside the program.
add_dependencies(${name} device_sdk)
