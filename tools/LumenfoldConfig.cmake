# What find_package(Lumenfold) reads: the libraries, the resource compiler, and how to use that.
include(${CMAKE_CURRENT_LIST_DIR}/LumenfoldTargets.cmake)
include(${CMAKE_CURRENT_LIST_DIR}/LumenfoldResources.cmake)
