# `vexa balance` and `vexa match`
for light in 40 120; do gdal_translate -q -ot Byte -scale 0 3000 $light $((light + 80)) ramp.tif light$light.tif; done
expect "images in differing light" 0 '^2 added' "$vexa" mosaic Pair.qmd light40.tif light120.tif
expect "a method of balancing that there isn't" 2 'no method "none"; known are dodging' "$vexa" balance Pair.qmd --method none
expect "a field that isn't there" 1 'Field name is not found' "$vexa" balance Pair.qmd --group Flight
expect "images of one brightness, by the usual method" 0 '"balanced": 2' "$vexa" balance Pair.qmd --method "" --json
expect "new images alone: there are none" 0 '"balanced": 2' "$vexa" balance Pair.qmd --new --json
expect "groups, which this method doesn't have" 0 "The groups didn't count" "$vexa" balance Pair.qmd --group Name
gdal_translate -q -of PNG -co WORLDFILE=YES light40.tif painted.png && rm painted.png.aux.xml
expect "a painted mask, whose place has no reference" 0 '^2 images were corrected' "$vexa" balance Pair.qmd --mask painted.png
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
mkdir -p before/images && gdal_translate -q ramp.tif before/images/a.tif && "$vexa" mosaic before/Moved.qmd before/images/a.tif >/dev/null
mv before after
expect "colours of an image that isn't there" 1 'is none of the images' "$vexa" match after/Moved.qmd --like light120.tif
expect "an image of another mosaic dataset, whose rows have other numbers" 1 'is none of the images' \
    "$vexa" match after/Moved.qmd --like Pair.qmd/Raster.OBJECTID=1
expect "one that moved with them is found, but has too many levels" 1 'support this pixel type' "$vexa" match after/Moved.qmd --like after/images/a.tif
