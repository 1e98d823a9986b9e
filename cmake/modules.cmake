# A folder is a module: its sources become one set of objects, its *_test.cpp files one test program.
# The objects are linked directly, never out of an archive: classes register themselves, and the linker
# would drop those that nobody names.

function(vexa_sources out folder)
  file(GLOB_RECURSE found CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*.cpp)
  list(FILTER found EXCLUDE REGEX "_test\\.cpp$")
  set(${out} ${found} PARENT_SCOPE)
endfunction()

# One test program for each folder directly below `folder` that holds tests.
function(vexa_folder_tests folder library)
  file(GLOB below CONFIGURE_DEPENDS LIST_DIRECTORIES true ${CMAKE_SOURCE_DIR}/${folder}/*)
  foreach(sub ${below})
    if(IS_DIRECTORY ${sub})
      get_filename_component(name ${sub} NAME)
      vexa_test(test_${folder}_${name} ${folder}/${name} ${library})
    endif()
  endforeach()
endfunction()

function(vexa_test target folder)
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${folder}/*_test.cpp)
  if(tests)
    add_executable(${target} ${tests})
    # GCC 12 wrongly takes some shared pointers and maps in lists of test cases for uninitialized.
    target_compile_options(${target} PRIVATE $<$<CXX_COMPILER_ID:GNU>:-Wno-maybe-uninitialized>)
    target_link_libraries(${target} PRIVATE ${ARGN} GTest::gtest GTest::gtest_main Threads::Threads ${VEXA_TEST_LIBRARIES})
    add_test(NAME ${target} COMMAND ${target})
    set_tests_properties(${target} PROPERTIES WORKING_DIRECTORY ${CMAKE_BINARY_DIR})
  endif()
endfunction()

# vexa_module(FOLDER [modules that it calls]): a module below library/, "sensor/camera" for one that lies deeper.
#
# It sees itself, the modules behind it and what those call, through a folder of links made for it: an include from any
# other module doesn't compile. A module whose folder is still empty may be named already.
function(vexa_module folder)
  string(REPLACE "/" "_" name ${folder})
  set(closure ${folder})
  foreach(needed ${ARGN})
    get_property(below GLOBAL PROPERTY VEXA_CLOSURE_${needed})
    if(NOT below)
      message(FATAL_ERROR "${folder} calls ${needed}, which isn't listed before it.")
    endif()
    list(APPEND closure ${below})
  endforeach()
  list(REMOVE_DUPLICATES closure)
  set_property(GLOBAL PROPERTY VEXA_CLOSURE_${folder} ${closure})

  vexa_sources(sources library/${folder})
  if(NOT sources)
    return()
  endif()
  set(visible ${CMAKE_BINARY_DIR}/visible/${name})
  file(REMOVE_RECURSE ${visible})
  set(modules "")
  foreach(module ${closure})
    get_filename_component(parent ${visible}/${module} DIRECTORY)
    file(MAKE_DIRECTORY ${parent})
    file(CREATE_LINK ${CMAKE_SOURCE_DIR}/library/${module} ${visible}/${module} SYMBOLIC)
    string(REPLACE "/" "_" target vexa_${module})
    if(TARGET ${target} OR module STREQUAL folder)
      list(APPEND modules ${target})
    endif()
  endforeach()
  add_library(vexa_${name} OBJECT ${sources})
  target_compile_options(vexa_${name} PRIVATE -fvisibility=hidden)
  target_include_directories(vexa_${name} PUBLIC ${visible})
  target_link_libraries(vexa_${name} PUBLIC vexaplatform)
  set_property(GLOBAL APPEND PROPERTY VEXA_MODULES vexa_${name})
  vexa_test(test_${name} library/${folder} ${modules})
endfunction()

function(vexa_raster_library target)
  get_property(modules GLOBAL PROPERTY VEXA_MODULES)
  add_library(${target} SHARED)
  target_link_libraries(${target} PRIVATE ${modules})
endfunction()
