add_dependencies(${name} Sample1 Sample2)
