# The packages on which the library is built. tools/setup installs them.

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(TBB REQUIRED)
find_package(Boost 1.81 REQUIRED COMPONENTS filesystem)
find_package(SQLite3 REQUIRED)
find_package(pugixml REQUIRED)
find_package(RapidJSON REQUIRED)
pkg_check_modules(ISAL REQUIRED IMPORTED_TARGET libisal)
pkg_check_modules(DEFLATE REQUIRED IMPORTED_TARGET libdeflate)
pkg_check_modules(PYTHON REQUIRED IMPORTED_TARGET python3-embed)

add_library(qv_dependencies INTERFACE)
target_link_libraries(qv_dependencies INTERFACE
  Threads::Threads TBB::tbb TBB::tbbmalloc Boost::headers Boost::filesystem SQLite::SQLite3 pugixml::pugixml
  PkgConfig::ISAL PkgConfig::DEFLATE PkgConfig::PYTHON)
