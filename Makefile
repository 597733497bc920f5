# A short front for the CMake presets. Everything lands in build/.
PREFIX ?= /usr/local
configure = cmake --preset $(1) -DZVT_WERROR=$(if $(CI),ON,OFF) $(2) >build/$(1).log || { cat build/$(1).log; exit 1; }
define build_and_test
	@mkdir -p build && $(call configure,$(1))
	@cmake --build --preset $(1)
	@ctest --preset $(1)
endef

.NOTPARALLEL:
.PHONY: all test test-x86 test-sanitize test-address test-thread demo bench install packages packages-x86 packages-bench clean

all: packages ## the library and the example programs
	@mkdir -p build && $(call configure,release)
	@cmake --build --preset release --target zvt8ssl examples

test: packages ## all tests
	$(call build_and_test,release)

test-x86: packages-x86 ## the same as 32-bit programs
	$(call build_and_test,x86)

test-sanitize: test-address test-thread ## the same while memory, arithmetic and threads are watched

test-address: packages
	$(call build_and_test,address)

test-thread: packages
	$(call build_and_test,thread)

demo: all ## a server and a client of this library talk to each other; PORT=4433 keeps the server running
	@scripts/demo build/release/examples $(PORT)

bench: packages-bench ## speed
	@mkdir -p build && $(call configure,release,-DZVT_BENCH=ON)
	@cmake --build --preset release --target bench

install: all ## to PREFIX, /usr/local when not set
	@cmake --install build/release --prefix $(PREFIX)

packages:
	@scripts/packages
packages-%:
	@scripts/packages $*

clean:
	rm -rf build
