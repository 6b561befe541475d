#!/bin/sh
# Precompiled headers serve as long as what they were made of is the same. What an upgrade of the
# system brings is older than the build, so times can't tell, and contents are compared.
#
# header_contents.sh FOLDER make COMPILER ...   compiles, and notes the contents in FOLDER
# header_contents.sh FOLDER check COMPILER      renews FOLDER/changed when they are others now
folder=$1
task=$2
shift 2

contents() {
    { "$1" --version && xargs -d '\n' cat <"$folder/headers"; } 2>&1 | cksum
}

is_clang() {
    "$1" --version | grep -q clang
}

if [ "$task" = check ]; then
    if [ ! -f "$folder/changed" ] ||
        { [ -f "$folder/contents" ] && [ "$(contents "$1")" != "$(cat "$folder/contents")" ]; }; then
        touch "$folder/changed"
    fi
    exit
fi
case " $* " in
*" c++-header "*) ;;
*) exec "$@" ;;
esac
rm -f "$folder/headers" "$folder/contents"
if is_clang "$1"; then
    set -- "$@" -Xclang -fno-pch-timestamp
fi
"$@" || exit
# The rule for the build tool names them: "cmake_pch.hxx.pch: /usr/include/stdio.h \".
for argument; do
    case $last in
    -MF) rule=$argument ;;
    -o) output=$argument ;;
    esac
    last=$argument
done
sed 's/^[^ ]*: *//; s/ *\\$//; s/^ *//' "$rule" | tr -s ' ' '\n' | grep . >"$folder/headers"
contents "$1" >"$folder/contents"
# ccache sees the headers that clang has precompiled, but not those of GCC.
is_clang "$1" || cp "$folder/contents" "$output.sum"
