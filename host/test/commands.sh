#!/usr/bin/env bash
# Tests the host program by its command line, as people and scripts use it. Each failed check prints what was wrong.
# Arguments: the host program, a host that finds the library only by its registration, and a program that writes test images for
# adjustments.
set -u
vexa=$1 other=$2 block=$3
samples=$(cd "$(dirname "$0")/../../library/sensor/radar/samples" && pwd)
# A background command that is interrupted before its exec is still a copy of this shell, and must not delete the folder.
folder=$(mktemp -d); trap '[ $BASHPID != $$ ] || rm -rf "$folder"' EXIT
export VEXA_SETTINGS=$folder
export LSAN_OPTIONS=detect_leaks=0  # its search at the end of a program crashes over threads that end beside it
wrong=0
expect() { # WHAT STATUS PATTERN COMMAND...: the exit status, and a pattern that standard output or error must match
  local what=$1 status=$2 pattern=$3; shift 3
  local answer; answer=$("$@" 2>&1); local got=$?
  if [ $got != "$status" ] || ! grep -qE -- "$pattern" <<<"$answer"; then
    echo "$what: exit status $got, answer: $answer"; wrong=1
  fi
}
stopped() { # FILE COMMAND...: interrupted once the file is there
  local sign=$1; shift
  (trap - INT; exec timeout 300 "$@") & local run=$!  # the shell lets commands in the background ignore interrupts
  until [ -e "$sign" ] || ! kill -0 $run 2>/dev/null; do sleep 0.05; done
  kill -INT $run; wait $run
}
expect "classes for people" 0 'PixelBlock +\{AB1B6868-' "$vexa" classes
expect "classes for scripts" 0 '"name": ?"PixelBlock"' "$vexa" classes --json
"$vexa" classes --json | python3 -m json.tool >/dev/null || { echo "classes --json is no JSON"; wrong=1; }
expect "another host before" 1 '' "$other"
expect "register" 0 'registered' "$vexa" register
expect "another host finds the library" 0 'block is made' "$other"
expect "unregister" 0 'removed' "$vexa" unregister --json
expect "nothing left" 1 '' grep -q PixelBlock "$folder/user/settings.json"
chmod 500 "$folder/user"
[ "$(id -u)" = 0 ] || expect "register without the right to" 1 "can't be" "$vexa" register
chmod 700 "$folder/user"
expect "an argument too many" 2 'no arguments' "$vexa" classes extra
expect "a full disk" 1 "can't be written" bash -c '"$0" classes --json > /dev/full' "$vexa"
expect "no such command" 2 'no command "nonsense"' "$vexa" nonsense
expect "no such option" 2 'no option "--jsn"' "$vexa" classes --jsn
options=0
while read -r command option; do  # as the help of each command lists them
  options=$((options + 1))
  answer=$("$vexa" "$command" "$option" nothing 2>&1)
  ! grep 'there is no option' <<<"$answer" || { echo "vexa $command refuses $option"; wrong=1; }
done < <(for command in $("$vexa" --help | sed -n 's/^  \([a-z]*\) .*/\1/p'); do
  "$vexa" "$command" --help | sed -nE "s/^  (--[a-z]+|[A-Za-z]+=).*/$command \1/p"
done)
[ $options -gt 30 ] || { echo "the help lists $options options"; wrong=1; }
expect "the version" 0 '^vexa [0-9]+\.[0-9]+\.[0-9]+$' "$vexa" --version
expect "demo" 0 'A landscape of 640 x 360 cells' "$vexa" demo

# A raster made by GDAL alone: 40 x 30 cells of 10 metres, with a ramp and a NoData value.
python3 - "$folder/ramp.bil" <<'END'
import array, sys
open(sys.argv[1], "wb").write(array.array("f", [-9999 if x == 3 == y else x + 100 * y for y in range(30) for x in range(40)]).tobytes())
open(sys.argv[1][:-3] + "hdr", "w").write("NROWS 30\nNCOLS 40\nNBANDS 1\nNBITS 32\nPIXELTYPE FLOAT\nBYTEORDER I\nLAYOUT BIL\nNODATA -9999\n")
END
cd "$folder" && gdal_translate -q -a_srs EPSG:32633 -a_ullr 500000 5500000 500400 5499700 ramp.bil ramp.tif -stats || exit 1
gdal_create -q -ot Float32 -outsize 40 30 -a_nodata -9999 -a_srs EPSG:32633 -a_ullr 500000 5500000 500400 5499700 by_tiles.tif
expect "fill, in a session whose temporary folder is gone" 0 '' env TMPDIR="$folder/gone" "$vexa" fill ramp.tif by_tiles.tif
expect "fill" 0 '' "$vexa" fill ramp.tif by_tiles.tif
expect "filled" 0 '' cmp <(gdal_translate -q -of XYZ ramp.tif /vsistdout/) <(gdal_translate -q -of XYZ by_tiles.tif /vsistdout/)
gdal_translate -q -a_ullr 600000 5500000 600400 5499700 ramp.tif away.tif
expect "filled from elsewhere" 1 'shows nothing of the output' "$vexa" fill away.tif by_tiles.tif
gdal_translate -q -srcwin 0 0 20 30 -a_ullr 500000 5500000 500200 5499700 away.tif half.tif
expect "a half filled" 0 '' "$vexa" fill half.tif by_tiles.tif --keep
expect "the other half stays" 0 '' cmp <(gdal_translate -q -of XYZ ramp.tif /vsistdout/) <(gdal_translate -q -of XYZ by_tiles.tif /vsistdout/)
expect "nothing is left to fill" 1 'no log' "$vexa" fill ramp.tif by_tiles.tif --rest
cp ramp.tif other.tif
gdal_translate -q -outsize 1200 1000 -co TILED=YES -co COMPRESS=LZW ramp.tif packed.tif || exit 1
ldd "$vexa" | grep -q libtsan ||  # which doesn't start with such stacks
  expect "a packed file where no thread can be made" 0 '' \
  bash -c 'ulimit -s 100000000000; timeout 60 "$0" copy packed.tif unpacked.tif' "$vexa"
# Variables that people, conda or installers set for other programs.
expect "a session with the folder of another PROJ" 0 'Pseudo-Mercator' \
  bash -c 'PROJ_DATA=/ PROJ_LIB=/ "$0" copy ramp.tif far.tif reference=EPSG:3857 && gdalinfo far.tif' "$vexa"
expect "a session without companions" 0 'is written' env GDAL_PAM_ENABLED=NO "$vexa" copy ramp.tif ramp.pix
echo '[{"command": "BuildPyramids", "Raster": "packed.tif"}]' > batch.json
expect "a session with other wishes for pyramids" 0 'Overviews' bash -c \
  'USE_RRD=YES PHOTOMETRIC_OVERVIEW=YCBCR "$0" batch batch.json && gdalinfo packed.tif' "$vexa"
expect "and for COG files" 0 'is written' env PHOTOMETRIC_OVERVIEW=YCBCR "$vexa" copy packed.tif cloud.tif format=COG
# The receiver of the first photo still tells where it was used last.
for photo in 1:9 2:15 3:15; do
  gdal_translate -q -mo EXIF_FocalLengthIn35mmFilm=36 -mo "EXIF_GPSLatitude=(45) (0) (0)" \
    -mo "EXIF_GPSLongitude=(${photo#*:}) (0) (0)" ramp.bil "photo${photo%:*}.tif"
