# `vexa fill`
gdal_create -q -ot Float32 -outsize 40 30 -a_nodata -9999 -a_srs EPSG:32633 -a_ullr 500000 5500000 500400 5499700 by_tiles.tif
expect "fill, in a session whose temporary folder is gone" 0 '' env TMPDIR="$folder/gone" "$vexa" fill ramp.tif by_tiles.tif
expect "fill" 0 '' "$vexa" fill ramp.tif by_tiles.tif
expect "filled" 0 '' cmp <(gdal_translate -q -of XYZ ramp.tif /vsistdout/) <(gdal_translate -q -of XYZ by_tiles.tif /vsistdout/)
gdal_translate -q -a_ullr 600000 5500000 600400 5499700 ramp.tif away.tif
expect "filled from elsewhere" 1 'shows nothing of the output' "$vexa" fill away.tif by_tiles.tif
gdal_translate -q -srcwin 0 0 20 30 -a_ullr 500000 5500000 500200 5499700 away.tif half.tif
expect "a half filled" 0 '' "$vexa" fill half.tif by_tiles.tif
expect "the other half stays" 0 '' cmp <(gdal_translate -q -of XYZ ramp.tif /vsistdout/) <(gdal_translate -q -of XYZ by_tiles.tif /vsistdout/)
expect "nothing is left to fill" 1 'no log' "$vexa" fill ramp.tif by_tiles.tif --rest
expect "a half filled, and the other cleared" 0 '' "$vexa" fill half.tif by_tiles.tif --clear
expect "the other half is empty" 0 ' -9999$' gdal_translate -q -srcwin 30 10 1 1 -of XYZ by_tiles.tif /vsistdout/
