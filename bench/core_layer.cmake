vesk_benchmark(core_layer LIBRARIES vesk_core_layer vesk_hand_tracker GTest::gmock)
if(TARGET bench_core_layer)
  target_include_directories(bench_core_layer PRIVATE ${CMAKE_SOURCE_DIR}/tests)  # for its camera
endif()
