add_dependencies(${name} content)
