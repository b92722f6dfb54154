# The tests create a key with OpenSSL.
target_link_libraries(${name} PRIVATE OpenSSL::Crypto)
