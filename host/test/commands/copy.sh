# `vexa copy`. See copy_dem.sh for images that lie over an elevation model.
expect "copy" 0 '' "$vexa" copy ramp.tif half.img "format=IMAGINE Image" cellsize=20 pixeltype=s16 extent=500000,5499700,500200,5500000
expect "what was copied" 0 'Size is 10, 15' gdalinfo half.img
expect "a copied value" 0 '^ *919 *$' gdallocationinfo -valonly half.img 9 4
expect "fractions in a format without them" 1 'unsigned 16-bit integers .u16.' "$vexa" copy ramp.tif x.png
expect "heights that are too exact for a format" 1 'the widest are 32-bit floating-point numbers .f32.' \
  "$vexa" copy ramp.tif x.asc pixeltype=f64
expect "values that are too high" 0 'becomes 255' "$vexa" copy ramp.tif white.png pixeltype=u8
expect "copy over the source" 1 'exists' "$vexa" copy ramp.tif ramp.tif
expect "copy onto a folder" 1 'is a folder' "$vexa" copy ramp.tif .
expect "copy with a wrong key" 2 'no option "size=3"' "$vexa" copy ramp.tif x.tif size=3
expect "copy of what isn't there" 2 'holds nothing of the raster, which reaches over' "$vexa" copy ramp.tif x.tif extent=0,0,10,10
head -c 3000 ramp.tif > cut.tif
expect "copy of a damaged raster" 1 "x.img can't be written from .*cut.tif: .*[Rr]ead" "$vexa" copy cut.tif x.img
gdal_translate -q -of VRT -ot Byte -a_nodata 0 -outsize 60000 60000 ramp.tif huge.vrt
stopped .huge.tif-vexa.saving "$vexa" copy huge.vrt huge.tif 2>/dev/null
expect "nothing left of a stopped copy" 1 '' [ -e huge.tif -o -e .huge.tif-vexa.saving ]
# Its only part would take minutes to read. If it isn't stopped, the limit ends the process, which leaves the draft.
(ulimit -t 10; stopped .coarse.tif-vexa.saving "$vexa" copy huge.vrt coarse.tif cellsize=2 resampling=bilinear) 2>/dev/null
expect "nothing left of a copy to coarse cells" 1 '' [ -e coarse.tif -o -e .coarse.tif-vexa.saving ]

# Names and formats of the target.
"$vexa" copy ramp.tif $'caf\xe9 "1".tif' --json | python3 -c '
import json, os, sys
target = json.load(sys.stdin)["target"]
if not os.path.exists(target): sys.exit("copy --json names " + ascii(target))' || wrong=1
expect "a copy says what it wrote" 0 '"target": "plain.tif"' "$vexa" copy ramp.tif plain --json
expect "a copy called like no format" 0 'no.abc is a TIFF file, as no format' "$vexa" copy ramp.tif no.abc
expect "a format that is only read" 1 "can't be written in the format .XYZ" "$vexa" copy ramp.tif ramp.xyz

# Other places and cells.
expect "a projected copy" 0 '' "$vexa" copy ramp.tif degrees.tif "reference=$(gdalsrsinfo -o wkt1 EPSG:4326)" resampling=bilinear
expect "its reference" 0 '"EPSG:4326"' "$vexa" info degrees.tif --json
expect "its cells, which gdalwarp makes, too" 0 "$(gdalwarp -q -t_srs EPSG:4326 ramp.tif /vsistdout/ 2>/dev/null | gdalinfo /vsistdin/ | grep 'Size is')" gdalinfo degrees.tif
expect "a part, asked for a whole turn of longitudes away" 0 "^ *$(gdallocationinfo -valonly -geoloc degrees.tif 15.0015 49.6512) *\$" bash -c \
  '"$0" copy degrees.tif turned.tif extent=375.0005,49.6505,375.0025,49.652 > /dev/null && gdallocationinfo -valonly -geoloc turned.tif 375.0015 49.6512' "$vexa"
