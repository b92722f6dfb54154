set(shards 6)
target_link_libraries(${name} PRIVATE server qelb_frame qelb_world qelb_rtc)
add_dependencies(${name} content device_sdk market)
