# Compiler settings that every target shares, and the function that declares the modules.

set(CMAKE_CXX_FLAGS_DEV "-O0 -g1")
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG -fno-semantic-interposition")
set(CMAKE_CXX_FLAGS_SANITIZE "-O1 -g1 -fno-omit-frame-pointer")

add_compile_options(-Wall -Wextra -Wnon-virtual-dtor -fsigned-char -fno-math-errno
                    -ffile-prefix-map=${CMAKE_SOURCE_DIR}/= -fmacro-prefix-map=../../=)  # ccache makes paths relative
if(QV_WARNINGS_AS_ERRORS)
  # For std::string's own code, g++ 12 gives false warnings of these kinds, depending on how it inlines.
  add_compile_options(-Werror -Wno-error=array-bounds -Wno-error=restrict -Wno-error=stringop-overflow)
endif()
if(CMAKE_UNITY_BUILD)  # the compiler takes a source that another one includes for a header
  add_compile_options(-Wno-subobject-linkage)
endif()
if(NOT CMAKE_BUILD_TYPE STREQUAL "Release")
  add_compile_definitions(QV_DEBUG_CHECKS)  # costly checks of our own: lock order, lists after each undo
endif()
if(QV_SANITIZE)  # the sanitizers cause even more false warnings
  add_compile_options(-fsanitize=${QV_SANITIZE} -fno-sanitize-recover=undefined
                      -Wno-array-bounds -Wno-maybe-uninitialized -Wno-restrict -Wno-stringop-overflow)
  # By chance, the linker mold 1.10 places the protected data so that the program can't be loaded. These builds need no
  # such protection.
  add_link_options(-fsanitize=${QV_SANITIZE} -Wl,-z,norelro)
endif()

find_program(QV_CCACHE ccache)
if(QV_CCACHE)
  # A base folder lets several checkouts share one cache.
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=pch_defines,time_macros ${QV_CCACHE})
endif()
find_program(QV_MOLD mold)
if(QV_MOLD)
  add_link_options(-fuse-ld=mold)
endif()

include_directories(${CMAKE_SOURCE_DIR})

# More than half of a typical source's compile time goes into these.
set(QV_PRECOMPILED <algorithm> <atomic> <functional> <map> <memory> <mutex> <optional> <set> <shared_mutex> <string>
    <unordered_map> <utility> <vector> <boost/filesystem/path.hpp> <boost/uuid/uuid.hpp> <tbb/spin_mutex.h>
    <tbb/spin_rw_mutex.h>)

# The first target that calls this makes the precompiled headers, and the others use them.
function(qv_precompiled target)
  get_property(owner GLOBAL PROPERTY QV_PRECOMPILED_OWNER)
  if(owner)
    target_precompile_headers(${target} REUSE_FROM ${owner})
  else()
    target_precompile_headers(${target} PRIVATE ${QV_PRECOMPILED})
    set_property(GLOBAL PROPERTY QV_PRECOMPILED_OWNER ${target})
  endif()
endfunction()

# qv_module(<top folder> <subfolder>...): an object library for each subfolder that has sources, in this order.
function(qv_module top)
  foreach(folder IN LISTS ARGN)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${top}/${folder}/*.cpp)
    if(sources)
      add_library(${top}.${folder} OBJECT ${sources})
      target_link_libraries(${top}.${folder} PRIVATE qv_dependencies)
      qv_precompiled(${top}.${folder})
      list(APPEND QV_MODULE_OBJECTS $<TARGET_OBJECTS:${top}.${folder}>)
    endif()
  endforeach()
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/${top}/*.cpp)
  if(sources)
    add_library(${top} OBJECT ${sources})
    target_link_libraries(${top} PRIVATE qv_dependencies)
    list(APPEND QV_MODULE_OBJECTS $<TARGET_OBJECTS:${top}>)
  endif()
  set(QV_MODULE_OBJECTS ${QV_MODULE_OBJECTS} PARENT_SCOPE)
endfunction()
