#!/usr/bin/python3
"""Cutting an image into chips with labels, compared with gdal_retile.py, which makes tiles without labels.

    bench/chips.py [SIZE]        20480 cells a side without arguments

Prints the least time of three runs in seconds, on one core and on all cores. Each run writes into a new folder, because file
systems are slow in a folder whose files were just deleted.
"""

import os
import sys
import tempfile

import numpy as np
from osgeo import gdal, ogr, osr

from measure import VEXA, build, run

gdal.UseExceptions()


def make(size, folder):
    """Noise, which nothing packs, and a triangle each 50 metres."""
    rng = np.random.default_rng(1)
    map_ = osr.SpatialReference()
    map_.ImportFromEPSG(32633)
    image = gdal.GetDriverByName("GTiff").Create(folder + "/image.tif", size, size, 3, gdal.GDT_Byte, ["TILED=YES"])
    image.SetGeoTransform([500000, .5, 0, 5500000, 0, -.5])
    image.SetSpatialRef(map_)
    for band in range(3):
        image.GetRasterBand(band + 1).WriteArray(rng.integers(1, 255, (size, size), dtype=np.uint8))
    base = ogr.GetDriverByName("GPKG").CreateDataSource(folder + "/fields.gpkg")
    table = base.CreateLayer("fields", map_, ogr.wkbPolygon)
    table.CreateField(ogr.FieldDefn("Class", ogr.OFTInteger))
    table.StartTransaction()
    for i in range((size // 100) ** 2):
        x, y = 500000 + i % (size // 100) * 50 + rng.uniform(0, 20), 5500000 - i // (size // 100) * 50 - rng.uniform(0, 20)
        width, height = rng.uniform(5, 25, 2)
        feature = ogr.Feature(table.GetLayerDefn())
        feature["Class"] = i % 4 + 1
        feature.SetGeometry(ogr.CreateGeometryFromWkt(
            f"POLYGON(({x} {y},{x + width} {y - height / 3},{x + width / 2} {y - height},{x} {y}))"))
        table.CreateFeature(feature)
    table.CommitTransaction()


def main():
    build("vexa", "vexaraster")
    one, size = ["taskset", "-c", "0"], int((sys.argv[1:] or [20480])[0])
    with tempfile.TemporaryDirectory() as folder:
        make(size, folder)
        count = iter(range(99))

        def seconds(*command):
            target = f"{folder}/{next(count)}"
            os.mkdir(target)
            return run(*[word.replace("TARGET", target) for word in command])[0]

        chips = [VEXA, "chips", folder + "/image.tif", folder + "/fields.gpkg", "TARGET",
                 "--class", "Class", "--format", "KITTI_rectangles"]
        tiles = ["gdal_retile.py", "-q", "-ps", "256", "256", "-targetDir", "TARGET", folder + "/image.tif"]
        times = [min(seconds(*command) for _ in range(3)) for command in (one + tiles, one + chips, chips)]
        print("tiles {:.2f} s, chips with labels {:.2f} s, on all cores {:.2f} s".format(*times))


main()
