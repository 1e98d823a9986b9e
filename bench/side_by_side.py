#!/usr/bin/python3
"""A test for deadlocks: jobs that read and write compressed files run in parallel in one process, on 1 to 8 cores.

    bench/side_by_side.py FILE.tif [RUNS]

The file must be georeferenced. Prints a Markdown table with the seconds of the slowest run, or the number of runs that never
ended. GDAL's block cache is small, so that each job has to write blocks of the others before it gets memory.
"""

import json
import os
import subprocess
import sys
import tempfile
import time

from measure import VEXA, build

JOBS = 6
COPY = "copy.tif"
LIMIT = 60  # seconds; a run takes a few


def batch(path, commands):
    with open(path, "w") as file:
        json.dump(commands, file)
    return [VEXA, "batch", path]


def works(path, folder):
    """Commands by their names; each may run again and again."""
    own = [os.path.join(folder, f"source{i}.tif") for i in range(JOBS)]
    targets = [os.path.join(folder, f"target{i}.tif") for i in range(JOBS)]
    for source, target in zip(own, targets):
        subprocess.run(["cp", path, source], check=True)
        subprocess.run([VEXA, "copy", path, target, "reference=EPSG:3857", "compress=lzw"], check=True,
                       stdout=subprocess.DEVNULL)
    told = json.loads(subprocess.check_output(["gdalinfo", "-json", targets[0]]))
    (left, top), (right, bottom) = (told["cornerCoordinates"][corner] for corner in ("upperLeft", "lowerRight"))
    extent = {"xmin": left, "ymin": bottom, "xmax": right, "ymax": top, "spatialReference": "EPSG:3857"}
    project = [{"command": "GenerateRaster", "Raster": source, "Extent": extent, "Width": told["size"][0],
                "Height": told["size"][1], "ResamplingType": 1, "OutputURI": target}
               for source, target in zip(own, targets)]
    others = [{"command": name, "Raster": source} for source in own for name in ("BuildPyramids", "CalculateStatistics")]
    return {
        "six projected": batch(os.path.join(folder, "project.json"), project),
        "projected, pyramids and statistics": batch(os.path.join(folder, "all.json"), project[:3] + others[6:]),
        "one copied and projected": [VEXA, "copy", path, os.path.join(folder, COPY), "reference=EPSG:3857",
                                     "resampling=cubic", "compress=lzw"],
        "one copied": [VEXA, "copy", path, os.path.join(folder, COPY), "compress=deflate"],
    }


def cell(command, copy, cores, runs):
    """The slowest of some runs, with memory for 16 to 128 MB of blocks."""
    times = []
    for i in range(runs):
        if os.path.exists(copy):
            os.remove(copy)
        start = time.perf_counter()
        try:
            subprocess.run(["taskset", "-c", f"0-{cores - 1}", *command], check=True, timeout=LIMIT,
                           stdout=subprocess.DEVNULL, env=os.environ | {"GDAL_CACHEMAX": str(16 << i % 4)})
            times.append(time.perf_counter() - start)
        except subprocess.TimeoutExpired:
            pass
    return f"{runs - len(times)} of {runs} never ended" if len(times) < runs else f"{max(times):.1f} s"


def main():
    build("vexa", "vexaraster")
    path, runs = os.path.abspath(sys.argv[1]), int(sys.argv[2]) if len(sys.argv) > 2 else 8
    with tempfile.TemporaryDirectory(dir=os.path.dirname(path)) as folder:
        commands = works(path, folder)
        print(f"| cores | {' | '.join(commands)} |\n|---|{'---|' * len(commands)}")
        for cores in (1, 2, 3, 4, 6, 8):
            cells = [cell(command, os.path.join(folder, COPY), cores, runs) for command in commands.values()]
            print(f"| {cores} | {' | '.join(cells)} |", flush=True)


if __name__ == "__main__":
    main()
