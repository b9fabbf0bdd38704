vesk_benchmark(network_layer LIBRARIES vesk_network_layer fmt::fmt-header-only)
