# `vexa depths`
adjusted_flight
expect "depths below photos" 0 'lie beside the adjusted photos' "$vexa" depths flight/City.qmd
expect "a raster of them" 0 '512 x [0-9]+ cells, 2 bands of type f32' "$vexa" info "$(ls flight/*.dm | head -1)"
expect "photos among their depths" 0 '^0 added, 24 were there already$' "$vexa" mosaic flight/City.qmd flight
expect "no depths any more" 2 'no photo has' bash -c '"$0" depths flight/City.qmd --undo && ls flight/*.dm' "$vexa"
