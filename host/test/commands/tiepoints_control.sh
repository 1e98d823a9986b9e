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
chmod a-w flight flight/City.qmd
[ "$(id -u)" = 0 ] || expect "tie points where nothing can be written" 1 'readonly' timeout 5 "$vexa" tiepoints flight/City.qmd
chmod u+w flight flight/City.qmd
expect "two searches for tie points at once" 1 'Another search for tie points of .*City.qmd is running' \
  flock flight/City.qmd.matching "$vexa" tiepoints flight/City.qmd
