pkg_check_modules(SDL REQUIRED IMPORTED_TARGET sdl2)
target_link_libraries(${name} PRIVATE PkgConfig::SDL)
