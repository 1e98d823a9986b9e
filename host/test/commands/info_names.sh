# Names that `vexa info` and all other commands accept: parts of files, and files that describe a raster.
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
gdal_translate -q -ot Byte -a_nodata none ramp.tif bytes.tif
for table in one two; do gdal_translate -q -of GPKG -co RASTER_TABLE=$table -co APPEND_SUBDATASET=YES bytes.tif both.gpkg; done
expect "a database of several rasters" 0 'copies one; others are both.gpkg/two\.$' "$vexa" copy both.gpkg table.tif
expect "a raster inside of a file" 0 '40 x 30 cells' "$vexa" info GTIFF_DIR:1:ramp.tif
cat > sum.qfr <<'END'
{"type": "FunctionTemplate", "function": {"type": "ArithmeticFunction"}, "arguments": {"type": "ArithmeticFunctionArguments", "arguments": [
  {"name": "Raster", "value": [{"kind": 13, "object": {"type": "RasterDatasetName", "name": "ramp.tif", "workspaceName": {"type": "WorkspaceName", "pathName": "."}}}]},
  {"name": "Raster2", "value": [{"kind": 5, "number": 0.5}]}]}}
END
expect "info of a function raster" 0 '"columns": 40' "$vexa" info sum.qfr --json
printf 'P5 2 2 255\nabcd' > dots.pgm; gdal_translate -q -mo EXIF_DateTimeOriginal=2026 dots.pgm photo.tif; sed s/ramp/photo/ sum.qfr > photo.qfr
expect "what is computed from a photo" 0 '"photo": null' "$vexa" info photo.qfr --json
echo '{"type": 5}' > five.qfr
expect "a function raster of the wrong kind" 1 'five.qfr describes no function raster: The member type is of another' "$vexa" info five.qfr
expect "a copy of what a function computes" 0 '' "$vexa" copy sum.qfr sum.tif
expect "a computed value" 0 '^ *919.5 *$' gdallocationinfo -valonly sum.tif 19 9
echo text > text.qmd
expect "a text that is called like a mosaic dataset" 1 'text.qmd answers: file is not a database' "$vexa" info text.qmd
