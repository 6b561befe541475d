#!/usr/bin/env bash
# Starts the editor on a screen in memory and compares its viewport, before and after
# resizing, with the same frame drawn without a window; then sees that it rests, and plays a game.
# At last somebody builds a room with it (editor/shell/tests/editor_walk.cpp):
#  check_editor.sh PROGRAM
#
# A busy machine makes this slower, but doesn't make it fail: patience is measured in the editor's
# processor time, and in seconds in which it had nothing to do.
set -euo pipefail
program=$1
project=$(dirname "$0")/../data/projects/lantern-island.ovq
folder=$(mktemp -d)
export XDG_CACHE_HOME=$folder XDG_CONFIG_HOME=$folder XDG_DATA_HOME=$folder XDG_RUNTIME_DIR=$folder

ticks_of_second=$(getconf CLK_TCK)
most_ticks=$((120 * ticks_of_second)) # for one step
game_ticks=$((3 * ticks_of_second))   # more than any single frame takes
most_rests=10                         # seconds in a row
longest_tool_run=600                  # seconds; only for a tool that is stuck

screen='' editor=''
trap 'kill -KILL $editor 2>/dev/null || true; kill $screen 2>/dev/null || true; rm -rf "$folder"' EXIT

fail() {
    echo "Error: $1" >&2
    exit 1
}

run() {
    timeout "$longest_tool_run" "$@"
}

# The server chooses its own number, so two checks never meet. Without -noreset it would start
# anew, and refuse connections meanwhile, whenever a tool was its last client.
start_screen() {
    local number
    mkfifo "$folder/display"
    Xvfb -displayfd 3 -noreset -nolisten tcp -screen 0 1600x1000x24 3>"$folder/display" 2>/dev/null &
    screen=$!
    read -r number <"$folder/display" || fail "Xvfb doesn't start."
    export DISPLAY=:$number
}

read_ticks() {
    ticks=$(awk '{print $14 + $15}' "/proc/$editor/stat" 2>/dev/null) || fail "the editor has ended."
}

begin_step() {
    read_ticks
    first_tick=$ticks rests=0
}

# Counts the seconds in a row in which the editor neither ran nor waited for a processor, for the
# disk or for the screen.
watch_a_second() {
    local before=$ticks
    sleep 1
    read_ticks
    if [ "$ticks" = "$before" ] && ! grep -qs '^State:.[RD]' /proc/{"$editor","$screen"}/task/*/status; then
        rests=$((rests + 1))
    else
        rests=0
    fi
}

# The main window is the one that has children.
find_window() {
    local id
    for id in $(run xdotool search --onlyvisible --name '^Brackfen "' 2>/dev/null); do
        if [[ $(run xwininfo -id "$id" -children) =~ [1-9][0-9]*\ child ]]; then
            window=$id
            return 0
        fi
    done
    return 1
}

# The viewport is the lowest of the window's children. It is cut out of the whole screen, since
# `import` waits for a click when it doesn't find a window.
photograph_viewport() {
    local place
    read -r viewport_size place < <(run xwininfo -id "$window" -children |
        sed -nE 's/^ +0x.* ([0-9]+x[0-9]+)\+[0-9]+\+([0-9]+) +(\+[0-9]+\+[0-9]+)$/\2 \1 \3/p' |
        sort -n | tail -n 1 | cut -d' ' -f2-) &&
        run import -silent -window root -crop "$viewport_size$place" +repage "$folder/screen.png"
}

shows_the_view() {
    find_window && run xdotool windowsize "$window" "${1%x*}" "${1#*x}" || return 1
    [ "$rests" -gt 0 ] && photograph_viewport && [ "${viewport_size%x*}" = "${1%x*}" ] || return 1
    local picture=$folder/$viewport_size.png
    [ -e "$picture" ] || run "$program" --size "$viewport_size" --picture "$picture" "$project" ||
        fail "no frame can be drawn without a window."
    different=$(compare -precision 10 -metric AE -fuzz 1% "$folder/screen.png" "$picture" null: 2>&1 || true)
    colours=$(identify -format %k "$folder/screen.png")
    [ "$different" -lt 20 ] && [ "$colours" -gt 100 ]
}

check_view() {
    different=all
    begin_step
    until shows_the_view "$1"; do
        ((rests < most_rests)) ||
            fail "the viewport at $1 differs from the frame drawn without a window in $different pixels."
        ((ticks - first_tick < most_ticks)) || fail "the editor doesn't rest at $1."
        watch_a_second
    done
    echo "The viewport shows the view at $viewport_size, in $colours colours."
}

wait_for_rest() {
    begin_step
    while ((rests < 2)); do
        ((ticks - first_tick < most_ticks)) || fail "the editor doesn't rest $1."
        watch_a_second
    done
}

wait_for_game() {
    begin_step
    while ((ticks - first_tick < game_ticks || rests > 0)); do
        ((rests < most_rests)) || fail "F3 starts no game."
        watch_a_second
    done
}

start_screen
run xdotool mousemove 1599 999
"$program" --quiet "$project" &
editor=$!
disown
check_view 1280x800
check_view 900x700
wait_for_rest "while nobody touches it"
run xdotool mousemove --window "$window" 300 300 key F3
wait_for_game
run xdotool key F3
wait_for_rest "after the game"
echo "The editor rests, plays a game, and rests again."

kill -KILL "$editor"
if ! run "$(dirname "$program")/editor_walk" "$folder" >"$folder/walk.txt" 2>&1; then
    tail -n 20 "$folder/walk.txt" >&2
    fail "the walk through the editor has ended early."
fi
tail -n 1 "$folder/walk.txt"
