# `vexa batch`
expect "a batch tells what commands take" 0 'BuildPyramids Raster .*Levels:number' "$vexa" batch --help
echo '[{"command": "CalculateStatistics", "Raster": "ramp.tif", "IgnoreValues": [5, 6]}, {"command": "Test", "Message": "hi", "Duration": 0}]' > batch.json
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
gdal_translate -q -of JPEG -ot Byte -scale -a_nodata none -outsize 400 300 -co WORLDFILE=YES ramp.tif photo.jpg
printf '\xff\xd9' | dd of=photo.jpg bs=1 seek=$(($(stat -c %s photo.jpg) * 3 / 4)) conv=notrunc status=none
sed 's/"SplitRaster", "Raster": "ramp.tif"/"SplitRaster", "Raster": "photo.jpg"/; s/"tile"/"damaged"/; s/5499800/5499700/' batch.json > damaged.json
expect "a tile of a damaged photo" 1 'FAILED: .*/damaged1.tif may lack pixels' "$vexa" batch damaged.json
python3 - <<'END'
import json
tile = json.load(open("batch.json"))[1]
tile["BaseName"] = "sign"
test = {"command": "Test", "Message": "done", "Duration": 0}
json.dump([test, tile, {**test, "Duration": 60000}], open("stopped.json", "w"))
END
expect "a stopped batch tells what was done" 1 'Test: done' stopped sign1.tif "$vexa" batch stopped.json 1
echo '[{"command": "GenerateDSM", "Images": ["ramp.tif", "ramp.tif"], "ImageIDs": [1, 2], "Path": "x.las", "GSD": 1,
        "Extent": {"xmin": 0, "ymin": 0, "xmax": 9, "ymax": 9, "spatialReference": "EPSG:32633"}}]' > match.json
expect "a missing program in a batch" 1 'Failed to execute GenerateDSM' "$vexa" batch match.json
# Variables that installers set for other programs.
gdal_translate -q -outsize 1200 1000 ramp.tif large.tif
echo '[{"command": "BuildPyramids", "Raster": "large.tif"}]' > batch.json
expect "a session with other wishes for pyramids" 0 'Overviews' bash -c \
  'USE_RRD=YES PHOTOMETRIC_OVERVIEW=YCBCR "$0" batch batch.json && gdalinfo large.tif' "$vexa"
gdal_translate -q -scale 0 3000 0 0 large.tif map.tif; ln -s map.tif link.tif
python3 - <<'END'
import json
tiles = [{"command": "GenerateRaster", "Raster": "large.tif", "OutputURI": "map.tif", "Width": 300, "Height": 1000, "Extent": {
    "xmin": 500000 + x, "ymin": 5499700, "xmax": 500100 + x, "ymax": 5500000, "spatialReference": "EPSG:32633"}} for x in (0, 100, 200, 300)]
json.dump([*tiles, {"command": "BuildPyramids", "Raster": "link.tif"}], open("batch.json", "w"))
END
expect "a batch makes the pyramids of a map when its tiles are written" 0 '^1[0-9]{3}' bash -c \
  '"$0" batch batch.json >/dev/null && gdallocationinfo -valonly -overview 1 map.tif 1100 500' "$vexa"
python3 - <<'END'
import json
tile = {"Raster": "large.tif", "Width": 1200, "Height": 1000, "OutputWorkspace": ".", "BaseName": "cut", "Extent": {
    "xmin": 500000, "ymin": 5499700, "xmax": 500400, "ymax": 5500000, "spatialReference": "EPSG:32633"}}
steps = [("SplitRaster", tile), ("BuildPyramids", {}), ("DeletePyramids", {}), ("BuildPyramids", {"SkipExisting": True}),
         ("CalculateStatistics", {}), ("ValidatePyramidsStatistics", {"Pyramids": True, "Statistics": True})]
json.dump([{"command": name, "Raster": "cut0.tif", **more} for name, more in steps], open("batch.json", "w"))
END
expect "a batch that cuts a tile, renews its pyramids, and looks whether all is there" 0 '^6 ValidatePyramidsStatistics$' \
  "$vexa" batch batch.json
gdal_translate -q -scale 0 3000 5000 5000 large.tif flat.tif
mkdir maps
for mosaic in maps/all.vrt scene.vrt; do gdalbuildvrt -q $mosaic cut0.tif; done
for image in cut0.tif scene.vrt; do "$vexa" mosaic of_${image%.*}.qmd $image >/dev/null 2>&1; done
cat > all.qfr <<'END'
{"type": "FunctionTemplate", "function": {"type": "ArithmeticFunction"}, "arguments": {"type": "ArithmeticFunctionArguments", "arguments": [
  {"name": "Raster", "value": [{"kind": 13, "object": {"type": "RasterDatasetName", "name": "cut0.tif", "workspaceName": {"type": "WorkspaceName", "pathName": "."}}}]},
  {"name": "Raster2", "value": [{"kind": 5, "number": 0}]}]}}
END
rm cut0.tif*; gdal_translate -q -scale 0 3000 0 0 large.tif map.tif
python3 - <<'END'
import json
def tile(x, width): return {"Width": 3 * width, "Height": 1000, "Extent": {
    "xmin": 500000 + x, "ymin": 5499700, "xmax": 500000 + x + width, "ymax": 5500000, "spatialReference": "EPSG:32633"}}
json.dump([{"command": "SplitRaster", "Raster": "large.tif", "OutputWorkspace": ".", "BaseName": "cut", **tile(0, 400)},
           {"command": "GenerateRaster", "Raster": "flat.tif", "OutputURI": "cut0.tif", **tile(0, 400)},
           *({"command": "GenerateRaster", "Raster": mosaic, "OutputURI": "map.tif", **tile(x, 100)}
             for x, mosaic in ((0, "maps/all.vrt"), (100, "of_cut0.qmd"), (200, "all.qfr"), (300, "of_scene.qmd"))),
           *({"command": "CalculateStatistics", "Raster": mosaic} for mosaic in ("maps/all.vrt", "of_cut0.qmd", "of_scene.qmd"))],
          open("batch.json", "w"))
END
expect "a batch that cuts a tile anew, paints over it, and draws all mosaics that show it" 0 '^5000 5000 5000 5000 $' bash -c \
  '"$0" batch batch.json && printf "%s 900\n" 100 400 700 1000 | gdallocationinfo -valonly map.tif | tr "\n" " "' "$vexa"
expect "statistics of a catalog that shows the tile through another mosaic" 0 '"minimum": 5000' "$vexa" info of_scene.qmd --json
