# `vexa adjust` of photos. See adjust_maps.sh for images that no camera placed.
gdal_translate -q -outsize 20 15 ramp.tif coarse.tif
"$vexa" mosaic City.qmd ramp.tif coarse.tif >/dev/null
expect "images before an adjustment" 1 'there are no tie points yet' "$vexa" adjust City.qmd
cp -r "$photos" flight
expect "an adjustment" 0 '^RMS: [0-9]\.[0-9]{1,2} pixels .*24 of 24 images adjusted; neighbours meet within' \
  bash -o pipefail -c '"$0" adjust flight/City.qmd | tr "\n" " "' "$vexa"

# Over an elevation model, whose path the catalog keeps.
"$vexa" surface flight/City.qmd heights.tif cellsize=2 ground=no >/dev/null
gdal_translate -q -a_offset -30 heights.tif sunk.tif
expect "heights from another level than those of photos" 0 'it lies 30 m higher now.* neighbours meet within 0\.[0-9]+ m' \
  bash -o pipefail -c '"$0" adjust flight/City.qmd --heights sunk.tif 2>&1 | tr "\n" " "' "$vexa"
here=$(basename "$folder")
expect "photos over heights that end inside of them" 0 '^[1-9][0-9]* % of what the images show is hidden' \
  env -C .. "$vexa" adjust "$here/flight/City.qmd" --heights "$here/heights.tif"
mkdir moved && mv flight heights.tif moved
expect "they were moved together" 0 'is written' "$vexa" copy moved/flight/City.qmd hiked.tif cellsize=5
mv moved/flight . && rm hiked.tif && cp moved/heights.tif flight
expect "they stand on nothing any more, nor on other heights of that name" 1 "no $folder/heights.tif" \
  "$vexa" copy flight/City.qmd hiked.tif cellsize=5
rm flight/heights.tif
expect "and still lie somewhere" 0 'extent' "$vexa" info flight/City.qmd
mkdir moved/flight && cp flight/City.qmd moved/flight
expect "heights moved with their catalog alone" 0 'is written' "$vexa" copy moved/flight/City.qmd hiked.tif cellsize=5
mv moved/heights.tif . && rm -r moved hiked.tif
expect "the same again, for scripts" 0 '"adjusted": 24, "images": 24, ' "$vexa" adjust flight/City.qmd --json
expect "two adjustments at once" 1 'Another adjustment of .*City.qmd is running' \
  flock flight/City.qmd.adjusting "$vexa" adjust flight/City.qmd

# Photos that can't be adjusted.
cp -r flight lost
shown() { ogrinfo -q lost/City.qmd -sql "SELECT COUNT(*) AS n FROM QMD_City_CAT WHERE Category = 1" | grep -q "n .* = $1\$" && echo "$1 are shown"; }
ogrinfo -q lost/City.qmd -sql 'UPDATE QMD_City_CAT SET Category = 5 WHERE OBJECTID = 1' >/dev/null
ogrinfo -q lost/City.qmd -sql 'DELETE FROM City_TiePoints WHERE ImageID = 24' >/dev/null
expect "a photo without any tie point" 0 '22 of 23 images adjusted' "$vexa" adjust lost/City.qmd
"$vexa" tiepoints lost/City.qmd ReduceLimit=300 IPSLimit=4 >/dev/null
expect "points are looked for in it, too" 0 'n .* = [1-9]' \
  ogrinfo -q lost/City.qmd -sql 'SELECT COUNT(*) AS n FROM City_TiePoints WHERE ImageID = 24'
expect "it hides no other" 0 '' shown 22
"$vexa" adjust lost/City.qmd --undo >/dev/null
expect "it is back, but not one that somebody else has set aside" 0 '' shown 23
cp -r flight apart
ogrinfo -q apart/City.qmd -dialect sqlite -sql 'DELETE FROM City_TiePoints WHERE ImageID > 16 AND PointID IN
  (SELECT PointID FROM City_TiePoints WHERE ImageID BETWEEN 1 AND 16)' >/dev/null
expect "a strip that nothing joins to the others" 0 'and 3 more overlap .* and 11 more on the map, but too few tie points' \
  "$vexa" adjust apart/City.qmd
expect "which isn't taken for hills" 1 '' bash -c '"$0" adjust apart/City.qmd 2>&1 | grep "vexa surface"' "$vexa"

expect "an adjustment undone" 0 'back in their first places' "$vexa" adjust flight/City.qmd --undo

# The points of the first photo as they would be if it looked aside by 30 degrees more.
cp -r "$photos" aside
ogrinfo -q aside/City.qmd -sql 'UPDATE City_TiePoints SET V1 = 319.5 + 700 * (V1 - 319.5) / (606.2 - 0.5 * (V2 + 239.5)),
  V2 = 700 * (0.866 * (V2 + 239.5) + 350) / (606.2 - 0.5 * (V2 + 239.5)) - 239.5 WHERE ImageID = 1' >/dev/null 2>&1
"$vexa" adjust aside/City.qmd >/dev/null 2>&1
"$vexa" mosaic aside/City.qmd coarse.tif >/dev/null 2>&1
lowest_two() { ogrinfo -q aside/City.qmd -sql 'SELECT Name FROM QMD_City_CAT ORDER BY MinPS DESC, OBJECTID DESC LIMIT 2' | tr '\n' ' '; }
expect "a photo that looks aside lies below the others, and above a satellite image behind them" 0 '= coarse .*= frame1 ' lowest_two
"$vexa" adjust aside/City.qmd --undo >/dev/null
expect "until the adjustment is undone" 0 '= coarse .*= frame24 ' lowest_two
