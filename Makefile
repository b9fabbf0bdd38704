# The everyday commands. Everything builds into build/.
# make test ONLY=transport takes the tests of one folder.

BUILD ?= build
JOBS ?= $(shell nproc)

.PHONY: run deps configure build test bench clean

run: configure
	cmake --build $(BUILD) -j $(JOBS) --target VeskSvc hands
	@tools/run $(BUILD)

deps:
	@missing=$$(dpkg-query -W -f='$${Package} $${db:Status-Status}\n' $$(cat packages.txt) 2>/dev/null | \
	  awk '$$2 == "installed" { print $$1 }' | grep -vxFf - packages.txt); \
	if [ -n "$$missing" ]; then \
	  sudo=$$([ $$(id -u) = 0 ] || echo sudo); \
	  $$sudo apt-get update -q && \
	  $$sudo env DEBIAN_FRONTEND=noninteractive apt-get install -q -y --no-install-recommends $$missing; \
	fi

configure: deps
	@cmake -S . -B $(BUILD) -G Ninja $(CMAKE_FLAGS) > /dev/null

build: configure
	cmake --build $(BUILD) -j $(JOBS)

test: configure
	cmake --build $(BUILD) -j $(JOBS) --target $(if $(ONLY),tests/$(ONLY)/all,all tests/all bench/all)
	ctest --test-dir $(BUILD)$(if $(ONLY),/tests/$(ONLY)) -j $(JOBS) --output-on-failure $(CTEST_FLAGS)

bench: build
	cmake --build $(BUILD) --target bench

clean:
	rm -rf build build-*
