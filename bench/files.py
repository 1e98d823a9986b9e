#!/usr/bin/python3
"""What users do with whole rasters, as commands of the host program and of GDAL's tools, one after the other.

    bench/files.py FILE.tif...

Prints a Markdown table: seconds of ours and theirs, the least of three, and the ratio. The files must lie in a map.
"""

import json
import os
import sys
import tempfile

from measure import VEXA, build, run

ALL = ["env", "GDAL_NUM_THREADS=ALL_CPUS"]


def works(path, folder):
    ours, theirs, linked = (os.path.join(folder, name) for name in ("ours.tif", "theirs.tif", "linked.tif"))
    job = os.path.join(folder, "job.json")
    with open(job, "w") as file:
        json.dump([{"command": "BuildPyramids", "Raster": linked}], file)
    return {
        "copied": ([VEXA, "copy", path, ours], ["gdal_translate", "-q", path, theirs]),
        "statistics": ([VEXA, "stats", linked], ["gdalinfo", "-stats", "-hist", linked]),
        "pyramids": ([VEXA, "batch", job], ALL + ["gdaladdo", "-q", "-ro", linked]),
        "projected": ([VEXA, "copy", path, ours, "reference=EPSG:3857"],
                      ["gdalwarp", "-q", "-multi", "-wo", "NUM_THREADS=ALL_CPUS", "-t_srs", "EPSG:3857", path, theirs]),
    }


def least(path, folder, work):
    times = ([], [])
    for _ in range(3):
        for who, command in enumerate(works(path, folder)[work]):
            os.symlink(path, os.path.join(folder, "linked.tif"))
            times[who].append(run(*command)[0])
            for name in os.listdir(folder):
                if name != "job.json":
                    os.remove(os.path.join(folder, name))
    return min(times[0]), min(times[1])


def main():
    build("vexa", "vexaraster")
    names = ["copied", "statistics", "pyramids", "projected"]
    print(f"| | {' | '.join(names)} |\n|---|{'---|' * len(names)}")
    for path in sys.argv[1:]:
        with tempfile.TemporaryDirectory(dir=os.path.dirname(os.path.abspath(path))) as folder:
            cells = [least(os.path.abspath(path), folder, name) for name in names]
        shown = " | ".join(f"{a:.2f}, {b:.2f} ({a / b:.2f})" for a, b in cells)
        print(f"| {os.path.basename(path)[:-4]} | {shown} |", flush=True)


if __name__ == "__main__":
    main()
