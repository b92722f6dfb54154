# The mark by which a client knows the modules that were made for it: a hash of all headers that a module may include
# and of what modules tell each other, without comments. It stands in the engine and in each module, as one small
# object, so a new mark compiles nothing else anew.
#
# Included, this makes the object library "module_mark"; run as a script, it writes its source.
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
    # Leaves the file alone when it says so already.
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
# Editors take the flags of what is named alike, and this file has none for others.
set_target_properties(module_mark PROPERTIES EXPORT_COMPILE_COMMANDS OFF)
# Several libraries of one process have it, which the address sanitizer would take for a mistake.
target_compile_options(module_mark PRIVATE -fno-sanitize=all)
