# `vexa stereopairs`, and `vexa scene`, which makes points and scenes of these pairs.
gdal_translate -q -srcwin 20 0 20 30 ramp.tif east.tif
"$vexa" mosaic City.qmd ramp.tif east.tif >/dev/null
expect "images side by side" 0 '0 pairs' "$vexa" stereopairs City.qmd
expect "a file in place of a folder" 2 'points need a folder' "$vexa" scene City.qmd ramp.tif
"$vexa" mosaic Degrees.qmd ramp.tif reference=EPSG:4326 >/dev/null
expect "a map in degrees" 1 'vexa mosaic .* reference=' "$vexa" scene Degrees.qmd none
adjusted_flight
expect "pairs of adjusted images" 0 '^[1-9][0-9]* pairs' "$vexa" stereopairs flight/City.qmd

# An overview shows all that a photo below it shows, but it helps less than the photos beside that one.
cp flight/City.qmd flight/Overview.qmd
ogrinfo -q flight/Overview.qmd -sql 'DELETE FROM QMD_City_STR WHERE ImageID1 <> 12 AND ImageID2 <> 12'
ogrinfo -q flight/Overview.qmd -sql 'UPDATE QMD_City_STR SET Overlap = 1, DiffGSD = 2 WHERE ImageID1 = 13'
expect "pairs beside an overview" 0 '^3 files' "$vexa" scene flight/Overview.qmd beside match cellsize=2
[ ! -e beside/Overview_pair_13_12.las ] || { echo "  FAILED: the overview was matched"; wrong=1; }

expect "a missing program" 1 'Failed to execute GenerateMesh' "$vexa" scene flight/City.qmd clouds mesh cellsize=1
expect "a step too early" 1 'There are no points to work on' "$vexa" scene flight/City.qmd clouds fuse cellsize=1

expect "cells smaller than pixels" 1 "smaller than the photos' pixels" "$vexa" scene flight/City.qmd none cellsize=0.05
# Another program adds pairs with a photo that isn't adjusted, just when those of the others are found.
cp flight/City.qmd flight/Late.qmd
ogrinfo -q flight/Late.qmd -sql 'UPDATE City_Solution SET RMS = 999 WHERE ImageID = 3'
ogrinfo -q flight/Late.qmd -sql 'CREATE TRIGGER another AFTER DELETE ON QMD_City_STR WHEN 3 IN (OLD.ImageID1, OLD.ImageID2) BEGIN
  INSERT INTO QMD_City_STR (Shape, ImageID1, ImageID2, Overlap, Angle) VALUES (OLD.Shape, OLD.ImageID1, OLD.ImageID2, 1, OLD.Angle); END'
expect "cells too large for any points" 1 'no heights were found' "$vexa" scene flight/Late.qmd none cellsize=200
! ls none/pairs | grep '_3[_.]' || { echo "  FAILED: a photo that isn't adjusted was matched"; wrong=1; }

# All steps at once, with a photo that was cut. When it is there again, only its own pairs are matched.
cp flight/frame5.tif whole.tif; truncate -s 500000 flight/frame5.tif
# An image that isn't adjusted lies in another country: tiles count from the photos.
gdal_translate -q -a_ullr 12000 9200300 12400 9200000 ramp.tif distant.tif
"$vexa" mosaic flight/City.qmd distant.tif >/dev/null
# Meanwhile, another program finds the pairs anew.
(until ls clouds/pairs/*.las >/dev/null 2>&1; do sleep 0.05; done; "$vexa" stereopairs flight/City.qmd >/dev/null) & other=$!
expect "points of all other photos" 0 'frame5.*' "$vexa" scene flight/City.qmd clouds cellsize=2
kill $other 2>/dev/null; wait $other
[ -s clouds/City_0_0.las ] || { echo "  FAILED: the first tile isn't that of the photos: $(ls clouds)"; wrong=1; }
rm flight/frame5.tif
expect "the name of a photo that is gone" 0 'There is no .*frame5.tif' "$vexa" scene flight/City.qmd clouds cellsize=2
mv whole.tif flight/frame5.tif; touch mended
expect "and of the mended one" 0 '^clouds has a point' "$vexa" scene flight/City.qmd clouds cellsize=2
newer=$(find clouds/pairs -name '*_pair_*' -newer mended | grep -vE '_5[_.]'); [ -z "$newer" ] || { echo "  FAILED: matched again: $newer"; wrong=1; }
find clouds/pairs -name '*_pair_*' -newer mended | grep -q . || { echo "  FAILED: nothing new was matched"; wrong=1; }
# Of a cloud that an earlier release has made, only pairs that aren't chosen any more are removed.
sed -i '/^pairs=/d' clouds/pairs/City.txt
unused=$(ogrinfo -q flight/City.qmd -dialect SQLite -sql "SELECT 'City_pair_' || ImageID1 || '_' || ImageID2 || '.las' AS cloud FROM QMD_City_STR WHERE Used = 0 LIMIT 1" | sed -n 's/.* = //p')
cp "$(ls clouds/pairs/City_pair_* | head -1)" "clouds/pairs/$unused"; touch released
expect "a cloud of an earlier release" 0 '^clouds has a point' "$vexa" scene flight/City.qmd clouds cellsize=2
[ ! -e "clouds/pairs/$unused" ] || { echo "  FAILED: $unused is still there"; wrong=1; }
newer=$(find clouds/pairs -name '*_pair_*' -newer released); [ -z "$newer" ] || { echo "  FAILED: matched again: $newer"; wrong=1; }
expect "a surface of them" 0 'is written' "$vexa" surface clouds roofs.tif
expect "its height" 0 '^ *30[23]\.' gdallocationinfo -valonly -geoloc roofs.tif 412000 5200000
cp clouds/City_0_0.las clouds/May_0_0.las
expect "points of another month" 0 'has the points of May\.' "$vexa" scene flight/City.qmd clouds cellsize=2
cp -r flight twin
expect "another flight under the same name" 1 'has the points of .*flight/City.qmd' "$vexa" scene twin/City.qmd clouds
"$vexa" adjust flight/City.qmd --undo >/dev/null
expect "photos without an adjustment" 1 "aren't adjusted" "$vexa" scene flight/City.qmd x.clouds
