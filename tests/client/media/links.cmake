target_compile_definitions(${name} PRIVATE FILMS="${CMAKE_SOURCE_DIR}/content/films")
# The tests that draw need the shaders from `content`.
add_dependencies(${name} device_sdk content)
