# `vexa adjust` of images that no camera placed

# Map tiles that lie beside each other by mistake.
adjusted_flight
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

# Satellite images, whose RPC tells a place at each height.
spotted_map
gdal_translate -q -of VRT piece.tif leaning.vrt && satellite_image leaning.vrt
"$vexa" mosaic Scenes.qmd leaning.vrt >/dev/null 2>&1
gdal_create -q -ot Int16 -outsize 48 48 -burn 100 -a_srs EPSG:32633 -a_ullr 500000 5500480 500480 5500000 high.tif
gdal_create -q -ot Int16 -outsize 48 48 -burn 100 -a_srs EPSG:32633 -a_ullr 600000 5500480 600480 5500000 distant.tif
expect "satellite images over heights of another place" 1 'no heights where the images lie' "$vexa" adjust Scenes.qmd --heights distant.tif
expect "over heights of their own place, which needs no tie points" 0 'the images lie over high.tif' "$vexa" adjust Scenes.qmd --heights high.tif
