pkg_check_modules(FILMS REQUIRED IMPORTED_TARGET libavformat libavcodec libavutil)
target_link_libraries(${name} PRIVATE server PkgConfig::FILMS)
set(shards 4)
