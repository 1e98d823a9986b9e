#!/usr/bin/python3
"""Classification of features by a function, compared with features rasterized by GDAL and means by NumPy.

    bench/labels.py [CELLS...]      sides of the chips, 64 and 224 without arguments

The features have holes and several parts, and some lie across the edge of the image. The function gets four at a time. Prints
how many labels differ, and the time that calling the function takes besides its own work. Needs the packages in bench/packages.txt.
"""

import math
import os
import subprocess
import sys
import tempfile

import numpy as np
from osgeo import gdal, ogr, osr

from measure import BUILD, build

gdal.UseExceptions()
SIDE, CELL, LEFT, TOP = 3000, 0.5, 400000.25, 5800000.75


def ring(around, radius, random):
    """A star of 5 to 12 points."""
    angles = np.sort(random.uniform(0, 2 * math.pi, random.integers(5, 12)))
    line = ogr.Geometry(ogr.wkbLinearRing)
    for angle in [*angles, angles[0]]:
        line.AddPoint_2D(around[0] + radius * math.cos(angle), around[1] + radius * math.sin(angle))
    return line


def make_image(random, reference):
    image = random.integers(1, 200, (3, SIDE // 20, SIDE // 20), np.uint8).repeat(20, 1).repeat(20, 2)
    image += random.integers(0, 50, image.shape, np.uint8)
    file = gdal.GetDriverByName("GTiff").Create("image.tif", SIDE, SIDE, 3, gdal.GDT_Byte, ["TILED=YES"])
    file.SetGeoTransform((LEFT, CELL, 0, TOP, 0, -CELL))
    file.SetProjection(reference.ExportToWkt())
    file.WriteArray(image)
    return image[0]


def make_features(random, reference, size):
    """Outer rings of what the image shows, by the number of their feature."""
    whole = ogr.CreateGeometryFromWkt("POLYGON((%f %f, %f %f, %f %f, %f %f, %f %f))" % (
        LEFT, TOP, LEFT + SIDE * CELL, TOP, LEFT + SIDE * CELL, TOP - SIDE * CELL, LEFT, TOP - SIDE * CELL, LEFT, TOP))
    rings = []
    base = ogr.GetDriverByName("GPKG").CreateDataSource("features.gpkg")
    layer = base.CreateLayer("features", reference, ogr.wkbMultiPolygon)
    layer.CreateField(ogr.FieldDefn("number", ogr.OFTInteger))
    layer.StartTransaction()
    for number in range(2000):
        parts = ogr.Geometry(ogr.wkbMultiPolygon)
        middle = random.uniform(0.02, 0.92, 2) * SIDE * CELL
        for part in range(1 + (number % 5 == 0)):
            around = (LEFT + middle[0] + part * size * CELL, TOP - middle[1])
            polygon = ogr.Geometry(ogr.wkbPolygon)
            polygon.AddGeometry(ring(around, size * CELL * random.uniform(0.2, 0.45), random))
            if not polygon.IsValid() or polygon.Area() < 50 * CELL * CELL:
                continue
            hole = ogr.Geometry(ogr.wkbPolygon)
            hole.AddGeometry(ring(around, size * CELL * 0.05, random))
            if number % 3 == 0 and hole.IsValid() and polygon.Contains(hole):
                polygon.AddGeometry(hole.GetGeometryRef(0))
            parts.AddGeometry(polygon)
            shown = polygon.Intersection(whole)
            for one in [shown] if shown.GetGeometryType() == ogr.wkbPolygon else shown:
                outer = ogr.Geometry(ogr.wkbPolygon)
                outer.AddGeometry(one.GetGeometryRef(0))
                rings.append((number, outer))
        feature = ogr.Feature(layer.GetLayerDefn())
        feature["number"] = number
        feature.SetGeometry(parts)
        if not parts.IsEmpty():
            layer.CreateFeature(feature)
    layer.CommitTransaction()
    return rings


def expected(image, outer, size, reference):
    """The mean of what a chip shows in the ring, whose holes don't count."""
    left, right, bottom, top = outer.GetEnvelope()
    left, top = (left + right) / 2 - size * CELL / 2, (bottom + top) / 2 + size * CELL / 2
    column, row = math.ceil((left - LEFT) / CELL + 0.5), math.ceil((TOP - top) / CELL + 0.5)
    mask = gdal.GetDriverByName("MEM").Create("", size, size, 1, gdal.GDT_Byte)
    mask.SetGeoTransform((left, CELL, 0, top, 0, -CELL))
    mask.SetProjection(reference.ExportToWkt())
    source = ogr.GetDriverByName("Memory").CreateDataSource("")
    layer = source.CreateLayer("ring", reference)
    feature = ogr.Feature(layer.GetLayerDefn())
    feature.SetGeometry(outer)
    layer.CreateFeature(feature)
    gdal.RasterizeLayer(mask, [1], layer, burn_values=[1])
    chip = np.zeros((size, size), np.uint8)
    part = image[max(row, 0):row + size, max(column, 0):column + size]
    chip[max(-row, 0):max(-row, 0) + part.shape[0], max(-column, 0):max(-column, 0) + part.shape[1]] = part
    shown = chip[mask.ReadAsArray() == 1]
    return "%.9f" % (shown.sum(dtype=np.int64) / np.count_nonzero(shown))


def main():
    build("bench_labels")
    random, reference = np.random.default_rng(1), osr.SpatialReference()
    reference.ImportFromEPSG(32633)
    for size in [int(word) for word in sys.argv[1:]] or [64, 224]:
        with tempfile.TemporaryDirectory() as folder:
            os.chdir(folder)
            image = make_image(random, reference)
            rings = make_features(random, reference, size)
            lines = subprocess.run([os.path.join(BUILD, "bench_labels"), "image.tif", "features.gpkg", str(size)],
                                   check=True, capture_output=True, text=True).stdout.splitlines()
            wanted = sorted(f"{number} {expected(image, outer, size, reference)}" for number, outer in rings)
            other = len(set(wanted) ^ set(lines[:-1]))
            print(f"chips of {size}²: {len(lines) - 1} labels of {len(wanted)}, {other} differ; {lines[-1]}", flush=True)
            os.chdir("/")


if __name__ == "__main__":
    main()
