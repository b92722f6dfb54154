add_dependencies(${name} content input_method)
