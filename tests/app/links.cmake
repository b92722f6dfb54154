add_dependencies(${name} ostrel)
