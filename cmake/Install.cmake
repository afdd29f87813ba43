# What "cmake --install" copies: the library, the headers that applications include, the console, and the package that
# finds them.

include(GNUInstallDirs)
include(CMakePackageConfigHelpers)

set(headers ${CMAKE_INSTALL_INCLUDEDIR}/QvDataModel10)
set(package ${CMAKE_INSTALL_LIBDIR}/cmake/QvDataModel10)

set_target_properties(QvDataModel10 PROPERTIES EXPORT_NAME DataModel VERSION ${PROJECT_VERSION}
  SOVERSION ${PROJECT_VERSION_MAJOR}.${PROJECT_VERSION_MINOR})
target_include_directories(QvDataModel10 INTERFACE $<INSTALL_INTERFACE:${headers}>)
set_target_properties(qvhost PROPERTIES INSTALL_RPATH "$ORIGIN/../${CMAKE_INSTALL_LIBDIR}")

install(TARGETS QvDataModel10 EXPORT QvDataModel10)
install(TARGETS qvhost)
install(DIRECTORY DataModel Platform DESTINATION ${headers} FILES_MATCHING PATTERN *.h
  REGEX "/(Impl|Samples|UnitTests|TextCommands|TestSupport|(UnitTestUtils|Registration|PythonFunctions)\\.h)$" EXCLUDE)

install(EXPORT QvDataModel10 NAMESPACE Qv:: FILE QvDataModel10Targets.cmake DESTINATION ${package})
write_basic_package_version_file(QvDataModel10ConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES cmake/QvDataModel10Config.cmake ${CMAKE_BINARY_DIR}/QvDataModel10ConfigVersion.cmake DESTINATION ${package})
