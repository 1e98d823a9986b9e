# `vexa surface`
python3 - <<'END'
import os, struct
points = [(x * 500, y * 500, 10000 + x * 100) for x in range(21) for y in range(21)]  # up by 0.2 a metre
head = bytearray(227)
head[0:4], head[24:26] = b'LASF', b'\x01\x02'
struct.pack_into('<HIIBHI', head, 94, 227, 227, 0, 0, 20, len(points))
struct.pack_into('<12d', head, 131, .01, .01, .01, 500000, 5000000, 0, 500100, 500000, 5000100, 5000000, 120, 100)
open('points.las', 'wb').write(bytes(head) + b''.join(struct.pack('<3i8x', *p) for p in points))
struct.pack_into('<d', head, 155, 500100)
os.mkdir('tiles')
open('tiles/ground.las', 'wb').write(bytes(head) + b''.join(struct.pack('<3i3xB4x', *p, 2) for p in points))
END
cp points.las tiles/unclassified.las
mkdir packed; head -c 104 points.las >packed/points.laz; printf '\x80%0300d' 0 >>packed/points.laz; cp packed/points.laz tiles
expect "a surface of points" 0 'surface.tif' "$vexa" surface points.las surface.tif cellsize=2
expect "its height" 0 '^ *110\.(2|1999)' gdallocationinfo -valonly surface.tif 25 9
expect "a tile without ground" 0 'ground in 1 of the files, such as .*/tiles/unclassified.las:' "$vexa" surface tiles bare.tif cellsize=2 ground=yes
expect "packed points" 1 'points.laz is packed' "$vexa" surface packed x.tif cellsize=2
expect "packed points beside others" 0 'left out .1., such as .*/tiles/points.laz' "$vexa" surface tiles rest.tif cellsize=2
gdal_translate -q -a_srs EPSG:2263 surface.tif feet.tif
expect "a fill that tells no unit" 0 'the unit of its heights' "$vexa" surface points.las infeet.tif cellsize=2 fill=feet.tif
expect "cells as large as the points lie apart" 0 '"cellSize": \[(4.8|5), ' sh -c '"$0" surface points.las chosen.tif && "$0" info chosen.tif --json' "$vexa"
gdal_translate -q -a_srs EPSG:32633 -a_ullr 500100 5000100 500200 5000000 surface.tif beside.tif
expect "a fill that only begins where the points end" 0 'may have a cliff' "$vexa" surface points.las filled.tif cellsize=2 fill=beside.tif
"$vexa" mosaic City.qmd ramp.tif >/dev/null
expect "a surface without points" 1 'no adjusted points' "$vexa" surface City.qmd x.tif cellsize=2
adjusted_flight
expect "the ground below photos" 0 'is written' "$vexa" surface flight/City.qmd hills.tif cellsize=2
expect "photos that end at their own edges" 0 '"hidden": 0[,}]' "$vexa" adjust flight/City.qmd --heights hills.tif --json
"$vexa" adjust flight/City.qmd --undo >/dev/null
expect "a surface of what was undone" 1 'no adjusted points' "$vexa" surface flight/City.qmd x.tif cellsize=2
