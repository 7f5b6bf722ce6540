# The commands of this project. Each is thin: the work is in CMake, CTest and scripts/.

.PHONY: run test sanitize bench format

run:
	@scripts/run

test:
	@scripts/test

sanitize:
	@scripts/sanitize

bench:
	@scripts/bench

format:
	@clang-format -i $$(git ls-files '*.h' '*.cpp')
