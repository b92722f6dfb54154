include(${CMAKE_SOURCE_DIR}/engine/script/Module.cmake)

# Two versions of a main module, and four component modules.
set(tea ${CMAKE_SOURCE_DIR}/samples/modules/Tea.cpp)
foreach(edition 1 2)
    script_module(Tea${edition} ${tea})
    target_link_libraries(Tea${edition} PRIVATE client)
    target_compile_definitions(Tea${edition} PRIVATE MAIN EDITION=${edition})
endforeach()
foreach(component A B C D)
    script_module(Tea${component} ${tea})
    target_link_libraries(Tea${component} PRIVATE client)
    target_compile_definitions(Tea${component} PRIVATE COMPONENT=Tea${component} NAME="${component}")
endforeach()

add_dependencies(${name} Tea1 Tea2 TeaA TeaB TeaC TeaD)
target_link_libraries(${name} PRIVATE server publish)
