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

# The little that is needed of OpenCV is linked in: users needn't install it, and the applications that load the client
# library often bring another version. Two in one process would mix their symbols.
add_library(vesk_opencv INTERFACE)
target_include_directories(vesk_opencv SYSTEM INTERFACE /usr/include/opencv4)
target_link_libraries(vesk_opencv INTERFACE
                      -l:libopencv_calib3d.a -l:libopencv_features2d.a -l:libopencv_flann.a -l:libopencv_imgproc.a
                      -l:libopencv_core.a tbb lapack blas z)
# Its unused functions go, and with them the need for OpenGL: what still names that is never called.
target_link_options(vesk_opencv INTERFACE -Wl,--gc-sections -Wl,--defsym,glXGetProcAddressARB=0)

add_library(vesk_xnnpack INTERFACE)
target_link_libraries(vesk_xnnpack INTERFACE XNNPACK pthreadpool)

# spdlog's package links the shared fmt library; ours is header-only, like everything that lives in foreign processes.
set_target_properties(spdlog::spdlog_header_only PROPERTIES
                      INTERFACE_LINK_LIBRARIES "Threads::Threads;fmt::fmt-header-only")
# Variables of a thread that need a destructor keep a plug-in loaded that the application has closed.
target_compile_definitions(spdlog::spdlog_header_only INTERFACE SPDLOG_NO_TLS)
