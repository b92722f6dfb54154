target_link_libraries(${name} PRIVATE server protocol qelb_frame CURL::libcurl OpenSSL::SSL OpenSSL::Crypto)
target_compile_definitions(${name} PRIVATE SERVER_PROGRAM="$<TARGET_FILE:ostrel-server>")
add_dependencies(${name} ostrel-server content)