done
expect "a flight lies where most of its photos do" 0 'the reference of photo2.tif, EPSG:32633' "$vexa" mosaic zones.qmd photo?.tif
expect "two bands of a flight" 0 'share their places.* make a mosaic dataset of each band' "$vexa" mosaic bands.qmd photo[23].tif
rm -r zones.qmd* bands.qmd* photo?.tif* far.tif* ramp.pix* cloud.tif* packed.tif.ovr
echo '[{"command": "CalculateStatistics", "Raster": "other.tif", "IgnoreValues": [5, 6]}, {"command": "Test", "Message": "hi", "Duration": 0}]' > batch.json
expect "a batch" 0 'Test: hi' "$vexa" batch batch.json 2
expect "a batch for scripts" 0 '"id": 1, "command": "CalculateStatistics", "succeeded": true' "$vexa" batch batch.json --json
echo '[{"command": "DeletePyramids", "Raster": "none.tif"}, {"command": "Test", "Duration": 0}]' > batch.json
expect "a batch that fails" 1 "1 of 2 commands failed" "$vexa" batch batch.json
expect "a batch's reasons" 1 "none.tif" "$vexa" batch batch.json
echo '[{"command": "GenerateRaster", "Raster": "none.tif", "Extent": {"xmin": 0, "ymin": 0, "xmax": 9, "ymax": 9}, "Width": 9, "Height": 9, "ResamplingType": -2, "xf": "KEEP"}]' > batch.json
expect "a batch that leaves the raster's own method" 1 "1 of 1 commands failed" "$vexa" batch batch.json
echo '[{"command": "Test", "Duration": 0, "Mesage": "hi"}, {"command": "Nonsense"}]' > batch.json
expect "a batch with a misspelt name" 1 'no argument "Mesage". It takes .Message:text Duration:number.' "$vexa" batch batch.json
echo '[{"command": "Test", "Duration": 10000, "CancelFlag": "ramp.tif"}]' > batch.json
expect "a batch whose command is stopped by a file" 1 "1 of 1 commands failed" timeout 5 "$vexa" batch batch.json
echo '[{"command": "Nonsense"}]' > batch.json
expect "a batch with an unknown command" 1 'Known are BuildPyramids' "$vexa" batch batch.json
for set in '"Method": "TiePoints"' '"type": "PropertySet", "Method": "TiePoints"' \
    '"type": "PropertySet", "properties": [{"name": "Method", "value": [{"kind": 8, "text": "TiePoints"}]}]'; do
  echo "[{\"command\": \"ComputeImageSimilarity\", \"Parameters\": {$set}}]" > batch.json
  expect "a batch with parameters $set" 1 '"WhereClause" must tell' "$vexa" batch batch.json
done
echo '[{"command": "BuildPyramids", "Raster": "ramp.tif", "Compression": "lzv"}]' > batch.json
expect "a batch with a misspelt word" 1 'JPEG.LZW.* as "Compression"' "$vexa" batch batch.json
expect "a batch that breaks off" 1 'batch.json: .* no JSON' bash -c 'echo "[{" > batch.json; "$0" batch batch.json' "$vexa"
expect "a batch with a wrong number of workers" 2 '"many" is no number of workers' "$vexa" batch batch.json many
echo '[{"command": "BuildPyramids", "Raster": "ramp.tif"}, {"command": "SplitRaster", "Raster": "ramp.tif", "Width": 20, "Height": 20, "OutputWorkspace": ".",
  "Extent": {"xmin": 500000, "ymin": 5499800, "xmax": 500200, "ymax": 5500000, "spatialReference": "EPSG:32633"}, "Format": "TIFF", "BaseName": "tile", "Extension": ".tif"}]' > batch.json
expect "a batch with a raster that is too small for pyramids" 0 'BuildPyramids: too small' "$vexa" batch batch.json
expect "a batch tells what it made" 0 "SplitRaster: $folder/tile1.tif" bash -c 'sed -i "s/\"BaseName\"/\"Counter\": 1, &/" batch.json; "$0" batch batch.json' "$vexa"
expect "a tile of a batch, by its corners" 0 'Size is 20, 20' gdalinfo tile0.tif

zeros() { printf '0 %.0s' $(seq "$1"); }

# A map with spots, and a part of it without a georeference.
python3 -c 'import random, sys; random.seed(4); sys.stdout.buffer.write(random.randbytes(3600))' > spots.bil
printf 'NROWS 60\nNCOLS 60\nNBANDS 1\nNBITS 8\n' > spots.hdr
gdal_translate -q -outsize 480 480 -r cubic -a_srs EPSG:32633 -a_ullr 500000 5500480 500480 5500000 spots.bil map.tif || exit 1
gdal_translate -q -srcwin 100 80 300 300 -co PROFILE=BASELINE map.tif piece.tif && rm -f piece.tif.aux.xml || exit 1
expect "an image that lies nowhere" 0 'lies in (500100|500099.9).* (5500100|5500099.9)' "$vexa" align piece.tif map.tif
cp piece.tif nowhere.tif; cp piece.tif nowhere2.tif
expect "images without any place" 0 '2 images have no place' "$vexa" mosaic pieces.qmd nowhere.tif nowhere2.tif
rm pieces.qmd* nowhere2.tif*
expect "a copy of it" 0 '^piece.png is written$' "$vexa" copy piece.tif piece.png
expect "a copy, with GDAL set up for servers" 0 '^served.png is written$' \
  env GDAL_DISABLE_READDIR_ON_OPEN=EMPTY_DIR "$vexa" copy piece.tif served.png
expect "where others see the copy" 0 'Upper Left +\( *500100.000, 5500400.000\)' gdalinfo piece.png
# An oblique satellite image of the map. The ground is 100 m higher than the mean height of its RPC.
gdal_translate -q -of VRT nowhere.tif leaning.vrt
sed -i "s|<VRTRasterBand |<Metadata domain=\"RPC\"><MDI key=\"LINE_OFF\">149.5</MDI><MDI key=\"SAMP_OFF\">149.5</MDI><MDI key=\"LAT_OFF\">49.6553</MDI><MDI key=\"LONG_OFF\">15.003463</MDI><MDI key=\"HEIGHT_OFF\">0</MDI><MDI key=\"LINE_SCALE\">150</MDI><MDI key=\"SAMP_SCALE\">150</MDI><MDI key=\"LAT_SCALE\">.0013487</MDI><MDI key=\"LONG_SCALE\">.0020777</MDI><MDI key=\"HEIGHT_SCALE\">500</MDI><MDI key=\"LINE_NUM_COEFF\">0 0 -1 1 $(zeros 16)</MDI><MDI key=\"LINE_DEN_COEFF\">1 $(zeros 19)</MDI><MDI key=\"SAMP_NUM_COEFF\">0 1 $(zeros 18)</MDI><MDI key=\"SAMP_DEN_COEFF\">1 $(zeros 19)</MDI></Metadata>&|" leaning.vrt
gdal_create -q -ot Int16 -outsize 48 48 -burn 100 -a_srs EPSG:32633 -a_ullr 500000 5500480 500480 5500000 high.tif
gdal_create -q -ot Int16 -outsize 48 48 -burn 100 -a_srs EPSG:32633+3855 -a_ullr 499900 5500680 500680 5499900 sea_level.tif
expect "heights above the sea, which lies 45 m above the ellipsoid" 0 'Upper Left +\( *500099.9[0-9]*, 5500500.1' bash -c \
  '"$0" copy leaning.vrt above.tif dem=sea_level.tif reference=EPSG:32633 cellsize=1 > /dev/null && gdalinfo above.tif' "$vexa"
"$vexa" mosaic Scenes.qmd leaning.vrt >/dev/null 2>&1
expect "a mosaic of satellite images over level ground" 0 'as if the ground were level' "$vexa" copy Scenes.qmd scenes.tif
expect "it gets its heights by another command" 2 'adjust --heights' "$vexa" copy Scenes.qmd x.tif dem=high.tif
gdal_create -q -ot Int16 -outsize 48 48 -burn 100 -a_srs EPSG:32633 -a_ullr 600000 5500480 600480 5500000 distant.tif
expect "but not from a model of another place" 1 'no heights where the images lie' "$vexa" adjust Scenes.qmd --heights distant.tif
expect "which needs no tie points" 0 'the images lie over high.tif' "$vexa" adjust Scenes.qmd --heights high.tif
expect "a satellite image over level ground" 0 'now lies in' "$vexa" align leaning.vrt map.tif
expect "it stays there over true heights" 0 'is written' "$vexa" copy leaning.vrt grounded.tif dem=high.tif reference=EPSG:32633 cellsize=1
expect "in the reference that was asked for" 0 '"EPSG:32633", "heights": null' "$vexa" info grounded.tif --json
expect "there" 0 'x (500099|500100)[.0-9]* to .*, y (5500099|5500100)[.0-9]* to' "$vexa" info grounded.tif
expect "there over heights above the sea, too" 0 'x (500099|500100)[.0-9]* to .*, y (5500099|5500100)[.0-9]* to' bash -c \
  '"$0" copy leaning.vrt steady.tif dem=sea_level.tif reference=EPSG:32633 cellsize=1 > /dev/null && "$0" info steady.tif' "$vexa"
