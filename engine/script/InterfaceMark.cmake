# The interface mark: a hash of all headers that script modules may include and of all protocol messages,
# without their comments. The engine and every module contain it, and a client loads only modules with its own
# mark. It's a small object file of its own, so a changed mark recompiles nothing else.
#
# When included, this file defines the object library "module_mark". When run as a script, it writes the
# library's source.
get_filename_component(root ${CMAKE_CURRENT_LIST_DIR}/../.. ABSOLUTE)
set(patterns ${root}/engine/*.h ${root}/client/*.h ${root}/client/protocol/*.proto ${root}/session/common/*.h)

if(CMAKE_SCRIPT_MODE_FILE)
    file(GLOB_RECURSE headers RELATIVE ${root} ${patterns})
    foreach(header ${headers})
        file(READ ${root}/${header} text)
        string(REGEX REPLACE "//[^\n]*" "" text "${text}")
        string(REGEX REPLACE "[ \n]+" " " text "${text}")
        string(SHA256 hash "${text}")
        string(APPEND all "${header} ${hash}\n")
    endforeach()
    string(SHA256 mark "${all}")
    string(SUBSTRING ${mark} 0 16 mark)
    # Doesn't touch the file if its content is already the same.
    file(CONFIGURE OUTPUT ${SOURCE} CONTENT "extern \"C\" {
extern const char ScriptModuleMark[];
const char ScriptModuleMark[] = \"ostrel script module, interface ${mark}\";
}
")
    return()
endif()

file(GLOB_RECURSE headers CONFIGURE_DEPENDS ${patterns})
set(source ${CMAKE_CURRENT_BINARY_DIR}/ModuleMark.cpp)
add_custom_command(OUTPUT ${source} COMMAND ${CMAKE_COMMAND} -DSOURCE=${source} -P ${CMAKE_CURRENT_LIST_FILE}
    DEPENDS ${headers} ${CMAKE_CURRENT_LIST_FILE} VERBATIM)
add_library(module_mark OBJECT ${source})
# Keep this file out of compile_commands.json: editors would use its flags for files with similar names, which
# need other flags.
set_target_properties(module_mark PROPERTIES EXPORT_COMPILE_COMMANDS OFF)
# Several libraries of one process define the mark, which the address sanitizer would report as an error.
target_compile_options(module_mark PRIVATE -fno-sanitize=all)
