# cmake --install build --prefix DIR
#
# Programs, libraries and their lists lie in one folder, as they find each other there. Hosts find them by find_package(vexa).
get_property(dense_programs GLOBAL PROPERTY VEXA_DENSE_PROGRAMS)
set(installed vexaplatform vexaraster vexaengine ${dense_programs} vexa)
install(TARGETS ${installed} RUNTIME DESTINATION lib/vexa LIBRARY DESTINATION lib/vexa)
set_target_properties(${installed} PROPERTIES INSTALL_RPATH "$ORIGIN")
install(FILES library/dataset/RasterFormats.dat library/sensor/camera/DigitalCameras.dat
              library/store/CloudStorageServices.dat engine/BlockAdjustmentEngines.dat
              host/dask/dask_bridge.py host/dask/dask_worker.py DESTINATION lib/vexa)
install(DIRECTORY include/vexa DESTINATION include)
include(CMakePackageConfigHelpers)
write_basic_package_version_file(${CMAKE_BINARY_DIR}/vexaConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES cmake/vexaConfig.cmake ${CMAKE_BINARY_DIR}/vexaConfigVersion.cmake DESTINATION lib/cmake/vexa)
install(CODE [[
  file(MAKE_DIRECTORY "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/bin")
  file(CREATE_LINK ../lib/vexa/vexa "$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/bin/vexa" SYMBOLIC)]])
