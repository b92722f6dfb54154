# The device's classes are the real stand-ins.
add_dependencies(${name} device_sdk)
