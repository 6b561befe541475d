#!/usr/bin/env bash
# Starts the editor on a screen in memory and compares its viewport below the tabs, before and after
# resizing, with the same view drawn without a window:  check_editor.sh PROGRAM
set -euo pipefail
if [ -z "${CHECK_FOLDER:-}" ]; then
    CHECK_FOLDER=$(mktemp -d)
    export CHECK_FOLDER
    trap 'rm -rf "$CHECK_FOLDER"' EXIT
    xvfb-run -a -s "-screen 0 1600x1000x24" "$0" "$@"
    exit
fi
program=$1
tabs=24 # pixels
folder=$CHECK_FOLDER
export XDG_CACHE_HOME=$folder XDG_CONFIG_HOME=$folder XDG_DATA_HOME=$folder XDG_RUNTIME_DIR=$folder

"$program" --still &
trap 'kill $! 2>/dev/null || true' EXIT
for size in 1280x800 900x700; do
    different=
    for _ in $(seq 60); do
        sleep 0.5
        window=$(xdotool search --onlyvisible --name '^Brackfen$' 2>/dev/null | while read -r id; do
            xwininfo -id "$id" -children | awk '/children:/ {print $1 ~ /^[1-9]/ ? "'"$id"'" : ""}'
        done | grep -m 1 . || true)
        [ -n "$window" ] || continue
        xdotool windowsize "$window" "${size%x*}" "${size#*x}"
        # The viewport is the lowest of the window's children.
        read -r viewport viewport_size < <(xwininfo -id "$window" -children |
            sed -nE 's/^ +(0x[0-9a-f]+) .* ([0-9]+x[0-9]+)\+[0-9]+\+([0-9]+) .*/\3 \1 \2/p' | sort -n | tail -n 1 | cut -d' ' -f2-)
        import -window "$viewport" "$folder/screen.png" 2>/dev/null || continue
        height=$((${viewport_size#*x} - tabs))
        convert "$folder/screen.png" -crop "+0+$tabs" +repage "$folder/screen.png"
        "$program" --still --size "${viewport_size%x*}x$height" --picture "$folder/picture.png"
        # Edges are rounded differently where the view begins lower.
        different=$(compare -metric AE -fuzz 1% "$folder/screen.png" "$folder/picture.png" null: 2>&1 || true)
        colours=$(identify -format %k "$folder/screen.png")
        if [ "$different" -lt 20 ] && [ "$colours" -gt 100 ]; then
            echo "The viewport shows the view at $viewport_size, in $colours colours."
            continue 2
        fi
    done
    echo "Error: the viewport at $size differs from the view drawn without a window in ${different:-all} pixels." >&2
    exit 1
done
