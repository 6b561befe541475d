#!/usr/bin/env bash
# Plays a project on a real OpenXR runtime that shows a simulated headset, on a screen in memory:
#  try_openxr.sh PLAYER PROJECT PICTURE
#
# The runtime is Monado, of the next Debian release: it is unpacked into a folder of its own
# (OPENXR_FOLDER, or one in the cache; 158 MB are fetched once) and changes nothing else. PICTURE is
# a PNG file of the whole screen: the runtime's window with both eyes, and the player's mirror.
# Needs patchelf, xvfb and imagemagick. MOVING=1 gives a head and hands that move_openxr.py moves.
set -euo pipefail
player=$(realpath "$1")
project=$(realpath "$2")
picture=$(realpath "$3")
tools=$(realpath "$(dirname "$0")")
runtime=${OPENXR_FOLDER:-${XDG_CACHE_HOME:-$HOME/.cache}/brackfen-openxr}
libraries=$runtime/usr/lib/x86_64-linux-gnu
loader=$libraries/ld-linux-x86-64.so.2

fetch() {
    mkdir -p "$runtime"/{lists,archives}/partial "$runtime/lib"
    : >"$runtime/status"
    local mirror
    mirror=$(apt-get indextargets --format '$(REPO_URI)' 'Codename: bookworm' 'Origin: Debian' | head -1)
    echo "deb $mirror trixie main" >"$runtime/list"
    local options=(-o "Dir::Etc::SourceList=$runtime/list" -o Dir::Etc::SourceParts=-
        -o "Dir::State::Lists=$runtime/lists" -o "Dir::State::status=$runtime/status"
        -o "Dir::Cache=$runtime")
    apt-get "${options[@]}" update
    apt-get "${options[@]}" -yd --no-install-recommends install libopenxr1-monado
    for package in "$runtime"/archives/*.deb; do
        dpkg -x "$package" "$runtime"
    done
    ln -sf "$libraries"/lib{c.so.6,m.so.6,stdc++.so.6,cjson.so.1,openxr_monado.so} "$runtime/lib"
}
[ -x "$runtime/usr/bin/monado-service" ] || fetch

# The moving headset is driven over the network by whoever asks: nobody else may reach it.
if [ "${MOVING:-}" ] && [ -z "${ALONE:-}" ]; then
    ALONE=1 exec unshare -rn "$0" "$@"
fi
[ -z "${ALONE:-}" ] || ip link set lo up

folder=${KEEP:-$(mktemp -d)}
screen='' service='' mover=''
trap 'kill $mover $service 2>/dev/null || true; kill $screen 2>/dev/null || true; [ "${KEEP:-}" ] || rm -rf "$folder"' EXIT
mkfifo "$folder/display"
Xvfb -displayfd 3 -noreset -nolisten tcp -screen 0 1600x1000x24 3>"$folder/display" 2>/dev/null &
screen=$!
read -r number <"$folder/display"
export DISPLAY=:$number XDG_RUNTIME_DIR=$folder
export XR_RUNTIME_JSON=$runtime/usr/share/openxr/1/openxr_monado.json

headset=(SIMULATED_ENABLE=1 SIMULATED_LEFT=wmr SIMULATED_RIGHT=wmr)
[ -z "${MOVING:-}" ] || headset=(P_OVERRIDE_ACTIVE_CONFIG=remote)
# Without the right to raise its priority, which it would insist on.
env XDG_CONFIG_HOME="$folder" XRT_NO_STDIN=1 "${headset[@]}" \
    setpriv --bounding-set -sys_nice "$loader" \
    --library-path "$libraries:$libraries/blas:$libraries/lapack:$libraries/pulseaudio:$runtime/usr/lib" \
    "$runtime/usr/bin/monado-service" >"$folder/log" 2>&1 &
service=$!
for _ in $(seq 100); do
    grep -q 'service has started' "$folder/log" && break
    sleep 0.2
done

# The runtime's library needs its own C library, and so does the player that loads it.
cp "$player" "$folder/player"
patchelf --set-interpreter "$loader" --force-rpath --set-rpath "$runtime/lib" "$folder/player"
mkdir "$folder/data"
ln -s "$tools"/../data/* "$folder/data"
echo "$project" >"$folder/data/player.conf"
cd "$folder"
timeout "${LONGEST:-60}" ./player -gldebug -frames "${FRAMES:-300}" >"$folder/output" 2>&1 &
running=$!
if [ "${MOVING:-}" ]; then
    python3 "$tools/move_openxr.py" &
    mover=$!
fi
sleep "${SECONDS_BEFORE_PICTURE:-15}"
import -window root "$picture"
status=0
wait $running || status=$?
cat "$folder/output"
[ -z "${VERBOSE:-}" ] || cat "$folder/log"
exit $status
