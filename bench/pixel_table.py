#!/usr/bin/python3
"""Cells of a raster of 10,000 x 10,000 by a clause, beside numpy on the same array.

    bench/pixel_table.py

Prints a Markdown table of the best of three times; needs the packages in bench/packages.txt. Results are compared. Ours
reads the file each time; numpy's array is in memory already, and the time to read it with GDAL stands apart.
"""

import os
import subprocess
import tempfile
import time

import numpy as np
from osgeo import gdal

ROOT = os.path.dirname(os.path.dirname(os.path.abspath(__file__)))
ENGINE = os.path.join(ROOT, "build", "bench_pixel_table")
SIZE = 10000

CLAUSES = (
    ("Band_1 > 240", lambda a: a > 240),
    ("Band_1 = 7", lambda a: a == 7),
    ("Band_1 BETWEEN 100 AND 101", lambda a: (a >= 100) & (a <= 101)),
    ("Band_1 IN (3, 5, 8) OR Band_1 > 250", lambda a: np.isin(a, (3, 5, 8)) | (a > 250)),
)


def best(work):
    times = []
    for _ in range(3):
        start = time.perf_counter()
        result = work()
        times.append(time.perf_counter() - start)
    return min(times), result


def rows(cells, condition):
    places = np.flatnonzero(condition(cells))
    return places + 1, cells[places].astype(np.float64)


def main():
    subprocess.run(["cmake", "--build", os.path.join(ROOT, "build"), "--target", "bench_pixel_table"], check=True,
                   stdout=subprocess.DEVNULL)
    print("| pixels | clause | rows | counted | numpy | read | numpy | GDAL reads it |\n|---|---|---|---|---|---|---|---|")
    with tempfile.TemporaryDirectory() as folder:
        path = os.path.join(folder, "cells.tif")
        for name, kind in (("8-bit", gdal.GDT_Byte), ("float", gdal.GDT_Float32)):
            cells = np.random.default_rng(1).integers(0, 256, (SIZE, SIZE), np.uint8)
            raster = gdal.GetDriverByName("GTiff").Create(path, SIZE, SIZE, 1, kind, ["TILED=YES"])
            raster.GetRasterBand(1).WriteArray(cells)
            raster = None
            loading, cells = best(lambda: gdal.Open(path).ReadAsArray().ravel())
            for clause, condition in CLAUSES:
                count, total, counting, reading = subprocess.run([ENGINE, path, clause], check=True,
                                                                 stdout=subprocess.PIPE).stdout.split()
                counted, expected = best(lambda: np.count_nonzero(condition(cells)))
                read, (ids, values) = best(lambda: rows(cells, condition))
                assert int(count) == expected and float(total) == float(ids.sum()) + values.sum()
                print(f"| {name} | `{clause}` | {expected:,} | {float(counting):.3f} s | {counted:.3f} s | "
                      f"{float(reading):.3f} s | {read:.3f} s | {loading:.3f} s |", flush=True)


if __name__ == "__main__":
    main()
