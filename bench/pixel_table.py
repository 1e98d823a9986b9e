#!/usr/bin/python3
"""Selecting cells of a raster by an SQL clause, compared with numpy. The raster has 10,000 x 10,000 cells.

    bench/pixel_table.py

Prints a Markdown table of the best times; needs the packages in bench/packages.txt. Results are compared. Cells are counted
in memory, counted in the file, and read from the file as rows. The file is in the system's cache, numpy's array in memory.
"""

import os
import subprocess
import tempfile

import numpy as np
from osgeo import gdal

from measure import BUILD, best, build

ENGINE = os.path.join(BUILD, "bench_pixel_table")
SIZE = 10000

CLAUSES = (
    ("Band_1 > 240", lambda a: a > 240),
    ("Band_1 = 7", lambda a: a == 7),
    ("Band_1 BETWEEN 100 AND 101", lambda a: (a >= 100) & (a <= 101)),
    ("Band_1 IN (3, 5, 8) OR Band_1 > 250", lambda a: np.isin(a, (3, 5, 8)) | (a > 250)),
)


def rows(cells, condition):
    places = np.flatnonzero(condition(cells))
    return places + 1, cells[places].astype(np.float64)


def main():
    build("bench_pixel_table")
    print("| pixels | clause | rows | counted in memory | in the file | numpy | as rows | numpy |\n"
          "|---|---|---|---|---|---|---|---|")
    with tempfile.TemporaryDirectory() as folder:
        path = os.path.join(folder, "cells.tif")
        for name, kind in (("8-bit", gdal.GDT_Byte), ("float", gdal.GDT_Float32)):
            cells = np.random.default_rng(1).integers(0, 256, (SIZE, SIZE), np.uint8)
            raster = gdal.GetDriverByName("GTiff").Create(path, SIZE, SIZE, 1, kind, ["TILED=YES"])
            raster.GetRasterBand(1).WriteArray(cells)
            raster = None
            cells = gdal.Open(path).ReadAsArray().ravel()
            for clause, condition in CLAUSES:
                count, total, *ours = subprocess.run([ENGINE, path, clause], check=True,
                                                     stdout=subprocess.PIPE).stdout.split()
                counted, expected = best(lambda: np.count_nonzero(condition(cells)))
                read, (ids, values) = best(lambda: rows(cells, condition))
                assert int(count) == expected and float(total) == float(ids.sum()) + values.sum()
                times = (*map(float, ours[:2]), counted, float(ours[2]), read)
                print(f"| {name} | `{clause}` | {expected:,} | " + " | ".join(f"{one:.3f} s" for one in times) + " |",
                      flush=True)


if __name__ == "__main__":
    main()
