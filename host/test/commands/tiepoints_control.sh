# `vexa tiepoints` and `vexa control`
cp -r "$photos" flight
expect "a misspelt option of tie points" 2 'no option "ReduceLimt=10"' "$vexa" tiepoints flight/City.qmd ReduceLimt=10
expect "control points that aren't there" 1 'there is no file none.json' "$vexa" control flight/City.qmd none.json
control() { # IMAGE: a point that was measured there, and one that wasn't
  echo '[{"pointID": 1, "x": 500300, "y": 5000300, "z": 100, "spatialReference": {"code": 32633}, "imagePoints": [{"imageID": '$1', "u": 100, "v": -100}]},
    {"pointID": 2, "x": 500350, "y": 5000350, "z": 100, "spatialReference": {"code": 32633}}]' > control.json
}
control 99; expect "a point in an image that isn't there" 1 'point 1 was measured in image 99' "$vexa" control flight/City.qmd control.json
control 3; expect "a control point has the surveyor's number" 0 '^point 1: in [1-9]' "$vexa" control flight/City.qmd control.json
expect "one that was measured nowhere" 0 '^point 2: in no image; it has to be measured' "$vexa" control flight/City.qmd control.json
survey() { # X Y [U]: two marks that lie close to each other, one as a spreadsheet writes it
  echo '[{"tag": "\"Süd\"\n1", "x": '$1', "y": '$2', "z": 100, "spatialReference": "EPSG:32633", "imagePoints": [{"imageID": 3, "u": '${3:-150.1}', "v": -80.7}]},
    {"tag": "2", "x": "'$1'.3", "y": "'$2'", "z": 100, "spatialReference": 32633, "imagePoints": [{"imageID": 3, "u": 151.7, "v": -80.7}]}]' > survey.json
}
survey 5200000 412000; expect "swapped coordinates" 1 'point "Süd" 1 has its x and y swapped' "$vexa" control flight/City.qmd survey.json
survey 900000 5200000; expect "another zone" 0 'point "Süd" 1 lies far from all images' "$vexa" control flight/City.qmd survey.json
surveyed() { python3 -c 'import sqlite3
print(sqlite3.connect("flight/City.qmd").execute("SELECT count(*) FROM City_TiePoints WHERE ImageID = 0").fetchone()[0])'; }
before=$(surveyed)  # two of them in another zone
survey 412000 5200000 9999; expect "a point beside its photo" 1 'Point "Süd" 1 was measured beyond' "$vexa" control flight/City.qmd survey.json
for mended in "411880 5200000" "412000 5200000" "412010 5200000 190"; do
  survey $mended; expect "a point with a name" 0 '^point "Süd" 1: in [1-9]' "$vexa" control flight/City.qmd survey.json
done
[ "$(surveyed)" = $before ] || { echo "mended control points don't replace their earlier forms: $before, $(surveyed)"; wrong=1; }
survey 412020 5200000 80; expect "another list with the same names" 0 '^point "Süd" 1: in [1-9]' "$vexa" control flight/City.qmd survey.json
[ "$(surveyed)" = $((before + 1)) ] || { echo "a point of another list replaces one of the same name: $before, $(surveyed)"; wrong=1; }
printf 'name,x,y\n1,500300,5000300\n' > control.csv
expect "control points as a table" 1 'no JSON.*`vexa control --help` shows' "$vexa" control flight/City.qmd control.csv
chmod a-w flight flight/City.qmd
[ "$(id -u)" = 0 ] || expect "tie points where nothing can be written" 1 'readonly' timeout 5 "$vexa" tiepoints flight/City.qmd
chmod u+w flight flight/City.qmd
expect "two searches for tie points at once" 1 'Another search for tie points of .*City.qmd is running' \
  flock flight/City.qmd.matching "$vexa" tiepoints flight/City.qmd
