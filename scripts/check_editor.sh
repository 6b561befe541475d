#!/usr/bin/env bash
# Starts the editor on a screen in memory and compares its viewport, before and after
# resizing, with the same frame drawn without a window; then sees that it rests, and plays a game:
#  check_editor.sh PROGRAM
set -euo pipefail
if [ -z "${CHECK_FOLDER:-}" ]; then
    CHECK_FOLDER=$(mktemp -d)
    export CHECK_FOLDER
    trap 'rm -rf "$CHECK_FOLDER"' EXIT
    xvfb-run -a -s "-screen 0 1600x1000x24" "$0" "$@"
    exit
fi
program=$1
project=$(dirname "$0")/../data/projects/carousel.ovq
folder=$CHECK_FOLDER
export XDG_CACHE_HOME=$folder XDG_CONFIG_HOME=$folder XDG_DATA_HOME=$folder XDG_RUNTIME_DIR=$folder

fail() {
    echo "Error: $1" >&2
    exit 1
}

# Hundredths of a second of processor time that the editor uses in the next second.
ticks_in_a_second() {
    local before
    before=$(awk '{print $14 + $15}' "/proc/$editor/stat")
    sleep 1
    awk -v before="$before" '{print $14 + $15 - before}' "/proc/$editor/stat"
}

wait_for_rest() {
    for _ in $(seq 30); do
        [ "$(ticks_in_a_second)" -gt 0 ] || return 0
    done
    fail "the editor doesn't rest $1."
}

xdotool mousemove 1599 999
"$program" --quiet "$project" &
editor=$!
trap 'kill $editor 2>/dev/null || true' EXIT
for size in 1280x800 900x700; do
    different=
    for ((end = SECONDS + 60; SECONDS < end; )); do
        sleep 0.5
        window=$(xdotool search --onlyvisible --name '^Brackfen "' 2>/dev/null | while read -r id; do
            xwininfo -id "$id" -children | awk '/children:/ {print $1 ~ /^[1-9]/ ? "'"$id"'" : ""}'
        done | grep -m 1 . || true)
        [ -n "$window" ] || continue
        xdotool windowsize "$window" "${size%x*}" "${size#*x}"
        # The viewport is the lowest of the window's children.
        read -r viewport viewport_size < <(xwininfo -id "$window" -children |
            sed -nE 's/^ +(0x[0-9a-f]+) .* ([0-9]+x[0-9]+)\+[0-9]+\+([0-9]+) .*/\3 \1 \2/p' | sort -n | tail -n 1 | cut -d' ' -f2-)
        import -window "$viewport" "$folder/screen.png" 2>/dev/null || continue
        "$program" --size "$viewport_size" --picture "$folder/picture.png" "$project"
        different=$(compare -precision 10 -metric AE -fuzz 1% "$folder/screen.png" "$folder/picture.png" null: 2>&1 || true)
        colours=$(identify -format %k "$folder/screen.png")
        if [ "$different" -lt 20 ] && [ "$colours" -gt 100 ]; then
            echo "The viewport shows the view at $viewport_size, in $colours colours."
            continue 2
        fi
    done
    fail "the viewport at $size differs from the frame drawn without a window in ${different:-all} pixels."
done

wait_for_rest "while nobody touches it"
xdotool mousemove --window "$window" 300 300 key F3
sleep 1
[ "$(ticks_in_a_second)" -gt 0 ] || fail "F3 starts no game."
xdotool key F3
wait_for_rest "after the game"
echo "The editor rests, plays a game, and rests again."