# The same image as suppliers deliver it, already projected to a map.
gdal_translate -q -of VRT -a_srs EPSG:32633 -a_ullr 500150 5500350 500450 5500050 nowhere.tif delivered.vrt
sed -i "s|<VRTRasterBand |$(grep -o '<Metadata domain="RPC">.*</Metadata>' leaning.vrt)&|" delivered.vrt
expect "a satellite image that lay in a map" 0 'now lies in (500099.9|500100)' "$vexa" align delivered.vrt map.tif
expect "it stays there over true heights, too" 0 'x (500099|500100)[.0-9]* to .*, y (5500099|5500100)[.0-9]* to' bash -c \
  '"$0" copy delivered.vrt placed.tif dem=high.tif reference=EPSG:32633 cellsize=1 > /dev/null && "$0" info placed.tif' "$vexa"
# Another satellite image, whose ground rises by 100 m towards the northern edge. On level ground the image is stretched.
gdal_translate -q -srcwin 100 50 300 360 -outsize 300 300 -r bilinear -co PROFILE=BASELINE map.tif rising.tif && rm -f rising.tif.aux.xml
python3 -c 'print("ncols 60\nnrows 60\nxllcorner 499950\nyllcorner 5499950\ncellsize 10")
for row in range(1, 61): print(*[(305 - 10 * row) / 1.8] * 60)' > rise.asc
gdal_translate -q -a_srs EPSG:32633 rise.asc rise.tif
gdal_translate -q -of VRT rising.tif rising.vrt
sed -i "s|<VRTRasterBand |$(grep -o '<Metadata domain="RPC">.*</Metadata>' leaning.vrt)&|" rising.vrt
expect "a satellite image of a slope" 0 'now lies in' "$vexa" align rising.vrt map.tif
expect "over the slope it isn't stretched again" 0 'x (500099|500100)[.0-9]* to .*, y (5500069|5500070)[.0-9]* to (5500429|5500430)' bash -c \
  '"$0" copy rising.vrt risen.tif dem=rise.tif reference=EPSG:32633 cellsize=1 > /dev/null && "$0" info risen.tif' "$vexa"
# Both RPC models are far off the map, by different errors. A block adjustment keeps the images where they were aligned.
gdal_translate -q -srcwin 140 110 300 300 -co PROFILE=BASELINE map.tif beside.tif && rm -f beside.tif.aux.xml
gdal_translate -q -of VRT beside.tif beside.vrt
sed -i "s|<VRTRasterBand |$(grep -o '<Metadata domain="RPC">.*</Metadata>' leaning.vrt)&|" beside.vrt
expect "an image beside it" 0 'now lies in' "$vexa" align beside.vrt map.tif
"$vexa" mosaic Aligned.qmd leaning.vrt beside.vrt reference=EPSG:32633 >/dev/null && "$vexa" tiepoints Aligned.qmd >/dev/null
expect "a block of aligned images" 0 '2 of 2 images adjusted; neighbours meet within 0' "$vexa" adjust Aligned.qmd
expect "which stays on the map" 0 'x (500099|500100)[.0-9]* to (500439|500440)[.0-9]*, y (5500069|5500070)[.0-9]* to (5500399|5500400)' \
  "$vexa" info Aligned.qmd
expect "a reference that lies nowhere" 1 'nowhere.tif has no georeference' "$vexa" align piece.tif nowhere.tif
expect "an image that shows something else" 1 'Nothing that one image shows' "$vexa" align ramp.tif map.tif

python3 - <<'END'
import json
tile = json.load(open("batch.json"))[1]
tile["BaseName"] = "sign"
test = {"command": "Test", "Message": "done", "Duration": 0}
json.dump([test, tile, {**test, "Duration": 60000}], open("stopped.json", "w"))
END
expect "a stopped batch tells what was done" 1 'Test: done' stopped sign1.tif "$vexa" batch stopped.json 1
expect "a batch tells what commands take" 0 'BuildPyramids Raster .*Levels:number' "$vexa" batch --help
expect "the operations" 0 'cost distance' "$vexa" run --help
expect "what an operation takes" 0 'Surface .Mask ZLIMIT. -> Fill' "$vexa" run fill --help
expect "an operation" 0 'no depressions to fill' "$vexa" run fill Surface=ramp.tif Fill=filled.tif
expect "an operation's result" 0 'EPSG:32633' "$vexa" info filled.tif
expect "an operation's result is there already" 1 'filled.tif exists' "$vexa" run Fill Surface=ramp.tif Fill=filled.tif
expect "an operation with a misspelt argument" 1 'no argument "ZLIMT"' "$vexa" run Fill Surface=ramp.tif Fill=b.tif ZLIMT=3
expect "an operation with a misspelt word" 1 'PLANAR or GEODESIC, not "geodetic"' "$vexa" run Distance Source=ramp.tif DistanceMethod=geodetic Distance=b.tif
expect "how factors are written" 0 'Kind=11, Low=-45, Hi=45' "$vexa" run ZhaoDistance --help
expect "an operation without its input" 1 'needs "Surface"' "$vexa" run Fill Fill=b.tif
expect "an operation without a result" 1 'It can write Fill\.' "$vexa" run Fill Surface=ramp.tif
expect "no such operation" 2 'no operation "Flll"' "$vexa" run Flll
expect "info for people" 0 'EPSG:32633' "$vexa" info ramp.tif
"$vexa" info ramp.tif --json | python3 -c '
import json, sys
facts = json.load(sys.stdin)
wanted = {"columns": 40, "rows": 30, "bands": 1, "pixelType": "f32", "noData": -9999, "extent": [500000, 5499700, 500400, 5500000], "cellSize": [10, 10],
          "reference": "EPSG:32633", "pyramids": 0}
