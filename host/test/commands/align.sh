# `vexa align`
spotted_map
cp piece.tif nowhere.tif
expect "an image that lies nowhere" 0 'lies in (500100|500099.9).* (5500100|5500099.9)' "$vexa" align piece.tif map.tif
expect "a copy of it" 0 '^piece.png is written$' "$vexa" copy piece.tif piece.png
expect "a copy, with GDAL set up for servers" 0 '^served.png is written$' \
  env GDAL_DISABLE_READDIR_ON_OPEN=EMPTY_DIR "$vexa" copy piece.tif served.png
expect "where others see the copy" 0 'Upper Left +\( *500100.000, 5500400.000\)' gdalinfo piece.png
expect "a reference that lies nowhere" 1 'nowhere.tif has no georeference' "$vexa" align piece.tif nowhere.tif
# A print with coarse grain: no detail looks the same.
gdal_translate -q -of ENVI piece.tif grainy.img
python3 -c 'import random; random.seed(5)
image = open("grainy.img", "rb").read()
open("grainy.img", "wb").write(bytes((a + 2 * b) // 3 for a, b in zip(image, random.randbytes(len(image)))))'
expect "an image of which only the whole is found again" 0 'Few details match.* lies in (500099|500100).* (5500099|5500100)' \
  bash -c '"$0" align grainy.img map.tif 2>&1 | tr "\n" " "' "$vexa"
expect "an image that shows something else" 1 'Nothing that one image shows' "$vexa" align ramp.tif map.tif

# An oblique satellite image of the map. The ground is 100 m higher than the mean height of its RPC.
gdal_translate -q -of VRT nowhere.tif leaning.vrt && satellite_image leaning.vrt
gdal_create -q -ot Int16 -outsize 48 48 -burn 100 -a_srs EPSG:32633 -a_ullr 500000 5500480 500480 5500000 high.tif
gdal_create -q -ot Int16 -outsize 48 48 -burn 100 -a_srs EPSG:32633+3855 -a_ullr 499900 5500680 500680 5499900 sea_level.tif
expect "a satellite image over level ground" 0 'now lies in' "$vexa" align leaning.vrt map.tif
expect "it stays there over true heights" 0 'is written' "$vexa" copy leaning.vrt grounded.tif dem=high.tif reference=EPSG:32633 cellsize=1
expect "in the reference that was asked for" 0 '"EPSG:32633", "heights": null' "$vexa" info grounded.tif --json
expect "there" 0 'x (500099|500100)[.0-9]* to .*, y (5500099|5500100)[.0-9]* to' "$vexa" info grounded.tif
expect "there over heights above the sea, too" 0 'x (500099|500100)[.0-9]* to .*, y (5500099|5500100)[.0-9]* to' bash -c \
  '"$0" copy leaning.vrt steady.tif dem=sea_level.tif reference=EPSG:32633 cellsize=1 > /dev/null && "$0" info steady.tif' "$vexa"
# The same image as suppliers deliver it, already projected to a map.
gdal_translate -q -of VRT -a_srs EPSG:32633 -a_ullr 500150 5500350 500450 5500050 nowhere.tif delivered.vrt && satellite_image delivered.vrt
expect "a satellite image that lay in a map" 0 'now lies in (500099.9|500100)' "$vexa" align delivered.vrt map.tif
expect "it stays there over true heights, too" 0 'x (500099|500100)[.0-9]* to .*, y (5500099|5500100)[.0-9]* to' bash -c \
  '"$0" copy delivered.vrt placed.tif dem=high.tif reference=EPSG:32633 cellsize=1 > /dev/null && "$0" info placed.tif' "$vexa"
# Another satellite image, whose ground rises by 100 m towards the northern edge. On level ground the image is stretched.
gdal_translate -q -srcwin 100 50 300 360 -outsize 300 300 -r bilinear -co PROFILE=BASELINE map.tif rising.tif && rm -f rising.tif.aux.xml
python3 -c 'print("ncols 60\nnrows 60\nxllcorner 499950\nyllcorner 5499950\ncellsize 10")
for row in range(1, 61): print(*[(305 - 10 * row) / 1.8] * 60)' > rise.asc
gdal_translate -q -a_srs EPSG:32633 rise.asc rise.tif
gdal_translate -q -of VRT rising.tif rising.vrt && satellite_image rising.vrt
expect "a satellite image of a slope" 0 'now lies in' "$vexa" align rising.vrt map.tif
expect "over the slope it isn't stretched again" 0 'x (500099|500100)[.0-9]* to .*, y (5500069|5500070)[.0-9]* to (5500429|5500430)' bash -c \
  '"$0" copy rising.vrt risen.tif dem=rise.tif reference=EPSG:32633 cellsize=1 > /dev/null && "$0" info risen.tif' "$vexa"
# Both RPC models are far off the map, by different errors. A block adjustment keeps the images where they were aligned.
gdal_translate -q -srcwin 140 110 300 300 -co PROFILE=BASELINE map.tif beside.tif && rm -f beside.tif.aux.xml
gdal_translate -q -of VRT beside.tif beside.vrt && satellite_image beside.vrt
expect "an image beside it" 0 'now lies in' "$vexa" align beside.vrt map.tif
"$vexa" mosaic Aligned.qmd leaning.vrt beside.vrt reference=EPSG:32633 >/dev/null && "$vexa" tiepoints Aligned.qmd >/dev/null
expect "a block of aligned images" 0 '2 of 2 images adjusted; neighbours meet within 0' "$vexa" adjust Aligned.qmd
expect "which stays on the map" 0 'x (500099|500100)[.0-9]* to (500439|500440)[.0-9]*, y (5500069|5500070)[.0-9]* to (5500399|5500400)' \
  "$vexa" info Aligned.qmd
