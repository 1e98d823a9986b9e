#!/usr/bin/python3
"""Common tasks on whole rasters by the host program, compared with GDAL's tools.

    bench/files.py [FILE.tif...]        a photo and heights of 4000 x 4000 cells without arguments

Prints a Markdown table: the least time of three runs in seconds for both, and the ratio; then the same for processor time.
The files must be georeferenced. GDAL's tools run on all cores and write files like ours, tiled and compressed like the source.
GDAL_CACHEMAX, if set, applies to both; otherwise each program has its own default.
"""

import json
import os
import sys
import tempfile

import numpy as np
from osgeo import gdal

from measure import VEXA, build, hills, run, save

ALL = ["env", "GDAL_NUM_THREADS=ALL_CPUS"]


def make(folder):
    heights = hills(4000)
    photo = np.stack([heights * part / 3.2 for part in (1, .8, .6)]) + np.random.default_rng(1).normal(0, 2, heights.shape)
    files = [os.path.join(folder, name) for name in ("heights.tif", "photo.tif")]
    save(files[0], heights, ["TILED=YES", "COMPRESS=LZW"])
    save(files[1], photo.clip(0, 255).astype(np.uint8), ["TILED=YES", "COMPRESS=LZW", "INTERLEAVE=PIXEL"])
    return files


def works(path, folder):
    """Our command and GDAL's for each task. Statistics and pyramids lie beside a link to the file."""
    ours, theirs, linked = (os.path.join(folder, name) for name in ("ours.tif", "theirs.tif", "linked.tif"))
    job = os.path.join(folder, "job.json")
    with open(job, "w") as file:
        json.dump([{"command": "BuildPyramids", "Raster": linked}], file)
    packed = gdal.Open(path).GetMetadataItem("COMPRESSION", "IMAGE_STRUCTURE") or "NONE"
    like = ["-co", "TILED=YES", "-co", "COMPRESS=" + packed]
    warp = ALL + ["gdalwarp", "-q", "-multi", "-wo", "NUM_THREADS=ALL_CPUS", *like, "-t_srs", "EPSG:3857", path, theirs]
    return {
        "copied": ([VEXA, "copy", path, ours], ALL + ["gdal_translate", "-q", *like, path, theirs]),
        "statistics": ([VEXA, "stats", linked], ALL + ["gdalinfo", "-stats", "-hist", linked]),
        "pyramids": ([VEXA, "batch", job],
                     ALL + ["gdaladdo", "-q", "-ro", "--config", "COMPRESS_OVERVIEW", packed, linked]),
        "projected": ([VEXA, "copy", path, ours, "reference=EPSG:3857"], warp),
        "projected, cubic": ([VEXA, "copy", path, ours, "reference=EPSG:3857", "resampling=cubic"], warp + ["-r", "cubic"]),
    }


def least(path, task):
    """Seconds by the clock and of the processors, ours and theirs."""
    runs = [], []
    for _ in range(3):
        for who in range(2):
            with tempfile.TemporaryDirectory(dir=os.path.dirname(path)) as folder:
                os.symlink(path, os.path.join(folder, "linked.tif"))
                runs[who].append(run(*works(path, folder)[task][who]))
    return [[min(getattr(one, kind) for one in mine) for mine in runs] for kind in ("seconds", "processors")]


def main():
    build("vexa", "vexaraster")
    with tempfile.TemporaryDirectory() as folder:
        files = [os.path.abspath(path) for path in sys.argv[1:]] or make(folder)
        tasks = list(works(files[0], folder))
        print(f"| | {' | '.join(tasks)} |\n|---|{'---|' * len(tasks)}")
        for path in files:
            cells = [least(path, task) for task in tasks]
            for i, kind in enumerate(("", ", processors")):
                shown = " | ".join(f"{cell[i][0]:.2f}, {cell[i][1]:.2f} ({cell[i][0] / cell[i][1]:.2f})" for cell in cells)
                print(f"| {os.path.basename(path)[:-4]}{kind} | {shown} |", flush=True)


if __name__ == "__main__":
    main()
