# Everything the system links that is not its own. packages.txt lists the Debian packages behind it.

find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
find_package(Eigen3 REQUIRED NO_MODULE)
find_package(fmt REQUIRED)
find_package(spdlog REQUIRED)
find_package(Protobuf REQUIRED)
find_package(ZLIB REQUIRED)
find_package(BZip2 REQUIRED)
find_package(JPEG REQUIRED)
find_package(OpenSSL REQUIRED COMPONENTS Crypto)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(OpenXR REQUIRED)
find_package(OpenCV REQUIRED COMPONENTS core imgproc calib3d)
find_package(nlohmann_json REQUIRED)
find_package(CLI11 REQUIRED)
pkg_check_modules(Zstd REQUIRED IMPORTED_TARGET libzstd)
pkg_check_modules(Cbor REQUIRED IMPORTED_TARGET libcbor)
pkg_check_modules(AprilTag REQUIRED IMPORTED_TARGET apriltag)

# asio and websocketpp are headers only; websocketpp is told to use asio without boost. Every user of either
# must see the same definitions, so they live here and nowhere else.
add_library(vesk_asio INTERFACE)
target_compile_definitions(vesk_asio INTERFACE ASIO_STANDALONE _WEBSOCKETPP_CPP11_STL_)
# Without this, asio frees memory otherwise than it was allocated, depending on which header a file includes first.
target_compile_definitions(vesk_asio INTERFACE ASIO_HAS_STD_ALIGNED_ALLOC)
if(VESK_SANITIZE MATCHES thread)
  target_compile_definitions(vesk_asio INTERFACE ASIO_DISABLE_FENCED_BLOCK)  # fences are unknown to the sanitizer
endif()
target_link_libraries(vesk_asio INTERFACE Threads::Threads)

# OpenCV's package names its include folder but not as a system one.
add_library(vesk_opencv INTERFACE)
target_include_directories(vesk_opencv SYSTEM INTERFACE ${OpenCV_INCLUDE_DIRS})
set(embedded $<BOOL:$<TARGET_PROPERTY:VESK_EMBED_OPENCV>>)
target_link_libraries(vesk_opencv INTERFACE
                      $<$<NOT:${embedded}>:opencv_core> $<$<NOT:${embedded}>:opencv_imgproc>
                      $<$<NOT:${embedded}>:opencv_calib3d> $<${embedded}:vesk_embedded_opencv>)

# A library with VESK_EMBED_OPENCV takes OpenCV inside: the applications that load it often bring another version,
# and two in one process would mix their symbols.
add_library(vesk_embedded_opencv INTERFACE)
foreach(part calib3d features2d flann imgproc core)
  find_library(VESK_STATIC_${part} libopencv_${part}.a REQUIRED)
  target_link_libraries(vesk_embedded_opencv INTERFACE ${VESK_STATIC_${part}})
endforeach()
target_link_libraries(vesk_embedded_opencv INTERFACE tbb lapack blas z)
target_link_options(vesk_embedded_opencv INTERFACE -Wl,--defsym,glXGetProcAddressARB=0)  # never called here

add_library(vesk_xnnpack INTERFACE)
target_link_libraries(vesk_xnnpack INTERFACE XNNPACK pthreadpool)

# spdlog's package links the shared fmt library; ours is header-only, like everything that lives in foreign processes.
set_target_properties(spdlog::spdlog_header_only PROPERTIES
                      INTERFACE_LINK_LIBRARIES "Threads::Threads;fmt::fmt-header-only")
# Variables of a thread that need a destructor keep a plug-in loaded that the application has closed.
target_compile_definitions(spdlog::spdlog_header_only INTERFACE SPDLOG_NO_TLS)
