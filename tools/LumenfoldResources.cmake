# lumenfold_add_resources(target source...): puts resources, compiled from their readable sources
# (docs/resources.md), behind the contents of a program's or shared library's file. One call takes
# all sources of a target: the resources of a second one would replace those of the first.
function(lumenfold_add_resources target)
  set(sources)
  foreach(source ${ARGN})
    cmake_path(ABSOLUTE_PATH source)
    list(APPEND sources ${source})
  endforeach()
  set_property(TARGET ${target} APPEND PROPERTY LINK_DEPENDS ${sources})
  set_property(TARGET ${target} PROPERTY ENABLE_EXPORTS ON)  # for the entries of its components
  add_custom_command(TARGET ${target} POST_BUILD VERBATIM
                     COMMAND Lumenfold::resource_compiler $<TARGET_FILE:${target}> ${sources})
endfunction()
