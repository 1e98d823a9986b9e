# `vexa depths`
adjusted_flight
expect "depths below photos" 0 '^24 of 24 images got depths beside them' "$vexa" depths flight/City.qmd
expect "a raster of them" 0 '512 x [0-9]+ cells, 2 bands of type f32' "$vexa" info "$(ls flight/*.dm | head -1)"
change() { # SQL: changes the catalog behind the program's back
  python3 -c 'import sqlite3, sys
base = sqlite3.connect("flight/City.qmd")
for name in "IsEmpty", "MinX", "MaxX", "MinY", "MaxY":  # triggers of spatial indexes name them
    base.create_function("ST_" + name, 1, lambda shape: 0)
base.execute(sys.argv[1])
base.commit()' "$1"
}
expect "photos among their depths" 0 '^0 added, 24 were there already$' "$vexa" mosaic flight/City.qmd flight
expect "no depths any more" 2 'no photo has' bash -c '"$0" depths flight/City.qmd --undo && ls flight/*.dm' "$vexa"
"$vexa" depths flight/City.qmd >/dev/null
change 'UPDATE City_TiePoints SET Status = 0 WHERE ImageID < 4'
expect "photos without points" 0 '^21 of 24 .*: 3 with fewer than 4 points of' "$vexa" depths flight/City.qmd
change 'UPDATE City_TiePoints SET PointID = PointID + 9'
expect "tie points that were found anew" 1 '0 of 24 images got depths' "$vexa" depths flight/City.qmd
expect "the earlier depths" 0 '^24$' sh -c 'ls flight/*.dm | wc -l'
