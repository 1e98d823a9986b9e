# `vexa mosaic`
"$vexa" copy ramp.tif half.img "format=IMAGINE Image" cellsize=20 pixeltype=s16 extent=500000,5499700,500200,5500000 >/dev/null
"$vexa" copy ramp.tif degrees.tif reference=EPSG:4326 resampling=bilinear >/dev/null
expect "a mosaic dataset, with an image that isn't there" 1 '1 of 3 images can.t be added' "$vexa" mosaic City.qmd ramp.tif none.tif half.img
expect "another program sees its images" 0 'Feature Count: 2' ogrinfo -so City.qmd QMD_City_CAT
expect "more images" 0 '"added": 1, "refused": \[\]' "$vexa" mosaic City.qmd degrees.tif --json
expect "a mosaic dataset as one raster" 0 '"reference": "EPSG:32633"' "$vexa" info City.qmd --json
expect "an image again" 0 '^0 added, 1 were there already' "$vexa" mosaic City.qmd half.img
expect "it is there once" 0 'Feature Count: 3' ogrinfo -so City.qmd QMD_City_CAT
mkdir -p before/images && gdal_translate -q ramp.tif before/images/a.tif && "$vexa" mosaic before/Moved.qmd before/images/a.tif reference=32632 >/dev/null
mv before after
expect "a mosaic dataset that moved with its images" 0 '' "$vexa" copy after/Moved.qmd moved.tif
expect "a chosen reference" 0 'EPSG:32632' "$vexa" info moved.tif
expect "a copy of a mosaic dataset" 0 '' "$vexa" copy City.qmd all.tif
expect "a value of an image" 0 '^ *919 *$' gdallocationinfo -valonly all.tif 19 9
expect "one of its images" 0 '"columns": 10, "rows": 15' "$vexa" info "City.qmd/Raster.Name='half'" --json
expect "an image that it doesn't have" 1 'no image in .*OBJECTID=9' "$vexa" info City.qmd/Raster.OBJECTID=9
expect "a mosaic dataset of others, in the reference of the first" 0 '^2 added' "$vexa" mosaic Both.qmd after/Moved.qmd City.qmd
mkdir far && cp ramp.tif far/a.tif && "$vexa" mosaic far/1.qmd far/a.tif >/dev/null
for i in 1 2 3; do "$vexa" mosaic far/$((i + 1)).qmd far/$i.qmd >/dev/null; done
gdal_translate -q -a_ullr 600000 5500000 600200 5499700 ramp.tif far/a.tif
expect "an image far below that lies elsewhere now, at the first read" 0 '' "$vexa" copy far/4.qmd far.tif
expect "its new place" 0 '600000' "$vexa" info far.tif
mkdir folder && cp half.img ramp.tif folder && echo text > folder/notes.txt && printf 'degrees.tif\r\n\n' > images.txt
gdal_translate -q -of XYZ half.img folder/heights.txt
printf '15.1,49.2,300\n15.3,49.1,299\n15.2,49.4,301\n' > folder/positions.csv
expect "a folder in place of its images, not of a table beside them, and a list" 0 '^4 added' \
  "$vexa" mosaic Listed.qmd folder list=images.txt
mkdir maps && for i in 0 1 2 3 4 5 6 7 8 9 10 11; do cp half.img maps/map$i.img; done
expect "who adds images sees which" 0 '^new: map0, map1, map10, map11, map2, .* and 2 more$' "$vexa" mosaic Listed.qmd maps
: > folder/torn.TIF
expect "an empty image in a folder isn't passed over" 1 'folder/torn.TIF: .*not recognized' "$vexa" mosaic Listed.qmd folder
expect "no mosaic dataset without images" 1 'none of the images can be opened. There is no .*none.tif' "$vexa" mosaic Town.qmd none.tif
[ ! -e Town.qmd ] || { echo "a mosaic dataset without images was made"; wrong=1; }
head -c $(($(stat -c %s ramp.tif) / 2)) ramp.tif > cut.tif
expect "an image that was cut off, and no other" 1 'cut.tif: .* lacks some of its pixels' "$vexa" mosaic Cut.qmd cut.tif

