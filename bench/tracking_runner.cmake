vesk_benchmark(tracking_runner LIBRARIES vesk_tracking_runner GTest::gmock)
if(TARGET bench_tracking_runner)
  target_include_directories(bench_tracking_runner PRIVATE ${CMAKE_SOURCE_DIR}/tests)
endif()
