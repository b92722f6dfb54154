pkg_check_modules(WINDOW REQUIRED IMPORTED_TARGET sdl2 xcb)
target_link_libraries(${name} PRIVATE PkgConfig::WINDOW)
