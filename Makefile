# The commands of this project. Each is thin: the work is in CMake, CTest and scripts/.

.PHONY: run lint test sanitize bench format

run:
	@scripts/run

lint:
	@scripts/lint

test:
	@scripts/test

sanitize:
	@scripts/sanitize

bench:
	@scripts/bench

format:
	@scripts/install-dependencies lint
	@clang-format -i $$(git ls-files '*.h' '*.cpp')
