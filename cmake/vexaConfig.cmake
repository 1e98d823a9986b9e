# What a host needs: target_link_libraries(host PRIVATE vexa::vexa). The library itself is loaded when the host runs, by
# LoadServer(VEXA_LIBRARY).
get_filename_component(vexa_PREFIX "${CMAKE_CURRENT_LIST_DIR}/../../.." ABSOLUTE)
if(NOT TARGET vexa::vexa)
  add_library(vexa::vexa SHARED IMPORTED)
  set_target_properties(vexa::vexa PROPERTIES
    IMPORTED_LOCATION "${vexa_PREFIX}/lib/vexa/libvexaplatform.so"
    INTERFACE_INCLUDE_DIRECTORIES "${vexa_PREFIX}/include"
    INTERFACE_COMPILE_FEATURES cxx_std_20
    INTERFACE_LINK_OPTIONS LINKER:--enable-new-dtags  # a host's path to conda's libraries mustn't count for GDAL's
    INTERFACE_COMPILE_DEFINITIONS "VEXA_LIBRARY=\"${vexa_PREFIX}/lib/vexa/libvexaraster.so\"")
endif()
