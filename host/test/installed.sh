#!/usr/bin/env bash
# Installs the system, builds the host program of the README against it, and runs it to project a raster:
#     installed.sh BUILD HOST.cpp FLAGS
set -euo pipefail
build=$1 host=$2 flags=$3
projects=$(cd "$(dirname "$0")/installed" && pwd)
folder=$(mktemp -d); trap 'rm -rf "$folder"' EXIT
export VEXA_SETTINGS=$folder
cmake --install "$build" --prefix "$folder/system" >/dev/null
# Templates of others that the library used would be taken for the host's own, which may be compiled in another way.
foreign=$(nm -D --defined-only "$folder/system/lib/vexa/libvexaplatform.so" | awk '$3 !~ /^_Z(NK?|T.N)4vexa/ {print $3}')
[ -z "$foreign" ] || { echo "The library exports these names:" $foreign; exit 1; }
# Conda's linker flags make a program's own path to libraries count for the libraries of its libraries, too.
LDFLAGS=-Wl,--disable-new-dtags \
  cmake -S "$projects" -B "$folder/build" -DCMAKE_PREFIX_PATH="$folder/system" -DHOST="$host" -DCMAKE_CXX_FLAGS="$flags" >/dev/null
cmake --build "$folder/build" >/dev/null
readelf -d "$folder/build/first" | grep -q RUNPATH
cd "$folder"
gdal_create -q -outsize 40 30 -burn 7 -a_srs EPSG:32633 -a_ullr 500000 5500000 500400 5499700 a.tif
build/first
system/bin/vexa info b.tif | grep -q 'reference *EPSG:3857'
