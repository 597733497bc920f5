# A short front end for the CMake presets. All output goes to build/.
PREFIX ?= /usr/local

# A build does not need packages that only the tests use. If googletest is installed, `make` and `make test` still share one configuration.
has_googletest := $(if $(wildcard /usr/src/googletest/CMakeLists.txt),ON,OFF)

# With these settings, ccache reuses files that were compiled in another copy of this folder.
export CCACHE_BASEDIR := $(CURDIR)
export CCACHE_NOHASHDIR := 1

configure = cmake --preset $(1) -DZVT_WERROR=$(if $(CI),ON,OFF) -DZVT_BENCH=$(or $(2),OFF) -DZVT_TESTS=$(or $(3),$(has_googletest)) >build/$(1).log || { cat build/$(1).log; exit 1; }
define build_and_test
	@mkdir -p build && $(call configure,$(1),,ON)
	@cmake --build --preset $(1)
	@ctest --preset $(1)
endef

.NOTPARALLEL:
.PHONY: all test test-x86 test-sanitize test-address test-thread test-old-openssl demo bench fuzz install install-x86 clean
packages := packages packages-demo packages-test packages-test-x86 packages-test-old-openssl packages-x86 packages-bench packages-fuzz packages-format
.PHONY: $(packages) format check-format

all: packages ## the library and the example programs
	@mkdir -p build && $(call configure,release)
	@cmake --build --preset release --target zvt8ssl examples

test: packages-test ## all tests
	$(call build_and_test,release)

test-x86: packages-test-x86 ## all tests, as 32-bit programs
	$(call build_and_test,x86)

test-sanitize: test-address test-thread ## all tests, while sanitizers watch memory, arithmetic and threads

test-address: packages-test
	$(call build_and_test,address)

test-thread: packages-test
	$(call build_and_test,thread)

test-old-openssl: packages-test-old-openssl ## the tests that start openssl, with the oldest one that Debian still offers
	@mkdir -p build && $(call configure,release,,ON)
	@cmake --build --preset release
	@PATH="$(CURDIR)/build/old-openssl/bin:$$PATH" ctest --preset release --tests-regex '^(peers|attribute)'

demo: packages-demo all ## a server and a client of this library talk to each other; PORT=4433 keeps the server running
	@scripts/demo build/release/examples $(PORT)

bench: packages-bench ## speed, beside OpenSSL
	@mkdir -p build && $(call configure,release,ON)
	@cmake --build --preset release --target bench_compare
	@build/release/bench/bench_compare

fuzz: packages-fuzz ## hostile input for every target in fuzz/, FUZZ_SECONDS (60) each
	@mkdir -p build && cmake --preset fuzz -DZVT_FUZZ_SECONDS=$(or $(FUZZ_SECONDS),60) -DZVT_FUZZ_SEED=$(or $(FUZZ_SEED),0) >build/fuzz.log || { cat build/fuzz.log; exit 1; }
	@cmake --build --preset fuzz

format: packages-format ## lays out the code as .clang-format says
	@git ls-files '*.h' '*.c' '*.cpp' | xargs clang-format -i

check-format: packages-format
	@git ls-files '*.h' '*.c' '*.cpp' | xargs clang-format --dry-run --Werror

install: all ## to PREFIX, /usr/local when not set
	@cmake --install build/release --prefix $(PREFIX)

install-x86: packages-x86 ## the 32-bit library, in a folder of its own
	@mkdir -p build && $(call configure,x86)
	@cmake --build --preset x86 --target zvt8ssl
	@cmake --install build/x86 --prefix $(PREFIX)

$(packages):
	@scripts/packages $(subst test-,test ,$(patsubst packages-%,%,$(filter packages-%,$@)))

clean:
	rm -rf build
