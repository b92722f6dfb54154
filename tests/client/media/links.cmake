target_compile_definitions(${name} PRIVATE FILMS="${CMAKE_SOURCE_DIR}/content/films")
# The graphics card's tests need the shaders.
add_dependencies(${name} device_sdk content)
