# script_module(NAME SOURCES...): a script module, written to the library folder as NAME.dll, whatever the system calls
# its libraries: packages list modules by that name. Link it to "client" when it uses more than the engine.
function(script_module name)
    add_library(${name} SHARED ${ARGN})
    set_target_properties(${name} PROPERTIES PREFIX "" SUFFIX ".dll" NO_SONAME OFF)
    # Each load has variables of its own, also those of templates and inline functions.
    target_compile_options(${name} PRIVATE -fno-gnu-unique)
    target_link_options(${name} PRIVATE -Wl,-z,defs,--strip-debug)
    target_link_libraries(${name} PRIVATE engine module_mark)
endfunction()
