# find_package(QvDataModel10) gives the target Qv::DataModel. These are the libraries that its headers use.

include(CMakeFindDependencyMacro)
find_dependency(Threads)
find_dependency(TBB)
find_dependency(Boost 1.81 COMPONENTS filesystem)

include(${CMAKE_CURRENT_LIST_DIR}/QvDataModel10Targets.cmake)