gdal_translate -q -a_srs EPSG:32633+5703 ramp.tif above_sea.tif
expect "heights aren't named anew" 0 'vertical reference 5703' "$vexa" copy above_sea.tif elsewhere.tif reference=EPSG:32632+6360
expect "they stay in metres above the sea" 0 '"NAVD88 height"' gdalsrsinfo -o wkt elsewhere.tif
expect "copy that loses the unit of heights" 0 'nor in which unit' "$vexa" copy ramp.tif heights.ntf reference=EPSG:32633+6360
gdal_translate -q -of VRT ramp.tif tilted.vrt
sed -i 's|<GeoTransform>.*</GeoTransform>|<GeoTransform>500000, 10, 2, 5500000, 2, -10</GeoTransform>|' tilted.vrt
expect "a tilted raster as it is" 0 '' "$vexa" copy tilted.vrt tilted.tif
expect "its place" 0 '500000, 10, 2' bash -c 'gdalinfo tilted.tif | grep -A1 GeoTransform | tr -d "\n"'
expect "a tilted raster in the map's grid" 0 '' "$vexa" copy tilted.vrt level.tif reference=EPSG:32633
expect "its place" 0 'Origin = \(500000.0*,5500080.0*\)' gdalinfo level.tif
expect "a tilted raster in other cells" 0 '' "$vexa" copy tilted.vrt upright.tif cellsize=5
expect "its place" 0 'Origin = \(500000.0*,5500080.0*\)' gdalinfo upright.tif
expect "a tilted raster projected" 0 '' "$vexa" copy tilted.vrt projected.tif reference=EPSG:4326
gdal_translate -q -a_ullr 500000 5500600 500400 5500000 ramp.tif flat.tif
expect "cells that aren't square, in their own reference" 0 '' "$vexa" copy flat.tif kept.tif reference=EPSG:32633
expect "their size" 0 'Pixel Size = \(10.0*,-20.0*\)' gdalinfo kept.tif
gdal_create -q -ot Float32 -bands 2 -outsize 9 9 -burn 5 -a_srs EPSG:32633 -a_ullr 500000 5500009 500009 5500000 warm.tif
gdal_translate -q -of VRT warm.tif warm.vrt && sed -i 's|<VRTRasterBand .*|&<Description>warmth</Description>|' warm.vrt
expect "names of bands are in the file alone" 0 'Description = warmth' bash -c \
  '"$0" copy warm.vrt named.tif reference=EPSG:4326 >/dev/null && [ ! -e named.tif.aux.xml ] && gdalinfo named.tif' "$vexa"

# Packed files, and opacity.
gdal_translate -q -outsize 1200 1000 -co TILED=YES -co COMPRESS=LZW ramp.tif packed.tif || exit 1
expect "a part keeps the cells, and the packing" 0 'Origin = .500020.*COMPRESSION=LZW' \
  bash -c '"$0" copy packed.tif part.tif extent=500020.1,5499800,500300,5499990 && gdalinfo part.tif | tr -d "\n"' "$vexa"
expect "another packing" 0 'COMPRESSION=DEFLATE' bash -c '"$0" copy packed.tif deflated.tif compress=DEFLATE && gdalinfo deflated.tif' "$vexa"
expect "a packing that nobody knows" 2 'compress=lwz isn.t known; known are deflate' "$vexa" copy packed.tif x.tif compress=lwz
ldd "$vexa" | grep -q libtsan ||  # which doesn't start with such stacks
  expect "a packed file where no thread can be made" 0 '' \
  bash -c 'ulimit -s 100000000000; timeout 60 "$0" copy packed.tif unpacked.tif' "$vexa"
rgba() { gdal_translate -q -ot Byte -a_nodata none -scale 0 "$1" 0 255 -b 1 -b 1 -b 1 -b 1 -colorinterp red,green,blue,alpha ramp.tif "$2"; }
rgba 1 drone.tif && rgba 3000 infrared.tif
expect "opacity, which JPEG doesn't have" 0 'a mask takes its place' "$vexa" copy drone.tif drone.jpg
expect "the mask" 0 '"bands": 3,.*"masks": .true, true, true' "$vexa" info drone.jpg --json
expect "a packed COG, which has no opacity either" 0 'a mask takes its place' "$vexa" copy drone.tif cog.tif format=COG compress=jpeg
expect "sharp edges of opacity in a packed TIFF" 0 'a mask takes its place' "$vexa" copy drone.tif drone.2026 compress=jpeg
expect "infrared, which many programs call opacity" 0 'Band 4 .*ColorInterp=Alpha' \
  bash -c '"$0" copy infrared.tif jpeg.tif compress=jpeg && gdalinfo jpeg.tif' "$vexa"

# A damaged photo: alone, what is left of it is worth a copy. In a mosaic, it would hide others.
gdal_translate -q -of JPEG -ot Byte -scale -a_nodata none -outsize 400 300 -co WORLDFILE=YES ramp.tif photo.jpg
printf '\xff\xd9' | dd of=photo.jpg bs=1 seek=$(($(stat -c %s photo.jpg) * 3 / 4)) conv=notrunc status=none
expect "a damaged photo" 1 'photo.jpg is damaged. The copy has what is left of it' "$vexa" copy photo.jpg photo.tif
expect "the same in another type" 1 'photo.jpg is damaged' "$vexa" copy photo.jpg wide.tif pixeltype=u16
expect "what is left of it" 0 'Size is 400, 300' gdalinfo wide.tif
"$vexa" mosaic Photos.qmd photo.jpg reference=EPSG:32633 >/dev/null
expect "a damaged photo in a mosaic dataset" 1 'photo.jpg is damaged.*--prune' "$vexa" copy Photos.qmd x.tif

# Variables that people, conda or installers set for other programs.
expect "a session with the folder of another PROJ" 0 'Pseudo-Mercator' \
  bash -c 'PROJ_DATA=/ PROJ_LIB=/ "$0" copy ramp.tif far.tif reference=EPSG:3857 && gdalinfo far.tif' "$vexa"
expect "a session without companions" 0 'is written' env GDAL_PAM_ENABLED=NO "$vexa" copy ramp.tif ramp.pix
expect "a session with other wishes for pyramids" 0 'is written' env PHOTOMETRIC_OVERVIEW=YCBCR "$vexa" copy packed.tif cloud.tif format=COG