wrong = {key: facts.get(key) for key in wanted if facts.get(key) != wanted[key]}
if wrong or facts["statistics"][0]["maximum"] != 2939: sys.exit("info --json answers " + str(wrong or facts["statistics"]))' || wrong=1
python3 - "$folder/classes.vrt" <<'END'
import array, sys
open(sys.argv[1][:-3] + "raw", "wb").write(array.array("H", [x % 7 + 100 * (y % 2) for y in range(30) for x in range(41)]).tobytes() + bytes(41 * 30 * 2))
band = '<VRTRasterBand dataType="UInt16" band="%d" subClass="VRTRawRasterBand">%s<SourceFilename relativeToVRT="1">classes.raw</SourceFilename><ImageOffset>%d</ImageOffset></VRTRasterBand>'
colors = "<ColorInterp>Palette</ColorInterp><ColorTable><Entry c1='0' c2='0' c3='0' c4='255'/><Entry c1='255' c2='128' c3='0' c4='255'/></ColorTable>"
open(sys.argv[1], "w").write('<VRTDataset rasterXSize="41" rasterYSize="30">' + band % (1, colors, 0) + band % (2, "", 41 * 30 * 2) + "</VRTDataset>")
END
gdal_translate -q -of HFA classes.vrt classes.img
"$vexa" stats classes.img --json | python3 -c '
import json, statistics, sys
values = [x % 7 + 100 * (y % 2) for y in range(30) for x in range(41)]
wanted = {"minimum": 0, "maximum": 106, "mean": statistics.fmean(values), "standardDeviation": statistics.stdev(values), "median": statistics.median_low(values), "count": 1230}
first, second = json.load(sys.stdin)
if any(abs(first[key] - wanted[key]) > 1e-9 * 106 for key in wanted) or second["maximum"] != 0: sys.exit(f"stats --json answers {first}, {second}, not {wanted}")' || wrong=1
expect "statistics are kept" 0 'from 0 to 106, mean 52.9.*of 1230 pixels' "$vexa" info classes.img
expect "GDAL finds them" 0 'STATISTICS_MAXIMUM=106' gdalinfo classes.img
expect "colours" 0 ' 0 #000000 1 #FF8000' "$vexa" info classes.img
expect "colours for scripts" 0 '"colors": .*\[1, 255, 128, 0, 255\]' "$vexa" info classes.img --json
gdal_translate -q -ot Int16 ramp.tif classed.tif
cat > classed.tif.aux.xml <<'END'
<PAMDataset><PAMRasterBand band="1"><GDALRasterAttributeTable><FieldDefn index="0"><Name>Value</Name><Type>0</Type><Usage>5</Usage></FieldDefn>
<FieldDefn index="1"><Name>Land use</Name><Type>2</Type><Usage>2</Usage></FieldDefn><Row index="0"><F>7</F><F>forest</F></Row></GDALRasterAttributeTable></PAMRasterBand></PAMDataset>
END
expect "an attribute table" 0 'table: Value, Land use' "$vexa" info classed.tif
expect "an attribute table for scripts" 0 '"tables": .."Value", "Land use"..' "$vexa" info classed.tif --json
gdal_translate -q -a_nodata 0 -b 2 -b 1 classes.vrt holes.tif
expect "statistics of a band without pixels" 0 'band 1: no valid pixels' "$vexa" stats holes.tif
expect "statistics of the other band" 0 '^.null,$' "$vexa" stats holes.tif --json
expect "statistics of nothing" 1 'There is no' "$vexa" stats nothing.tif
expect "copy" 0 '' "$vexa" copy ramp.tif half.img "format=IMAGINE Image" cellsize=20 pixeltype=s16 extent=500000,5499700,500200,5500000
expect "what was copied" 0 'Size is 10, 15' gdalinfo half.img
expect "a copied value" 0 '^ *919 *$' gdallocationinfo -valonly half.img 9 4
expect "a projected copy" 0 '' "$vexa" copy ramp.tif degrees.tif "reference=$(gdalsrsinfo -o wkt1 EPSG:4326)" resampling=bilinear
expect "its reference" 0 '"EPSG:4326"' "$vexa" info degrees.tif --json
gdal_translate -q -a_srs EPSG:32633+5703 ramp.tif above_sea.tif
expect "heights aren't named anew" 0 'vertical reference 5703' "$vexa" copy above_sea.tif elsewhere.tif reference=EPSG:32632+6360
expect "they stay in metres above the sea" 0 '"NAVD88 height"' gdalsrsinfo -o wkt elsewhere.tif
expect "its cells, which gdalwarp makes, too" 0 "$(gdalwarp -q -t_srs EPSG:4326 ramp.tif /vsistdout/ 2>/dev/null | gdalinfo /vsistdin/ | grep 'Size is')" gdalinfo degrees.tif
expect "a part, asked for a whole turn of longitudes away" 0 "^ *$(gdallocationinfo -valonly -geoloc degrees.tif 15.0015 49.6512) *\$" bash -c \
  '"$0" copy degrees.tif turned.tif extent=375.0005,49.6505,375.0025,49.652 > /dev/null && gdallocationinfo -valonly -geoloc turned.tif 375.0015 49.6512' "$vexa"
expect "a part keeps the cells, and the packing" 0 'Origin = .500020.*COMPRESSION=LZW' \
  bash -c '"$0" copy packed.tif part.tif extent=500020.1,5499800,500300,5499990 && gdalinfo part.tif | tr -d "\n"' "$vexa"
expect "another packing" 0 'COMPRESSION=DEFLATE' bash -c '"$0" copy packed.tif deflated.tif compress=DEFLATE && gdalinfo deflated.tif' "$vexa"
rgba() { gdal_translate -q -ot Byte -a_nodata none -scale 0 "$1" 0 255 -b 1 -b 1 -b 1 -b 1 -colorinterp red,green,blue,alpha ramp.tif "$2"; }
rgba 1 drone.tif && rgba 3000 infrared.tif
expect "opacity, which JPEG doesn't have" 0 'a mask takes its place' "$vexa" copy drone.tif drone.jpg
expect "the mask" 0 '"bands": 3,.*"masks": .true, true, true' "$vexa" info drone.jpg --json
expect "a packed COG, which has no opacity either" 0 'a mask takes its place' "$vexa" copy drone.tif cog.tif format=COG compress=jpeg
expect "sharp edges of opacity in a packed TIFF" 0 'a mask takes its place' "$vexa" copy drone.tif drone.2026 compress=jpeg
expect "infrared, which many programs call opacity" 0 'Band 4 .*ColorInterp=Alpha' \
  bash -c '"$0" copy infrared.tif jpeg.tif compress=jpeg && gdalinfo jpeg.tif' "$vexa"
expect "a packing that nobody knows" 2 'compress=lwz isn.t known; known are deflate' "$vexa" copy packed.tif x.tif compress=lwz
expect "no ground below a map" 2 'placed by a sensor' "$vexa" copy ramp.tif x.tif dem=ramp.tif
# A radar image with orbit metadata is placed exactly when a DEM is given.
python3 - "$samples/sentinel1_grdh.json" > radar.vrt <<'END'
import html, json, sys
all = {k: v if isinstance(v, str) else json.dumps(v) for k, v in json.load(open(sys.argv[1])).items() if k.startswith("SAR_Product_")}
print('<VRTDataset rasterXSize="%s" rasterYSize="%s"><Metadata>' % (all["SAR_Product_Cols"], all["SAR_Product_Rows"]) +
      "".join('<MDI key="%s">%s</MDI>' % (k, html.escape(v)) for k, v in all.items()) + '</Metadata><VRTRasterBand dataType="Byte"/></VRTDataset>')
