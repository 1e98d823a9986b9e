#!/usr/bin/python3
"""Distance operations as whole commands, compared with OpenCV, SciPy, GRASS and the distance engine alone.

    bench/distances.py [SIZE...]        10000 without arguments

Prints two Markdown tables of wall time and peak memory; needs the packages in bench/packages.txt. The first is
for the nearest of 1,000 sources and its number; all programs read and write files. The second is for accumulated costs from
one source in the middle; the engine alone works in memory on one thread, `vexa run` and GRASS read and write files.
"""

import os
import subprocess
import sys
import tempfile

import numpy as np

from distance_network import ENGINE, run_grass
from measure import BUILD, VEXA, build, run, run_timed, text

SCIPY = """
import sys, numpy as np
from scipy.ndimage import distance_transform_edt
size = int(sys.argv[1])
sources = np.fromfile(sys.argv[2], np.int16).reshape(size, size)
distances, nearest = distance_transform_edt(sources == 0, return_indices=True)
distances.astype(np.float32).tofile(sys.argv[3])
sources[nearest[0], nearest[1]].tofile(sys.argv[4])
"""


def to_tiff(values, path, *options):
    size = len(values)
    kind = {"int16": "SIGNEDINT", "float32": "FLOAT"}[str(values.dtype)]
    values.tofile("made.bil")
    with open("made.hdr", "w") as header:
        header.write(f"NROWS {size}\nNCOLS {size}\nNBANDS 1\nNBITS {values.itemsize * 8}\nPIXELTYPE {kind}\n"
                     "BYTEORDER I\nLAYOUT BIL\n")
    subprocess.run(["gdal_translate", "-q", "-a_srs", "EPSG:32633", "-a_ullr", "0", str(size), str(size), "0", *options,
                    "-co", "TILED=YES", "made.bil", path], check=True)


def from_tiff(path, kind):
    subprocess.run(["gdal_translate", "-q", "-of", "EHdr", path, "read.bil"], check=True)
    return np.fromfile("read.bil", kind)


def nearest(size):
    sources = np.zeros((size, size), np.int16)
    places = np.random.default_rng(1).choice(size * size, 1000, replace=False)
    sources.ravel()[places] = np.arange(1, 1001)
    to_tiff(sources, "sources.tif", "-a_nodata", "0")
    sources.tofile("sources.raw")
    ours = run(VEXA, "run", "Distance", "Source=sources.tif", "Distance=distance.tif", "Allocation=allocation.tif")
    opencv = run(os.path.join(BUILD, "bench_distance_nearest_opencv"), str(size), "sources.raw", "opencv.raw", "labels.raw")
    scipy = run(sys.executable, "-c", SCIPY, str(size), "sources.raw", "scipy.raw", "zones.raw")
    exact = np.fromfile("scipy.raw", np.float32)
    apart = [np.max(np.abs(found - exact)) for found in (from_tiff("distance.tif", np.float32),
                                                         np.fromfile("opencv.raw", np.float32))]
    other = np.count_nonzero(from_tiff("allocation.tif", np.int16) != np.fromfile("zones.raw", np.int16))
    print(f"| {size}² | {text(ours)} | {text(opencv)} | {text(scipy)} | {min(opencv[0], scipy[0]) / ours[0]:.1f} times | "
          f"{apart[0]:.1e} (OpenCV: {apart[1]:.1f}) | {other} |", flush=True)


def accumulated(size):
    middle = np.zeros((size, size), np.int16)
    middle[size // 2, size // 2] = 1
    to_tiff(middle, "middle.tif", "-a_nodata", "0")
    subprocess.run([ENGINE, "make", "random", str(size), "cost.raw"], check=True)
    to_tiff(np.fromfile("cost.raw", np.float32).reshape(size, size), "cost.tif")
    for way, engine, options in (("network", ENGINE, ["UseNetworkDistance=true"]),
                                 ("marching", os.path.join(BUILD, "bench_distance_march"), [])):
        ours = run(VEXA, "run", "ZhaoDistance", "Source=middle.tif", "Cost=cost.tif", f"Distance={way}.tif", *options)
        alone = run_timed(engine, "cost", str(size), "cost.raw", "alone.raw")
        found, expected = from_tiff(f"{way}.tif", np.float32), np.fromfile("alone.raw", np.float32)
        grass = run_grass("cost", size, "cost.raw", "grass.raw") if way == "network" else None
        if grass:
            expected = np.fromfile("grass.raw", np.float32)
        apart = np.max(np.abs(found - expected) / np.maximum(expected, 1))
        print(f"| {size}² | {way} | {text(ours)} | {text(alone)} | {text(grass) if grass else '–'} | "
              f"{ours[0] / alone[0]:.2f} | {apart:.1e} |", flush=True)


def main():
    build("vexa", "vexaraster", "bench_distance_network", "bench_distance_march", "bench_distance_nearest_opencv")
    sizes = [int(word) for word in sys.argv[1:]] or [10000]
    with tempfile.TemporaryDirectory() as folder:
        os.chdir(folder)
        print("| cells | vexa run | OpenCV | SciPy | faster than the best | farthest from SciPy, in cells | other sources, as near |")
        print("|---|---|---|---|---|---|---|")
        for size in sizes:
            nearest(size)
        print("\n| cells | way | vexa run | engine alone | GRASS | vexa run / engine | largest difference |")
        print("|---|---|---|---|---|---|---|")
        for size in sizes:
            accumulated(size)
        os.chdir("/")


if __name__ == "__main__":
    main()
