#!/usr/bin/env bash
# Tests the host program by its command line, as people and scripts use it:
#     checks.sh COMMAND PROGRAM OTHER PHOTOS
# It runs commands/COMMAND.sh in a new folder, and deletes the folder. Each check prints its name first, so that the last name
# tells which one hangs. A failed one then prints what was wrong. OTHER is a host that finds the library only by its registration.
# PHOTOS is a folder with the photos of a flight and their tie points.
set -u
vexa=$2 other=$3 photos=$4
here=$(cd "$(dirname "$0")" && pwd)
checks=$here/commands/$1.sh samples=$here/../../library/sensor/radar/samples
# A background command that is interrupted before its exec is still a copy of this shell, and must not delete the folder.
folder=$(mktemp -d); trap '[ $BASHPID != $$ ] || rm -rf "$folder"' EXIT
cd "$folder" || exit 1
export VEXA_SETTINGS=$folder
export LSAN_OPTIONS=detect_leaks=0  # its search at the end of a program crashes over threads that end beside it
wrong=0
expect() { # WHAT STATUS PATTERN COMMAND...: the exit status, and a pattern that standard output or error must match
  local status=$2 pattern=$3; echo "$1"; shift 3
  local answer; answer=$("$@" 2>&1); local got=$?
  if [ $got != "$status" ] || ! grep -qE -- "$pattern" <<<"$answer"; then
    echo "  FAILED: exit status $got, answer: $answer"; wrong=1
  fi
}
stopped() { # FILE COMMAND...: interrupted once the file is there
  local sign=$1; shift
  (trap - INT; exec timeout 300 "$@") & local run=$!  # the shell lets commands in the background ignore interrupts
  until [ -e "$sign" ] || ! kill -0 $run 2>/dev/null; do sleep 0.05; done
  kill -INT $run; wait $run
}

# What several files need.
adjusted_flight() { cp -r "$photos" flight && "$vexa" adjust flight/City.qmd >/dev/null 2>&1; }
table_of_fields() { # fields.gpkg, with a triangle in ramp.tif
  printf 'WKT,Class\n"POLYGON((500020 5499990,500120 5499990,500120 5499890,500020 5499990))",4\n' > fields.csv
  ogr2ogr -f GPKG fields.gpkg fields.csv -oo GEOM_POSSIBLE_NAMES=WKT -oo AUTODETECT_TYPE=YES -a_srs EPSG:32633
}
spotted_map() { # map.tif, and piece.tif, a part of it without a georeference
  python3 -c 'import random, sys; random.seed(4); sys.stdout.buffer.write(random.randbytes(3600))' > spots.bil
  printf 'NROWS 60\nNCOLS 60\nNBANDS 1\nNBITS 8\n' > spots.hdr
  gdal_translate -q -outsize 480 480 -r cubic -a_srs EPSG:32633 -a_ullr 500000 5500480 500480 5500000 spots.bil map.tif || exit 1
  gdal_translate -q -srcwin 100 80 300 300 -co PROFILE=BASELINE map.tif piece.tif && rm -f piece.tif.aux.xml || exit 1
}
satellite_image() { # IMAGE.vrt [OFFSETS SCALES LINES]: with an RPC model, by default of an oblique view of the middle of map.tif
  local names=(LINE SAMP LAT LONG) offsets=(${2:-149.5 149.5 49.6553 15.003463}) scales=(${3:-150 150 .0013487 .0020777}) i
  local zeros=' 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0' model='<MDI key="HEIGHT_OFF">0</MDI><MDI key="HEIGHT_SCALE">500</MDI>'
  for i in 0 1 2 3; do
    model+="<MDI key=\"${names[i]}_OFF\">${offsets[i]}</MDI><MDI key=\"${names[i]}_SCALE\">${scales[i]}</MDI>"
  done
  model+="<MDI key=\"LINE_NUM_COEFF\">${4:-0 0 -1 1}$zeros</MDI><MDI key=\"LINE_DEN_COEFF\">1 0 0 0$zeros</MDI>"
  model+="<MDI key=\"SAMP_NUM_COEFF\">0 1 0 0$zeros</MDI><MDI key=\"SAMP_DEN_COEFF\">1 0 0 0$zeros</MDI>"
  sed -i "s|<VRTRasterBand |<Metadata domain=\"RPC\">$model</Metadata>&|" "$1"
}
# ramp.tif is always there: 40 x 30 cells of 10 metres, made by GDAL alone, with a ramp and a NoData value.
{
  printf 'ncols 40\nnrows 30\nxllcorner 500000\nyllcorner 5499700\ncellsize 10\nNODATA_value -9999\n'
  awk 'BEGIN { for (y = 0; y < 30; y++) for (x = 0; x < 40; x++) print x == 3 && y == 3 ? -9999 : x + 100 * y }'
} > ramp.asc
gdal_translate -q -ot Float32 -a_srs EPSG:32633 ramp.asc ramp.tif -stats || exit 1

. "$checks" || { echo "$checks ended by a failure"; wrong=1; }
left=$(ls -A | grep -E '^\.?x\.') && { echo "commands that failed left" $left; wrong=1; }  # all such commands write to x.*
exit $wrong