END
gdal_create -q -ot Int16 -outsize 40 40 -burn 0 -a_srs EPSG:4326 -a_ullr 7 49 14 44 sea.tif
expect "a radar image over heights" 0 'is written' "$vexa" copy radar.vrt seen.tif dem=sea.tif cellsize=0.01
expect "where it was seen" 0 'x 8\.[67][0-9]* to 12\.[45][0-9]*, y 45\.[56][0-9]* to 47\.5' "$vexa" info seen.tif
expect "a mosaic dataset, with an image that isn't there" 1 '1 of 3 images can.t be added' "$vexa" mosaic City.qmd ramp.tif none.tif half.img
expect "another program sees its images" 0 'Feature Count: 2' ogrinfo -so City.qmd QMD_City_CAT
expect "more images" 0 '"added": 1, "refused": \[\]' "$vexa" mosaic City.qmd degrees.tif --json
expect "a mosaic dataset as one raster" 0 '"reference": "EPSG:32633"' "$vexa" info City.qmd --json
expect "an image again" 0 '^0 added, 1 were there already' "$vexa" mosaic City.qmd half.img
expect "it is there once" 0 'Feature Count: 3' ogrinfo -so City.qmd QMD_City_CAT
mkdir -p before/images && gdal_translate -q ramp.tif before/images/a.tif && "$vexa" mosaic before/Moved.qmd before/images/a.tif reference=32632 >/dev/null
mv before after
expect "a mosaic dataset that moved with its images" 0 '' "$vexa" copy after/Moved.qmd moved.tif
expect "a chosen reference" 0 'EPSG:32632' "$vexa" info moved.tif
expect "a copy of a mosaic dataset" 0 '' "$vexa" copy City.qmd all.tif
expect "a value of an image" 0 '^ *919 *$' gdallocationinfo -valonly all.tif 19 9
expect "one of its images" 0 '"columns": 10, "rows": 15' "$vexa" info "City.qmd/Raster.Name='half'" --json
expect "an image that it doesn't have" 1 'no image in .*OBJECTID=9' "$vexa" info City.qmd/Raster.OBJECTID=9
expect "a method of balancing that there isn't" 2 'no method "none"; known are dodging' "$vexa" balance City.qmd --method none
for light in 40 120; do gdal_translate -q -ot Byte -scale 0 3000 $light $((light + 80)) ramp.tif light$light.tif; done
expect "images in differing light" 0 '^2 added' "$vexa" mosaic Pair.qmd light40.tif light120.tif
expect "a field that isn't there" 1 'Field name is not found' "$vexa" balance Pair.qmd --group Flight
expect "images of one brightness, by the usual method" 0 '"balanced": 2' "$vexa" balance Pair.qmd --method "" --json
expect "new images alone: there are none" 0 '"balanced": 2' "$vexa" balance Pair.qmd --new --json
gdal_translate -q -of PNG -co WORLDFILE=YES light40.tif painted.png && rm painted.png.aux.xml
expect "a painted mask, whose place has no reference" 0 '^2 images have one brightness' "$vexa" balance Pair.qmd --mask painted.png
sed -i '5s/.*/900000/' painted.wld
expect "one that lies elsewhere" 1 'the mask shows nothing of these images' "$vexa" balance Pair.qmd --mask painted.png
"$vexa" copy Pair.qmd even.tif && "$vexa" balance Pair.qmd --undo >/dev/null && "$vexa" copy Pair.qmd uneven.tif
expect "and back" 1 '' cmp -s even.tif uneven.tif
gdal_translate -q -a_ullr 700000 5500000 700400 5499700 light40.tif apart.tif
"$vexa" stats apart.tif >/dev/null && "$vexa" mosaic Pair.qmd apart.tif >/dev/null
expect "an image that lies apart isn't counted" 0 '^2 images have the same colours' "$vexa" match Pair.qmd --method points
expect "nor has it a correction" 0 '^2 images have the same colours' "$vexa" match Pair.qmd --method points --new
gdal_translate -q -ot Byte -scale 0 3000 0 60 ramp.tif light40.tif && touch -d 2020-01-01 light40.tif
expect "a file in place of an image, older than the correction" 0 'light40.tif has changed since its colors were' \
    "$vexa" mosaic Pair.qmd light40.tif
expect "colours of an image that isn't there" 1 'is none of the images' "$vexa" match after/Moved.qmd --like half.img
expect "an image of another mosaic dataset, whose rows have other numbers" 1 'is none of the images' \
    "$vexa" match after/Moved.qmd --like City.qmd/Raster.OBJECTID=1
expect "one that moved with them is found, but has too many levels" 1 'support this pixel type' "$vexa" match after/Moved.qmd --like after/images/a.tif
expect "a mosaic dataset of others, in the reference of the first" 0 '^2 added' "$vexa" mosaic Both.qmd after/Moved.qmd City.qmd
mkdir folder && cp half.img ramp.tif folder && echo text > folder/notes.txt && printf 'degrees.tif\r\n\n' > images.txt
expect "a folder in place of its images, and a list" 0 '^3 added' "$vexa" mosaic Listed.qmd folder list=images.txt
: > folder/torn.TIF
expect "an empty image in a folder isn't passed over" 1 'folder/torn.TIF: .*not recognized' "$vexa" mosaic Listed.qmd folder
expect "no mosaic dataset without images" 1 'none of the images can be opened. There is no .*none.tif' "$vexa" mosaic Town.qmd none.tif
[ ! -e Town.qmd ] || { echo "a mosaic dataset without images was made"; wrong=1; }
head -c $(($(stat -c %s ramp.tif) / 2)) ramp.tif > cut.tif
expect "an image that was cut off, and no other" 1 'cut.tif: .* lacks some of its pixels' "$vexa" mosaic Cut.qmd cut.tif
# Several processes create the same file at once, and one of them is stopped.
for i in 1 2 3 4; do cp half.img half$i.img; done
"$vexa" mosaic Many.qmd $(yes degrees.tif | head -2000) >/dev/null 2>&1 & stopped=$!
for i in 1 2 3 4; do "$vexa" mosaic Many.qmd half$i.img >many.$i 2>&1 & made[i]=$!; done
sleep 0.1; kill -INT $stopped; wait $stopped
for i in 1 2 3 4; do wait ${made[i]} || { echo "a mosaic dataset that several make:"; cat many.$i; wrong=1; }; done
expect "all images of several" 0 '= 4$' ogrinfo -q Many.qmd -sql "SELECT COUNT(*) FROM QMD_Many_CAT WHERE Name LIKE 'half%'"
python3 - <<'END'
import os, struct
points = [(x * 500, y * 500, 10000 + x * 100) for x in range(21) for y in range(21)]  # up by 0.2 a metre
head = bytearray(227)
head[0:4], head[24:26] = b'LASF', b'\x01\x02'
struct.pack_into('<HIIBHI', head, 94, 227, 227, 0, 0, 20, len(points))
struct.pack_into('<12d', head, 131, .01, .01, .01, 500000, 5000000, 0, 500100, 500000, 5000100, 5000000, 120, 100)
open('points.las', 'wb').write(bytes(head) + b''.join(struct.pack('<3i8x', *p) for p in points))
struct.pack_into('<d', head, 155, 500100)
os.mkdir('tiles')
open('tiles/ground.las', 'wb').write(bytes(head) + b''.join(struct.pack('<3i3xB4x', *p, 2) for p in points))
END
cp points.las tiles/unclassified.las
echo text > text.qmd
expect "a text that is called like a mosaic dataset" 1 'text.qmd answers: file is not a database' "$vexa" info text.qmd
expect "a surface of points" 0 'surface.tif' "$vexa" surface points.las surface.tif cellsize=2
expect "its height" 0 '^ *110\.(2|1999)' gdallocationinfo -valonly surface.tif 25 9
expect "a tile without ground" 0 'ground in 1 of the files, such as .*/tiles/unclassified.las:' "$vexa" surface tiles bare.tif cellsize=2 ground=yes
gdal_translate -q -a_srs EPSG:2263 surface.tif feet.tif
expect "a fill that tells no unit" 0 'the unit of its heights' "$vexa" surface points.las infeet.tif cellsize=2 fill=feet.tif
expect "a surface that tells no unit" 0 'the unit of its heights' "$vexa" run ZhaoDistance Source=feet.tif Cost=feet.tif Surface=feet.tif Distance=way.tif
expect "a surface without cells" 2 'cellsize=SIZE is missing' "$vexa" surface points.las x.tif
expect "a surface without points" 1 'no adjusted points' "$vexa" surface City.qmd x.tif cellsize=2
expect "a report of nothing" 1 'no adjustment yet' "$vexa" report City.qmd x.html
expect "control points that aren't there" 1 'there is no file none.json' "$vexa" control City.qmd none.json
expect "images side by side" 0 '0 pairs' "$vexa" stereopairs City.qmd
cat > sum.qfr <<'END'
{"type": "FunctionTemplate", "function": {"type": "ArithmeticFunction"}, "arguments": {"type": "ArithmeticFunctionArguments", "arguments": [
  {"name": "Raster", "value": [{"kind": 13, "object": {"type": "RasterDatasetName", "name": "ramp.tif", "workspaceName": {"type": "WorkspaceName", "pathName": "."}}}]},
  {"name": "Raster2", "value": [{"kind": 5, "number": 0.5}]}]}}
