# What find_package(wexa) reads. The target wexa::engine brings the engine, the
# classes of its messages, and Protobuf.
include(CMakeFindDependencyMacro)
find_dependency(Protobuf 3.21)
include(${CMAKE_CURRENT_LIST_DIR}/wexa-targets.cmake)
