# For making a key to test with.
target_link_libraries(${name} PRIVATE OpenSSL::Crypto)
