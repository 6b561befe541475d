#!/usr/bin/env bash
# Starts the small programs on a screen in memory, each with a file, and types into it: the text has
# to appear. Then both players show a game to a simulated headset.
#  check_viewers.sh FOLDER_OF_PROGRAMS FOLDER_OF_PLAYERS
set -euo pipefail
programs=$1
players=$2
data=$(dirname "$0")/../data
folder=$(mktemp -d)
export XDG_CACHE_HOME=$folder XDG_CONFIG_HOME=$folder XDG_DATA_HOME=$folder XDG_RUNTIME_DIR=$folder
patience=120 # seconds, for a busy machine

screen='' viewer=''
trap 'kill -KILL $viewer 2>/dev/null || true; kill $screen 2>/dev/null || true; rm -rf "$folder"' EXIT

fail() {
    echo "Error: $1" >&2
    exit 1
}

mkfifo "$folder/display"
Xvfb -displayfd 3 -noreset -nolisten tcp -screen 0 1600x1000x24 3>"$folder/display" 2>/dev/null &
screen=$!
read -r number <"$folder/display" || fail "Xvfb doesn't start."
export DISPLAY=:$number

photograph() {
    import -silent -window root "$folder/$1.png"
}

# Waits until the picture has more than so many pixels that differ from the one before.
wait_for_change() {
    local second
    for ((second = 0; second < patience; second++)); do
        photograph now
        local changed
        changed=$(compare -precision 10 -metric AE "$folder/before.png" "$folder/now.png" null: 2>&1 || true)
        [ "$changed" -le "$1" ] || return 0
        kill -0 "$viewer" 2>/dev/null || fail "$program has ended."
        sleep 1
    done
    fail "$program $2."
}

check() {
    program=$1
    xdotool mousemove 1599 999
    photograph before
    "$programs/$program" "$2" &
    viewer=$!
    disown
    wait_for_change 100000 "shows nothing"
    local colours X Y WIDTH HEIGHT
    sleep 1
    photograph before
    colours=$(identify -format %k "$folder/before.png")
    [ "$colours" -gt 50 ] || fail "$program shows no text, but $colours colours."
    eval "$(xdotool search --onlyvisible --name ' : ' getwindowgeometry --shell)"
    [ $(((2 * X + WIDTH) / 4)) = 400 ] && [ $(((2 * Y + HEIGHT) / 4)) = 250 ] ||
        fail "$program isn't in the middle of the screen, but at $X, $Y."
    xdotool mousemove "$((X + 300))" "$((Y + 100))" click 1
    sleep 1
    photograph before
    xdotool type "sun"
    wait_for_change 20 "doesn't show what is typed"
    kill -KILL "$viewer"
    echo "$program shows its file and takes what is typed."
}

check Peekwell "$data/projects/lantern-island.ovq"
for version in 11 10; do
    cp "$data/effects/BUMP MAPPING.txt" "$folder/effect.txt"
    check "ShaderDebugger$version" "$folder/effect.txt"
done

mkdir "$folder/game"
cp "$data/projects/lantern-island.ovq" "$folder/game"
echo lantern-island.ovq >"$folder/game/player.conf"
for program in OVQPlayerOculus OVQPlayerPCVR; do
    photograph before
    "$players/$program" -simulated -data "$folder/game" &
    viewer=$!
    disown
    wait_for_change 100000 "shows no game"
    kill -KILL "$viewer"
    "$players/$program" -simulated -data "$folder/game" -frames 30 >/dev/null ||
        fail "$program doesn't end as it should."
    echo "$program plays a game."
done
