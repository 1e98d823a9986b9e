# `vexa stereopairs`, and `vexa scene`, which makes points and scenes of these pairs.
gdal_translate -q -srcwin 20 0 20 30 ramp.tif east.tif
"$vexa" mosaic City.qmd ramp.tif east.tif >/dev/null
expect "images side by side" 0 '0 pairs' "$vexa" stereopairs City.qmd
adjusted_flight
expect "pairs of adjusted images" 0 '^[1-9][0-9]* pairs' "$vexa" stereopairs flight/City.qmd
expect "a missing program" 1 'Failed to execute GenerateDSM' "$vexa" scene flight/City.qmd clouds match cellsize=1
expect "a step too early" 1 'There are no points to work on' "$vexa" scene flight/City.qmd clouds fuse cellsize=1
