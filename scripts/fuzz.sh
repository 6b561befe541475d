#!/usr/bin/env bash
# Feeds one reader with made-up files, under the address and undefined behaviour sanitizers:
#
#   scripts/fuzz.sh NAME [SECONDS [FILE ...]]
#
# NAME is that of fuzz/NAME_fuzzer.cpp. It starts from the files given, which should be small and
# good ones, or else from what its last run kept. An input that shows a fault is written to
# build/fuzz/findings; the program in build/fuzz/fuzz takes it as its argument to show it again.
examples=()
for file in "${@:3}"; do
    examples+=("$(realpath -e "$file")") || exit 1
done
source "$(dirname "${BASH_SOURCE[0]}")/setup.sh"

name=${1:-}
[ -f "fuzz/${name}_fuzzer.cpp" ] ||
    fail "Name one of these: $(basename -s _fuzzer.cpp fuzz/*_fuzzer.cpp | xargs)"
install_packages scripts/packages.txt
install_packages fuzz/packages.txt
build_program fuzz "${name}_fuzzer"

inputs=build/fuzz/inputs/$name
[ ${#examples[@]} = 0 ] || rm -rf "$inputs"
mkdir -p "$inputs" build/fuzz/findings
[ ${#examples[@]} = 0 ] || cp --backup=numbered "${examples[@]}" "$inputs"

log=build/fuzz/$name.log
say "Fuzzing for ${2:-60} seconds ..."
if ! "build/fuzz/fuzz/${name}_fuzzer" "$inputs" -max_total_time="${2:-60}" -timeout=10 \
    -artifact_prefix="build/fuzz/findings/$name-" >"$log" 2>&1; then
    grep -v '^#[0-9]' "$log" | tail -n 70 >&2
    fail "The fuzzer found a fault; all of its output is in $log"
fi
grep -E 'DONE|^Done' "$log"