END
expect "info of a function raster" 0 '"columns": 40' "$vexa" info sum.qfr --json
echo '{"type": 5}' > five.qfr
expect "a function raster of the wrong kind" 1 'five.qfr describes no function raster: The member type is of another' "$vexa" info five.qfr
expect "a copy of what a function computes" 0 '' "$vexa" copy sum.qfr sum.tif
expect "a computed value" 0 '^ *919.5 *$' gdallocationinfo -valonly sum.tif 19 9
"$vexa" copy ramp.tif $'caf\xe9 "1".tif' --json | python3 -c '
import json, os, sys
target = json.load(sys.stdin)["target"]
if not os.path.exists(target): sys.exit("copy --json names " + ascii(target))' || wrong=1
expect "a copy says what it wrote" 0 '"target": "plain.tif"' "$vexa" copy ramp.tif plain --json
gdal_translate -q -of PNG -ot Byte -a_srs ESRI:102003 ramp.tif albers.png
expect "a code of another authority" 0 '"ESRI:102003"' "$vexa" info albers.png --json
expect "a copy called like no format" 0 'no.abc is a TIFF file, as no format' "$vexa" copy ramp.tif no.abc
expect "a format that is only read" 1 "can't be written in the format .XYZ" "$vexa" copy ramp.tif ramp.xyz
gdal_translate -q -of netCDF -b 1 -b 1 ramp.tif cube.nc
expect "a file of several variables" 0 'Band1; others are cube.nc/Band2' "$vexa" info cube.nc
expect "a copy of one of them" 0 'copies Band1; others are cube.nc/Band2' "$vexa" copy cube.nc one.tif
expect "the other one" 0 'two.tif is written' "$vexa" copy cube.nc/Band2 two.tif
# The same command in another folder that has a file of the same name.
mkdir elsewhere && gdal_translate -q -of netCDF -scale 0 1 7 7 -b 1 -b 1 -b 1 -srcwin 0 0 5 5 ramp.tif elsewhere/cube.nc
expect "a part of a file that is named here, too" 0 'size +40 x 30' \
  env -C elsewhere "$vexa" info "NETCDF:\"$folder/cube.nc\":Band1"
mkdir -p elsewhere/deep/down
expect "a part of a file further up, below another one" 0 'size +5 x 5' \
  env -C elsewhere/deep/down "$vexa" info 'NETCDF:"../../cube.nc":Band1'
expect "a mosaic of such parts" 0 '1 added' "$vexa" mosaic parts.qmd 'NETCDF:"cube.nc":Band1'
expect "the same from another folder" 0 'to 2939' env -C elsewhere "$vexa" stats ../parts.qmd
mv cube.nc renamed.nc
expect "parts of a renamed file" 0 '^0 added, 1 were there already' "$vexa" mosaic parts.qmd 'NETCDF:"renamed.nc":Band1'
expect "they are shown from there" 0 'is written' "$vexa" copy parts.qmd parts.tif
rm renamed.nc
expect "an image that is gone" 1 'no .*renamed.nc.* by .vexa mosaic CATALOG.qmd --prune' "$vexa" copy parts.qmd x.tif
expect "it is taken out" 0 'renamed.nc.* is gone' "$vexa" mosaic parts.qmd --prune
cp ramp.tif pages.tif; for i in 2 3 4 5 6 7 8; do gdal_translate -q -co APPEND_SUBDATASET=YES ramp.tif pages.tif; done
expect "a scan of many pages" 0 'others are GTIFF_DIR:2:.*GTIFF_DIR:6:pages.tif and 2 more\.$' "$vexa" copy pages.tif page.tif
expect "help on a command" 0 'pixeltype=TYPE' "$vexa" copy --help
expect "help on a command, asked the other way" 0 'pixeltype=TYPE' "$vexa" help copy
expect "copy over the source" 1 'exists' "$vexa" copy ramp.tif ramp.tif
expect "copy onto a folder" 1 'is a folder' "$vexa" copy ramp.tif .
expect "copy with a wrong key" 2 'no option "size=3"' "$vexa" copy ramp.tif x.tif size=3
expect "copy of what isn't there" 2 'holds nothing of the raster, which reaches over' "$vexa" copy ramp.tif x.tif extent=0,0,10,10
head -c 3000 ramp.tif > cut.tif
expect "copy that loses the unit of heights" 0 'nor in which unit' "$vexa" copy ramp.tif heights.ntf reference=EPSG:32633+6360
expect "copy of a damaged raster" 1 "x.img can't be written from .*cut.tif: .*[Rr]ead" "$vexa" copy cut.tif x.img
expect "a raster inside of a file" 0 '40 x 30 cells' "$vexa" info GTIFF_DIR:1:ramp.tif
gdal_translate -q -a_nodata nan ramp.tif nan.tif
gdal_translate -q -b 1 -mask 1 --config GDAL_TIFF_INTERNAL_MASK YES ramp.tif masked.tif
expect "a mask" 0 'band 1 .* a mask' "$vexa" info masked.tif
expect "holes that are no number" 0 '"noData": "nan"' "$vexa" info nan.tif --json
gdal_translate -q -of VRT ramp.tif tilted.vrt
sed -i 's|<GeoTransform>.*</GeoTransform>|<GeoTransform>500000, 10, 2, 5500000, 2, -10</GeoTransform>|' tilted.vrt
printf 'WKT,Class\n"POLYGON((500020 5499990,500120 5499990,500120 5499890,500020 5499990))",4\n' > fields.csv
ogr2ogr -f GPKG fields.gpkg fields.csv -oo GEOM_POSSIBLE_NAMES=WKT -oo AUTODETECT_TYPE=YES -a_srs EPSG:32633
expect "chips with labels" 0 '^[1-9][0-9]* chips' "$vexa" chips ramp.tif fields.gpkg chips --size 16 --stride 8
expect "their list" 0 '^images/000000000000.tif labels/000000000000.xml$' cat chips/map.txt
first=$(cksum chips/images/000000000000.tif)
expect "chips of another image" 0 '^[1-9][0-9]* chips' "$vexa" chips ramp.tif fields.gpkg chips --size 16
expect "the first ones stay" 0 "$first" cksum chips/images/000000000000.tif
echo '{"type": "FeatureCollection", "features": []}' > fields.geojson
expect "chips of features in another format" 1 'neither a shapefile nor a GeoPackage' "$vexa" chips ramp.tif fields.geojson none
expect "chips of another size" 1 'chips of 16 x 16 pixels' "$vexa" chips ramp.tif fields.gpkg chips --size 20
expect "chips of what lies elsewhere" 1 'show none of the features' "$vexa" chips away.tif fields.gpkg none
ogr2ogr -f GPKG trees.gpkg fields.gpkg -dialect SQLite -sql 'SELECT ST_Centroid(geom) AS geom, Class FROM fields' -nln trees
expect "chips of points" 0 '^1 chips' "$vexa" chips ramp.tif trees.gpkg trees --size 16 --format Labeled_Tiles --images MRF
expect "their size" 0 'Size is 16, 16' gdalinfo trees/images/000000000000.mrf
expect "points without an area" 1 'need an area: --buffer' "$vexa" chips ramp.tif trees.gpkg around --size 16
expect "points with one" 0 '^[1-9]' "$vexa" chips ramp.tif trees.gpkg around --size 16 --buffer 20
expect "chips of several images" 0 '^2 chips' "$vexa" chips ramp.tif ramp.tif fields.gpkg several --size 16
expect "chips of a mosaic's images" 0 '^[1-9][0-9]* chips' "$vexa" chips City.qmd fields.gpkg items --items --size 16
expect "single things" 0 'labels/000000000000.tif labels2/4/000000000000.tif$' bash -c "'$vexa' chips ramp.tif fields.gpkg \
    things --size 16 --class Class --format Panoptic_Segmentation --instances fields.gpkg && cat things/map.txt"
gdal_translate -q -ot Byte -a_nodata none -b 1 -b 1 -b 1 -b 1 -scale_4 0 1 255 255 -colorinterp red,green,blue,alpha ramp.tif drone.tif
ogr2ogr -f GPKG real.gpkg fields.gpkg -dialect SQLite -sql 'SELECT geom, CAST(Class AS REAL) AS Class FROM fields' -nln real
expect "chips as JPEG of a picture with opacity, by classes in real numbers" 0 '^1 chips' \
    "$vexa" chips drone.tif real.gpkg seen --images JPEG --class Class
