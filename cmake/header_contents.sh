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

if [ "$task" = check ]; then
    if [ ! -f "$folder/changed" ] ||
        { [ -f "$folder/contents" ] && [ "$(contents "$1")" != "$(cat "$folder/contents")" ]; }; then
        touch "$folder/changed"
    fi
    exit
fi
case " $* " in
*" c++-header "*)
    rm -f "$folder/headers" "$folder/contents"
    CC_PRINT_HEADERS=1 CC_PRINT_HEADERS_FILE=$folder/headers "$@" -Xclang -fno-pch-timestamp || exit
    contents "$1" >"$folder/contents"
    ;;
*) exec "$@" ;;
esac
