#!/usr/bin/env bash
# Runs every benchmark once, so that they keep working: no times are looked at.
#  check_benchmarks.sh FOLDER_OF_BENCHMARKS
set -euo pipefail
folder=$1
longest_run=900 # seconds; only for a benchmark that is stuck

fail() {
    printf 'Error: %s\n' "$1" >&2
    exit 1
}

run_once() {
    local output
    if ! output=$(timeout "$longest_run" "$1" --benchmark_min_time=0 --benchmark_color=false 2>&1) ||
        [[ $output == *"ERROR OCCURRED"* ]]; then
        printf '%s fails:\n%s\n' "${1##*/}" "$(tail -n 20 <<<"$output")" >&2
        return 1
    fi
}
export -f run_once
export longest_run

[ ! -s "$folder/missing_peers.txt" ] || fail "$(<"$folder/missing_peers.txt")"
programs=("$folder"/*_bench)
[ -x "${programs[0]}" ] || fail "there are no benchmarks in $folder."
# Most work on one core for most of their time.
printf '%s\0' "${programs[@]}" | xargs -0 -n 1 -P "$(nproc)" bash -c 'run_once "$1"' run_once ||
    fail "not all benchmarks work."
echo "All ${#programs[@]} benchmarks work."