expect "their bands and classes" 0 '<depth>3<.*<name>4<' bash -c 'tr -d "\n" < seen/labels/000000000000.xml'
gdal_translate -q -of VRT ramp.tif photo.vrt
sed -i "s|<GeoTransform>.*</GeoTransform>|<Metadata domain=\"RPC\"><MDI key=\"LINE_OFF\">15</MDI><MDI key=\"SAMP_OFF\">20</MDI><MDI key=\"LAT_OFF\">49.652</MDI><MDI key=\"LONG_OFF\">15.001</MDI><MDI key=\"HEIGHT_OFF\">0</MDI><MDI key=\"LINE_SCALE\">15</MDI><MDI key=\"SAMP_SCALE\">20</MDI><MDI key=\"LAT_SCALE\">.001</MDI><MDI key=\"LONG_SCALE\">.0015</MDI><MDI key=\"HEIGHT_SCALE\">500</MDI><MDI key=\"LINE_NUM_COEFF\">0 0 -1 $(zeros 17)</MDI><MDI key=\"LINE_DEN_COEFF\">1 $(zeros 19)</MDI><MDI key=\"SAMP_NUM_COEFF\">0 1 $(zeros 18)</MDI><MDI key=\"SAMP_DEN_COEFF\">1 $(zeros 19)</MDI></Metadata>|; /<SRS/d" photo.vrt
cat > chips.json <<'END'
[{"command": "ExportTrainingData", "CurrentImageInSequence": "photo.vrt", "ImageSpaceMode": "PIXEL_SPACE", "HasClassData": 1,
  "FeatureClass": {"type": "TableName", "pathName": "fields.gpkg", "name": "fields", "datasetType": 5}, "OutputFolder": "taken",
  "MetaDataFormat": "KITTI_rectangles", "TileSizeX": 40, "TileSizeY": 30, "StrideX": 40, "StrideY": 30}]
END
expect "a photo in its own pixels" 0 'ExportTrainingData' "$vexa" batch chips.json
expect "its labels" 0 '^  1 .* 10\.8[67] +8\.71 +29\.33 +22\.2[0-9] ' cat taken/labels/000000000000.txt
expect "chips of half cells" 2 'size 2.5 isn.t a whole number' "$vexa" chips ramp.tif fields.gpkg chips --size 2.5
expect "labels without their classes" 2 'needs classes: --class FIELD' "$vexa" chips ramp.tif fields.gpkg chips --format rcnn_masks
expect "labels of no known form" 1 'no labels of the format' "$vexa" chips ramp.tif fields.gpkg chips --format Nonsense
expect "a tilted raster as it is" 0 '' "$vexa" copy tilted.vrt tilted.tif
expect "its place" 0 '500000, 10, 2' bash -c 'gdalinfo tilted.tif | grep -A1 GeoTransform | tr -d "\n"'
expect "a tilted raster in the map's grid" 0 '' "$vexa" copy tilted.vrt level.tif reference=EPSG:32633
expect "its place" 0 'Origin = \(500000.0*,5500080.0*\)' gdalinfo level.tif
gdal_translate -q -a_ullr 500000 5500600 500400 5500000 ramp.tif flat.tif
expect "cells that aren't square, in their own reference" 0 '' "$vexa" copy flat.tif kept.tif reference=EPSG:32633
expect "their size" 0 'Pixel Size = \(10.0*,-20.0*\)' gdalinfo kept.tif
expect "a tilted raster in other cells" 0 '' "$vexa" copy tilted.vrt upright.tif cellsize=5
expect "its place" 0 'Origin = \(500000.0*,5500080.0*\)' gdalinfo upright.tif
gdal_create -q -ot Float32 -bands 2 -outsize 9 9 -burn 5 -a_srs EPSG:32633 -a_ullr 500000 5500009 500009 5500000 warm.tif
gdal_translate -q -of VRT warm.tif warm.vrt && sed -i 's|<VRTRasterBand .*|&<Description>warmth</Description>|' warm.vrt
expect "names of bands are in the file alone" 0 'Description = warmth' bash -c \
  '"$0" copy warm.vrt named.tif reference=EPSG:4326 >/dev/null && [ ! -e named.tif.aux.xml ] && gdalinfo named.tif' "$vexa"
expect "a tilted raster projected" 0 '' "$vexa" copy tilted.vrt projected.tif reference=EPSG:4326
"$block" flight 40 displaced
expect "a misspelt option of tie points" 2 'no option "ReduceLimt=10"' "$vexa" tiepoints flight/City.qmd ReduceLimt=10
control() { # IMAGE: a point that was measured there, and one that wasn't
  echo '[{"pointID": 1, "x": 500300, "y": 5000300, "z": 100, "spatialReference": {"code": 32633}, "imagePoints": [{"imageID": '$1', "u": 100, "v": -100}]},
    {"pointID": 2, "x": 500350, "y": 5000350, "z": 100, "spatialReference": {"code": 32633}}]' > control.json
}
cp -r flight measured
control 99; expect "a point in an image that isn't there" 1 'point 1 was measured in image 99' "$vexa" control measured/City.qmd control.json
control 3; expect "a control point has the surveyor's number" 0 '^point 1: in [1-9]' "$vexa" control measured/City.qmd control.json
expect "one that was measured nowhere" 0 '^point 2: in no image; it has to be measured' "$vexa" control measured/City.qmd control.json
chmod a-w measured measured/City.qmd
[ "$(id -u)" = 0 ] || expect "tie points where nothing can be written" 1 'readonly' timeout 5 "$vexa" tiepoints measured/City.qmd
chmod u+w measured measured/City.qmd
expect "images before an adjustment" 1 'there are no tie points yet' "$vexa" adjust City.qmd
expect "an adjustment" 0 '^RMS: [0-9]\.[0-9]{1,2} pixels .*24 of 24 images adjusted; neighbours meet within' \
  bash -o pipefail -c '"$0" adjust flight/City.qmd | tr "\n" " "' "$vexa"
"$vexa" surface flight/City.qmd heights.tif cellsize=2 >/dev/null
gdal_translate -q -a_offset -30 heights.tif sunk.tif
expect "heights from another level than those of photos" 0 'it lies 30 m higher now.* neighbours meet within 0\.[0-9]+ m' \
  bash -o pipefail -c '"$0" adjust flight/City.qmd --heights sunk.tif 2>&1 | tr "\n" " "' "$vexa"
here=$(basename "$folder")
expect "photos over heights that end inside of them" 0 '^[1-9][0-9]* % of what the images show is hidden' \
  env -C .. "$vexa" adjust "$here/flight/City.qmd" --heights "$here/heights.tif"
mkdir moved && mv flight heights.tif moved
expect "they were moved together" 0 'is written' "$vexa" copy moved/flight/City.qmd hiked.tif cellsize=5
mv moved/flight . && rm hiked.tif && cp moved/heights.tif flight
expect "they stand on nothing any more, nor on other heights of that name" 1 "no $folder/heights.tif" \
  "$vexa" copy flight/City.qmd hiked.tif cellsize=5
rm flight/heights.tif
expect "and still lie somewhere" 0 'extent' "$vexa" info flight/City.qmd
mkdir moved/flight && cp flight/City.qmd moved/flight
expect "heights moved with their catalog alone" 0 'is written' "$vexa" copy moved/flight/City.qmd hiked.tif cellsize=5
mv moved/heights.tif . && rm -r moved hiked.tif
expect "the same again, for scripts" 0 '"adjusted": 24, "images": 24, ' "$vexa" adjust flight/City.qmd --json
expect "two adjustments at once" 1 'Another adjustment of .*City.qmd is running' \
  flock flight/City.qmd.adjusting "$vexa" adjust flight/City.qmd
