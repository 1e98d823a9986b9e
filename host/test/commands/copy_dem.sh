# `vexa copy dem=`: images that a sensor placed, over an elevation model.
expect "no ground below a map" 2 'placed by a sensor' "$vexa" copy ramp.tif x.tif dem=ramp.tif
# The ground is 100 m higher than the mean height of the image's RPC.
spotted_map
gdal_translate -q -of VRT piece.tif leaning.vrt && satellite_image leaning.vrt
gdal_create -q -ot Int16 -outsize 48 48 -burn 100 -a_srs EPSG:32633+3855 -a_ullr 499900 5500680 500680 5499900 sea_level.tif
expect "heights above the sea, which lies 45 m above the ellipsoid" 0 'Upper Left +\( *500099.9[0-9]*, 5500500.1' bash -c \
  '"$0" copy leaning.vrt above.tif dem=sea_level.tif reference=EPSG:32633 cellsize=1 > /dev/null && gdalinfo above.tif' "$vexa"
"$vexa" mosaic Scenes.qmd leaning.vrt >/dev/null 2>&1
expect "a mosaic of satellite images over level ground" 0 'as if the ground were level' "$vexa" copy Scenes.qmd scenes.tif
expect "it gets its heights by another command" 2 'adjust --heights' "$vexa" copy Scenes.qmd x.tif dem=sea_level.tif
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
