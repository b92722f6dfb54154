# script_module(NAME SOURCES...) builds a script module and writes it to the library folder. The file is
# called NAME.dll on every system, because packages list modules by this name. Link the module to "client" if
# it uses more than the engine.
function(script_module name)
    add_library(${name} SHARED ${ARGN})
    set_target_properties(${name} PROPERTIES PREFIX "" SUFFIX ".dll" NO_SONAME OFF)
    # Give each loaded module its own variables, including those of templates and inline functions.
    target_compile_options(${name} PRIVATE -fno-gnu-unique)
    target_link_options(${name} PRIVATE -Wl,-z,defs,--strip-debug)
    target_link_libraries(${name} PRIVATE engine module_mark)
endfunction()