expect "two searches for tie points at once" 1 'Another search for tie points of .*City.qmd is running' \
  flock flight/City.qmd.matching "$vexa" tiepoints flight/City.qmd
cp -r flight lost
shown() { ogrinfo -q lost/City.qmd -sql "SELECT COUNT(*) AS n FROM QMD_City_CAT WHERE Category = 1" | grep -q "n .* = $1\$" && echo "$1 are shown"; }
ogrinfo -q lost/City.qmd -sql 'UPDATE QMD_City_CAT SET Category = 5 WHERE OBJECTID = 1' >/dev/null
ogrinfo -q lost/City.qmd -sql 'DELETE FROM City_TiePoints WHERE ImageID = 24' >/dev/null
expect "a photo without any tie point" 0 '22 of 23 images adjusted' "$vexa" adjust lost/City.qmd
"$vexa" tiepoints lost/City.qmd ReduceLimit=300 IPSLimit=4 >/dev/null
expect "points are looked for in it, too" 0 'n .* = [1-9]' \
  ogrinfo -q lost/City.qmd -sql 'SELECT COUNT(*) AS n FROM City_TiePoints WHERE ImageID = 24'
expect "it hides no other" 0 '' shown 22
"$vexa" adjust lost/City.qmd --undo >/dev/null
expect "it is back, but not one that somebody else has set aside" 0 '' shown 23
cp -r flight apart
ogrinfo -q apart/City.qmd -dialect sqlite -sql 'DELETE FROM City_TiePoints WHERE ImageID > 16 AND PointID IN
  (SELECT PointID FROM City_TiePoints WHERE ImageID BETWEEN 1 AND 16)' >/dev/null
expect "a strip that nothing joins to the others" 0 'and 3 more overlap .* and 11 more on the map, but too few tie points' \
  "$vexa" adjust apart/City.qmd
expect "one solution an image" 0 'Feature Count: 24' ogrinfo -so flight/City.qmd City_Solution
expect "a report of it" 0 'is written' "$vexa" report flight/City.qmd flight.html
expect "a report in no known form" 2 'written as flight.doc; known are .html' "$vexa" report flight/City.qmd flight.doc
"$vexa" copy flight/City.qmd ground.tif cellsize=0.5 >/dev/null
gdal_translate -q -srcwin 100 100 300 400 ground.tif west.tif && gdal_translate -q -srcwin 200 100 300 400 ground.tif true.tif
gdal_translate -q -a_ullr $(gdalinfo -json true.tif | python3 -c '
import json, sys
corners = json.load(sys.stdin)["cornerCoordinates"]
for x, y in (corners["upperLeft"], corners["lowerRight"]): print(x + 3, y - 2)') true.tif east.tif
"$vexa" mosaic Maps.qmd west.tif east.tif >/dev/null 2>&1
gdalinfo -json west.tif | python3 -c '
import json, sys
x, y = json.load(sys.stdin)["cornerCoordinates"]["upperLeft"]
print(json.dumps([{"pointID": 1, "x": x + 24, "y": y - 99, "z": 100, "spatialReference": {"code": 32633},
                   "imagePoints": [{"imageID": 1, "u": x + 20, "v": y - 100}]}]))' > marked.json
expect "a control point in a map tile" 0 '^point 1: in 1 image' "$vexa" control Maps.qmd marked.json
expect "tie points beside it" 0 'measurements of tie points' "$vexa" tiepoints Maps.qmd
expect "map tiles that don't meet" 0 '2 of 2 images adjusted; neighbours meet within 0.0. m' "$vexa" adjust Maps.qmd
for i in 1 2; do "$vexa" info Maps.qmd/Raster.OBJECTID=$i --json; done | python3 -c '
import json, sys
west, east = (json.loads(line)["extent"] for line in sys.stdin)
x, y = json.loads(sys.argv[1])["cornerCoordinates"]["upperLeft"]
if abs(east[0] - west[0] - 50) > 0.1 or abs(east[1] - west[1]) > 0.1: sys.exit(f"map tiles still do not meet: {west} {east}")
if abs(west[0] - x - 4) > 0.1 or abs(west[3] - y - 1) > 0.1: sys.exit(f"map tiles lie beside their control point: {west}")' \
  "$(gdalinfo -json west.tif)" || wrong=1
gdal_translate -q true.tif moved.tif && mv moved.tif east.tif
expect "a tile in another place" 0 'east stays where it was: it needs new tie points' "$vexa" adjust Maps.qmd
expect "heights of a map" 1 'tell no heights' "$vexa" surface Maps.qmd x.tif cellsize=2
expect "depths below photos" 0 'lie beside the adjusted photos' "$vexa" depths flight/City.qmd
photo=$(ls flight/*.dm | head -1); photo=${photo%.dm}
expect "a raster of them" 0 '512 x [0-9]+ cells, 2 bands of type f32' "$vexa" info "$photo.dm"
expect "photos among their depths" 0 '^0 added, 24 were there already$' "$vexa" mosaic flight/City.qmd flight
expect "no depths any more" 2 'no photo has' bash -c '"$0" depths flight/City.qmd --undo && ls flight/*.dm' "$vexa"
printf 'WKT,Name,Drawn\n"POLYGON((0 0,1 0,1 1,0 0))",%s,"{""rings"": [[[10,10],[40,10],[40,40],[10,10]]]}"\n' "$(basename "${photo%.*}")" > drawn.csv
ogr2ogr -f GPKG drawn.gpkg drawn.csv -oo GEOM_POSSIBLE_NAMES=WKT -dialect sqlite -sql 'SELECT Geometry, Name, CAST(Drawn AS BLOB) AS IShape FROM drawn'
expect "a drawing on the map" 0 '^1 more' "$vexa" shapes drawn.gpkg flight/City.qmd fields.gpkg
expect "pairs of adjusted images" 0 '^[1-9][0-9]* pairs' "$vexa" stereopairs flight/City.qmd
expect "a missing program" 1 'Failed to execute GenerateDSM' "$vexa" scene flight/City.qmd clouds match cellsize=1
expect "a step too early" 1 'There are no points to work on' "$vexa" scene flight/City.qmd clouds fuse cellsize=1
echo '[{"command": "GenerateDSM", "Images": ["ramp.tif", "ramp.tif"], "ImageIDs": [1, 2], "Path": "x.las", "GSD": 1,
        "Extent": {"xmin": 0, "ymin": 0, "xmax": 9, "ymax": 9, "spatialReference": "EPSG:32633"}}]' > match.json
expect "a missing program in a batch" 1 'Failed to execute GenerateDSM' "$vexa" batch match.json
expect "an adjustment undone" 0 'back in their first places' "$vexa" adjust flight/City.qmd --undo
expect "a report of what was undone" 1 'no adjustment' "$vexa" report flight/City.qmd x.html
expect "a surface of what was undone" 1 'no adjusted points' "$vexa" surface flight/City.qmd x.tif cellsize=2
gdal_translate -q -of VRT -outsize 60000 60000 ramp.tif huge.vrt
stopped .huge.tif-vexa.saving "$vexa" copy huge.vrt huge.tif 2>/dev/null
start=$SECONDS
expect "a stopped operation" 1 'nothing was written' stopped .huge.tif-vexa.saving "$vexa" run Fill Surface=huge.vrt Fill=huge.tif
[ $((SECONDS - start)) -lt 60 ] || { echo "an operation took $((SECONDS - start)) s to stop"; wrong=1; }
expect "nothing left of a stopped copy" 1 '' [ -e huge.tif -o -e .huge.tif-vexa.saving ]
expect "nothing left of failures" 1 '' [ -e x.tif -o -e x.img -o -e .x.img-vexa.saving ]
expect "a failure for scripts" 1 '"error": "There is no' "$vexa" info nothing.tif --json
expect "info of nothing" 1 'There is no' "$vexa" info nothing.tif
exit $wrong