# Map tiles that have a world file, but no reference.
for tile in 1 2; do gdal_translate -q -of PNG -ot Byte -a_nodata none -co WORLDFILE=YES ramp.tif tile$tile.png && rm -f tile$tile.png.aux.xml; done
in_one_line() { "$vexa" "$@" 2>&1 | tr '\n' ' '; }
gdal_translate -q -of VRT -mo EXIF_Make=Camera tile2.png scan.vrt
expect "tiles in an unknown map, one of them taken by a camera" 0 'Tiles.qmd has no reference.* delete Tiles.qmd and .*reference=EPSG:CODE. 3 added $' \
  in_one_line mosaic Tiles.qmd tile?.png scan.vrt
expect "a reference that comes too late" 0 'Tiles.qmd exists: delete it first' in_one_line mosaic Tiles.qmd tile?.png reference=EPSG:32633
expect "a reference in time" 0 '^2 added $' in_one_line mosaic Known.qmd tile?.png reference=EPSG:32633
expect "a tile in another map" 0 'tile1.png has no reference, and is taken to lie in that of' in_one_line mosaic Mixed.qmd tile1.png degrees.tif

# Photos, which lie where their GPS position says.
gdal_translate -q -of VRT ramp.tif nowhere.vrt && sed -i '/<SRS/d; /<GeoTransform/d' nowhere.vrt
# The receiver of the first photo still tells where it was used last.
for photo in 1:9 2:15 3:15; do
  gdal_translate -q -mo EXIF_FocalLengthIn35mmFilm=36 -mo "EXIF_GPSLatitude=(45) (0) (0)" \
    -mo "EXIF_GPSLongitude=(${photo#*:}) (0) (0)" nowhere.vrt "photo${photo%:*}.tif"
done
expect "a flight lies where most of its photos do" 0 'the reference of photo2.tif, EPSG:32633' "$vexa" mosaic zones.qmd photo?.tif
expect "two bands of a flight" 0 'share their places.* make a mosaic dataset of each band' "$vexa" mosaic bands.qmd photo[23].tif
mkdir flight && cp photo?.tif flight && cp ramp.tif flight/city.tif && cp half.img flight/photo1.img && cp ramp.tif flight/deleted.jpg.dm
expect "maps that were saved among photos aren't among them" 0 'maps among photos: flight/city.tif, flight/photo1.img\. .* 3 added' in_one_line mosaic flight.qmd flight
expect "unless it is named" 0 '^new: city 1 added' in_one_line mosaic flight.qmd flight/city.tif
mv flight flown
expect "from then on it belongs to them, unlike the map with a photo's name" 0 'photos: flown/photo1.img\. .* 0 added, 4 were there already' \
  in_one_line mosaic flight.qmd flown
cp nowhere.vrt copy.vrt
expect "images without any place" 0 'vexa align. places .* 2 images have no place' \
  bash -c '"$0" mosaic pieces.qmd nowhere.vrt copy.vrt 2>&1 | tr "\n" " "' "$vexa"

# Several processes create the same file at once, and one of them is stopped.
for i in 1 2 3 4; do cp half.img half$i.img; done
"$vexa" mosaic Many.qmd $(yes degrees.tif | head -2000) >/dev/null 2>&1 & stopped=$!
for i in 1 2 3 4; do "$vexa" mosaic Many.qmd half$i.img >many.$i 2>&1 & made[i]=$!; done
sleep 0.1; kill -INT $stopped; wait $stopped
for i in 1 2 3 4; do wait ${made[i]} || { echo "a mosaic dataset that several make:"; cat many.$i; wrong=1; }; done
expect "all images of several" 0 '= 4$' ogrinfo -q Many.qmd -sql "SELECT COUNT(*) FROM QMD_Many_CAT WHERE Name LIKE 'half%'"
