# `vexa info` and `vexa stats`. See info_names.sh for names of rasters that are no file of their own.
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
gdal_translate -q -stats -of HFA ramp.tif unknown.img  # with 0 for the median and the mode
touch unknown.img.aux.xml  # GDAL closes the raster after it, and on a busy machine so late that it counts as outdated
expect "an unknown median" 0 'from 0 to 2939, mean [0-9.]*, deviation [0-9.]*$' "$vexa" info unknown.img
gdal_translate -q -b 1 -stats -of HFA -ot Byte -scale 0 106 0 0.51 classes.vrt zeros.img
expect "a median of 0" 0 ', median 0, of' "$vexa" stats zeros.img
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
gdal_translate -q -of PNG -ot Byte -a_srs ESRI:102003 ramp.tif albers.png
expect "a code of another authority" 0 '"ESRI:102003"' "$vexa" info albers.png --json
gdal_translate -q -a_nodata nan ramp.tif nan.tif
gdal_translate -q -b 1 -mask 1 --config GDAL_TIFF_INTERNAL_MASK YES ramp.tif masked.tif
expect "a mask" 0 'band 1 .* a mask' "$vexa" info masked.tif
expect "holes that are no number" 0 '"noData": "nan"' "$vexa" info nan.tif --json
expect "a failure for scripts" 1 '"error": "There is no' "$vexa" info nothing.tif --json
expect "info of nothing" 1 'There is no' "$vexa" info nothing.tif
