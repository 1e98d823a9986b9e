#!/usr/bin/python3
"""Common tasks on whole rasters by the host program, compared with GDAL's tools.

    bench/files.py FILE.tif...

Prints a Markdown table: the least time of three runs in seconds for both, and the ratio; then the same for processor time.
The files must be georeferenced. GDAL's tools run on all cores and write files like ours, tiled and compressed like the source.
GDAL_CACHEMAX, if set, applies to both; otherwise each program has its own default.
"""

import json
import os
import resource
import subprocess
import sys
import tempfile

from measure import VEXA, build, run

ALL = ["env", "GDAL_NUM_THREADS=ALL_CPUS"]


def packing(path):
    told = json.loads(subprocess.check_output(["gdalinfo", "-json", path]))
    return told["metadata"].get("IMAGE_STRUCTURE", {}).get("COMPRESSION", "NONE")


def works(path, folder):
    ours, theirs, linked = (os.path.join(folder, name) for name in ("ours.tif", "theirs.tif", "linked.tif"))
    job = os.path.join(folder, "job.json")
    with open(job, "w") as file:
        json.dump([{"command": "BuildPyramids", "Raster": linked}], file)
    packed = packing(path)
    like = ["-co", "TILED=YES", "-co", "COMPRESS=" + packed]
    return {
        "copied": ([VEXA, "copy", path, ours], ALL + ["gdal_translate", "-q", *like, path, theirs]),
        "statistics": ([VEXA, "stats", linked], ALL + ["gdalinfo", "-stats", "-hist", linked]),
        "pyramids": ([VEXA, "batch", job],
                     ALL + ["gdaladdo", "-q", "-ro", "--config", "COMPRESS_OVERVIEW", packed, linked]),
        "projected": ([VEXA, "copy", path, ours, "reference=EPSG:3857"],
                      ALL + ["gdalwarp", "-q", "-multi", "-wo", "NUM_THREADS=ALL_CPUS", *like, "-t_srs", "EPSG:3857",
                             path, theirs]),
    }


def processors():
    used = resource.getrusage(resource.RUSAGE_CHILDREN)
    return used.ru_utime + used.ru_stime


def least(path, folder, work):
    """Seconds by the clock and of the processors, ours and theirs."""
    times = [([], []), ([], [])]
    for _ in range(3):
        for who, command in enumerate(works(path, folder)[work]):
            os.symlink(path, os.path.join(folder, "linked.tif"))
            before = processors()
            times[0][who].append(run(*command)[0])
            times[1][who].append(processors() - before)
            for name in os.listdir(folder):
                if name != "job.json":
                    os.remove(os.path.join(folder, name))
    return [(min(ours), min(theirs)) for ours, theirs in times]


def main():
    build("vexa", "vexaraster")
    names = ["copied", "statistics", "pyramids", "projected"]
    print(f"| | {' | '.join(names)} |\n|---|{'---|' * len(names)}")
    for path in sys.argv[1:]:
        with tempfile.TemporaryDirectory(dir=os.path.dirname(os.path.abspath(path))) as folder:
            cells = [least(os.path.abspath(path), folder, name) for name in names]
        for i, kind in enumerate(("", ", processors")):
            shown = " | ".join(f"{cell[i][0]:.2f}, {cell[i][1]:.2f} ({cell[i][0] / cell[i][1]:.2f})" for cell in cells)
            print(f"| {os.path.basename(path)[:-4]}{kind} | {shown} |", flush=True)


if __name__ == "__main__":
    main()
