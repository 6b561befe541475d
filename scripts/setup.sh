# Sourced by run, test and bench: goes to the project's folder, installs missing packages and
# offers build_program. Quick when nothing is missing.
set -euo pipefail
export LC_ALL=C.UTF-8
callers_folder=$PWD
cd "$(dirname "${BASH_SOURCE[0]}")/.."

say() {
    printf '\033[1m%s\033[0m\n' "$*" >&2
}

fail() {
    printf 'Error: %s\n' "$*" >&2
    exit 1
}

# install_packages LIST ...: installs what is missing of the packages that the files name.
install_packages() {
    local wanted missing
    wanted=$(grep -hv '^#' "$@" | sort -u)
    missing=$(comm -23 <(echo "$wanted") <(dpkg-query -W -f '${db:Status-Abbrev} ${Package}\n' | sed -n 's/^[ih]i  *//p' | sort -u))
    missing=$(echo $missing)
    if [ -z "$missing" ]; then
        return
    fi
    command -v apt-get >/dev/null || fail "These packages are missing, and there is no apt-get to install them: $missing"
    say "Installing missing packages: $(wc -w <<<"$missing") (this happens once) ..."
    local install="apt-get install -y --no-install-recommends $missing"
    # A desktop that has just started may be looking for updates; that is waited for.
    as_root "apt-get update -qq
             DEBIAN_FRONTEND=noninteractive $install -qq -o DPkg::Lock::Timeout=600 >/dev/null" ||
        fail "The packages could not be installed. Is there a network? As root, this installs them:
apt-get update
$install"
}

# as_root COMMANDS: asks for the user's password or, where sudo is missing or refuses, for root's.
as_root() {
    if [ "$(id -u)" = 0 ]; then
        sh -c "$1"
    elif command -v sudo >/dev/null && sudo true; then
        sudo sh -c "$1"
    else
        say "The password of root:"
        su - -c "$1"
    fi
}

# prepare_build PRESET [CMAKE OPTION ...]
prepare_build() {
    local preset=$1
    shift
    local log=build/$preset.log
    mkdir -p build
    say "Preparing the $preset build ..."
    cmake --preset "$preset" "$@" ${BRACKFEN_CMAKE_OPTIONS:-} >"$log" 2>&1 ||
        { tail -n 30 "$log" >&2; fail "The build could not be prepared; all of its output is in $log"; }
}

# Turns the build tool's output into a line for each tenth of its steps.
show_progress() {
    local line shown=0 tenths
    while IFS= read -r line; do
        if [[ $line =~ ^\[([0-9]+)/([0-9]+)\] ]] && [ "${BASH_REMATCH[2]}" -ge 50 ]; then
            tenths=$((10 * BASH_REMATCH[1] / BASH_REMATCH[2]))
            if [ "$tenths" -gt "$shown" ]; then
                shown=$tenths
                printf '  %d %%\n' $((10 * shown)) >&2
            fi
        fi
    done
}

# build_program PRESET [TARGET ...]: prepares when needed and builds, printing only what matters.
build_program() {
    local preset=$1
    shift
    local log=build/$preset.log
    [ -f "build/$preset/build.ninja" ] || prepare_build "$preset"
    say "Building ..."
    if [ -t 2 ]; then
        NINJA_STATUS='[%p of %t steps] ' cmake --build "build/$preset" --target "${@:-all}" || fail "The build failed."
    else
        cmake --build "build/$preset" --target "${@:-all}" 2>&1 | tee "$log" | show_progress ||
            { grep -A8 -E 'error|FAILED' "$log" | head -n 60 >&2; fail "The build failed; all of its output is in $log"; }
    fi
}
