# `vexa chips`
table_of_fields
expect "chips with labels" 0 '^[1-9][0-9]* chips' "$vexa" chips ramp.tif fields.gpkg chips --size 16 --stride 8
expect "their list" 0 '^images/000000000000.tif labels/000000000000.xml$' cat chips/map.txt
first=$(cksum chips/images/000000000000.tif)
expect "chips of another image" 0 '^[1-9][0-9]* chips' "$vexa" chips ramp.tif fields.gpkg chips --size 16
expect "the first ones stay" 0 "$first" cksum chips/images/000000000000.tif
echo '{"type": "FeatureCollection", "features": []}' > fields.geojson
expect "chips of features in another format" 1 'neither a shapefile nor a GeoPackage' "$vexa" chips ramp.tif fields.geojson none
expect "chips of another size" 1 'chips of 16 x 16 pixels' "$vexa" chips ramp.tif fields.gpkg chips --size 20
gdal_translate -q -a_ullr 600000 5500000 600400 5499700 ramp.tif away.tif
expect "chips of what lies elsewhere" 1 'show none of the features' "$vexa" chips away.tif fields.gpkg none
ogr2ogr -f GPKG trees.gpkg fields.gpkg -dialect SQLite -sql 'SELECT ST_Centroid(geom) AS geom, Class FROM fields' -nln trees
expect "chips of points" 0 '^1 chips' "$vexa" chips ramp.tif trees.gpkg trees --size 16 --format Labeled_Tiles --images MRF
expect "their size" 0 'Size is 16, 16' gdalinfo trees/images/000000000000.mrf
expect "points without an area" 1 'need an area: --buffer' "$vexa" chips ramp.tif trees.gpkg around --size 16
expect "points with one" 0 '^[1-9]' "$vexa" chips ramp.tif trees.gpkg around --size 16 --buffer 20
expect "chips of several images" 0 '^2 chips' "$vexa" chips ramp.tif ramp.tif fields.gpkg several --size 16
gdal_translate -q -outsize 20 15 ramp.tif coarse.tif && "$vexa" mosaic City.qmd ramp.tif coarse.tif >/dev/null
expect "chips of a mosaic's images" 0 '^[1-9][0-9]* chips' "$vexa" chips City.qmd fields.gpkg items --items --size 16
expect "single things" 0 'labels/000000000000.tif labels2/4/000000000000.tif$' bash -c "'$vexa' chips ramp.tif fields.gpkg \
    things --size 16 --class Class --format Panoptic_Segmentation --instances fields.gpkg && cat things/map.txt"
gdal_translate -q -ot Byte -a_nodata none -b 1 -b 1 -b 1 -b 1 -scale_4 0 1 255 255 -colorinterp red,green,blue,alpha ramp.tif drone.tif
ogr2ogr -f GPKG real.gpkg fields.gpkg -dialect SQLite -sql 'SELECT geom, CAST(Class AS REAL) AS Class FROM fields' -nln real
expect "chips as JPEG of a picture with opacity, by classes in real numbers" 0 '^1 chips' \
    "$vexa" chips drone.tif real.gpkg seen --images JPEG --class Class
expect "their bands and classes" 0 '<depth>3<.*<name>4<' bash -c 'tr -d "\n" < seen/labels/000000000000.xml'
gdal_translate -q -of VRT ramp.tif photo.vrt && sed -i '/<SRS/d; /<GeoTransform/d' photo.vrt
satellite_image photo.vrt "15 20 49.652 15.001" "15 20 .001 .0015" "0 0 -1 0"
cat > chips.json <<'END'
[{"command": "ExportTrainingData", "CurrentImageInSequence": "photo.vrt", "ImageSpaceMode": "PIXEL_SPACE", "HasClassData": 1,
  "FeatureClass": {"type": "TableName", "pathName": "fields.gpkg", "name": "fields", "datasetType": 5}, "OutputFolder": "taken",
  "MetaDataFormat": "KITTI_rectangles", "TileSizeX": 40, "TileSizeY": 30, "StrideX": 40, "StrideY": 30}]
END
expect "a photo in its own pixels" 0 'ExportTrainingData' "$vexa" batch chips.json
expect "its labels" 0 '^  1 .* 10\.8[67] +8\.71 +29\.33 +22\.2[0-9] ' cat taken/labels/000000000000.txt
ogr2ogr -f GPKG numbers.gpkg fields.gpkg -dialect SQLite -sql 'SELECT geom, Class AS ClassName FROM fields' -nln numbers
expect "classes by name that are numbers" 1 'ClassName has no text' \
    "$vexa" chips ramp.tif numbers.gpkg none --format MultiLabeled_Tiles
ogr2ogr -f GPKG long.gpkg fields.gpkg -dialect OGRSQL -sql 'SELECT CAST(Class AS character(38)) AS ClassName FROM fields'
expect "names in a field of the width of a GUID" 0 '^1 chips' "$vexa" chips ramp.tif long.gpkg long --format MultiLabeled_Tiles
expect "chips of half cells" 2 'size 2.5 isn.t a whole number' "$vexa" chips ramp.tif fields.gpkg chips --size 2.5
expect "labels without their classes" 2 'needs classes: --class FIELD' "$vexa" chips ramp.tif fields.gpkg chips --format rcnn_masks
expect "labels of no known form" 1 'no labels of the format' "$vexa" chips ramp.tif fields.gpkg chips --format Nonsense
