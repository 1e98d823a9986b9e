#!/usr/bin/python3
"""Region labels, expanded zones and nibbled cells as whole commands, compared with SciPy, scikit-image and OpenCV.

    bench/zones.py [SIZE...]        10000 without arguments

Prints a Markdown table of wall time and peak memory; needs the packages in bench/packages.txt. All read and write
files; the other libraries use raw arrays, the fastest format. Results are compared cell by cell with those of SciPy.
"""

import os
import sys
import tempfile
from concurrent.futures import ProcessPoolExecutor

import numpy as np

from distances import from_tiff, to_tiff
from measure import VEXA, build, run, text
from operations import hills

START = """
import sys, numpy as np
size = int(sys.argv[1])
load = lambda name, kind: np.fromfile(name, kind).reshape(size, size)
"""
LABEL_SCIPY = START + """
from scipy.ndimage import label
label(load("spots.raw", np.uint8), np.ones((3, 3)))[0].tofile("theirs.raw")
"""
LABEL_OPENCV = START + """
import cv2
cv2.connectedComponents(load("spots.raw", np.uint8), connectivity=8)[1].tofile("opencv.raw")
"""
EXPAND = START + """
from skimage.segmentation import expand_labels
expand_labels(load("seeds.raw", np.int16), 20).tofile("theirs.raw")
"""
NIBBLE = START + """
from scipy.ndimage import distance_transform_edt
zones, spots = load("zones.raw", np.int16), load("spots.raw", np.uint8)
nearest = distance_transform_edt(spots, return_distances=False, return_indices=True)
zones[nearest[0], nearest[1]].tofile("theirs.raw")
"""


def python(code, size):
    return run(sys.executable, "-c", code, str(size))


def apart(work, *arguments):
    """In another process: what this one has ever held would be counted as memory of those that it starts."""
    with ProcessPoolExecutor(1) as pool:
        return pool.submit(work, *arguments).result()


def share_of_others(path, kind):
    found, expected = from_tiff(path, kind), np.fromfile("theirs.raw", kind)
    return np.count_nonzero(np.maximum(found, 0) != expected) / found.size


def row(size, work, ours, theirs, opencv, path, kind):
    best = min(theirs[0], opencv[0]) if opencv else theirs[0]
    print(f"| {size}² | {work} | {text(ours)} | {text(theirs)} | {text(opencv) if opencv else '–'} | "
          f"{best / ours[0]:.1f} times | {apart(share_of_others, path, kind):.0e} |", flush=True)


def make_rasters(size):
    heights = hills(size)
    zones = (heights / 50).astype(np.int16)
    spots = ((heights / 10).astype(np.int16) % 5 == 0).astype(np.uint8)
    seeds = np.zeros((size, size), np.int16)
    places = np.random.default_rng(2).integers(0, size * size, size * size // 5000)
    seeds.ravel()[places] = places % 50 + 1
    for name, values in (("zones", zones), ("spots", spots), ("seeds", seeds)):
        values.tofile(f"{name}.raw")
    to_tiff(zones, "zones.tif")
    to_tiff(seeds, "seeds.tif")
    to_tiff(np.where(spots, -1, 1).astype(np.int16), "kept.tif", "-a_nodata", "-1")
    to_tiff(np.where(spots, 0, 1).astype(np.int16), "ways.tif", "-a_nodata", "1")  # a spot has no way out


def compare(size):
    apart(make_rasters, size)
    ours = run(VEXA, "run", "Sink", "Direction=ways.tif", "Sink=labels.tif")
    theirs, opencv = python(LABEL_SCIPY, size), python(LABEL_OPENCV, size)
    row(size, "labels", ours, theirs, opencv, "labels.tif", np.int32)

    ours = run(VEXA, "run", "Expand", "Raster=seeds.tif", "ZoneList=" + ",".join(map(str, range(1, 51))), "Expand=true",
               "NumCells=20", "OutputDataset=expanded.tif")
    theirs = python(EXPAND, size)
    row(size, "expand by 20", ours, theirs, None, "expanded.tif", np.int16)

    ours = run(VEXA, "run", "Nibble", "Raster=zones.tif", "Mask=kept.tif", "Nibble=nibbled.tif")
    theirs = python(NIBBLE, size)
    row(size, "nibble", ours, theirs, None, "nibbled.tif", np.int16)


def main():
    build("vexa", "vexaraster")
    print("| cells | work | vexa run | SciPy, scikit-image | OpenCV | faster than the best | other cells |")
    print("|---|---|---|---|---|---|---|")
    for size in [int(word) for word in sys.argv[1:]] or [10000]:
        with tempfile.TemporaryDirectory() as folder:
            os.chdir(folder)
            compare(size)
            os.chdir("/")


if __name__ == "__main__":
    main()
