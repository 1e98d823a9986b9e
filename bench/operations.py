#!/usr/bin/python3
"""Filling of depressions, flow direction and flow accumulation, compared with SAGA and GRASS.

    bench/operations.py [SIZE...]        10000 without arguments

Prints a Markdown table of wall time and peak memory; needs the packages in bench/packages.txt. All get the same
hills in their own file format, and are timed as whole commands, with reading and writing. Filled heights are compared cell by
cell with those of SAGA. (SAGA's flow accumulation takes twenty times as long as GRASS and is left out.)
"""

import os
import subprocess
import sys
import tempfile

import numpy as np

from measure import VEXA, build, run, text


def hills(size):
    """Ever finer noise, half as high each time."""
    random = np.random.default_rng(1)
    heights = np.zeros((size, size), np.float32)
    cells, high = 5, 400.0
    while cells < 2 * size:
        grid = random.random((cells + 3, cells + 3), dtype=np.float32)
        place = np.linspace(0, cells, size, endpoint=False)
        whole = place.astype(int)
        part = (place - whole).astype(np.float32)
        part = part * part * (3 - 2 * part)
        for first in range(0, size, 500):
            rows = slice(first, first + 500)
            line = grid[whole[rows]] * (1 - part[rows, None]) + grid[whole[rows] + 1] * part[rows, None]
            heights[rows] += high * (line[:, whole] * (1 - part) + line[:, whole + 1] * part)
        cells, high = cells * 2, high / 2
    return heights


def main():
    build("vexa", "vexaraster")
    print("| cells | work | vexa run | SAGA | GRASS | faster than the best |")
    print("|---|---|---|---|---|---|")
    for size in [int(word) for word in sys.argv[1:]] or [10000]:
        with tempfile.TemporaryDirectory() as folder:
            os.chdir(folder)
            hills(size).tofile("dem.bil")
            with open("dem.hdr", "w") as header:
                header.write(f"NROWS {size}\nNCOLS {size}\nNBANDS 1\nNBITS 32\nPIXELTYPE FLOAT\nBYTEORDER I\nLAYOUT BIL\n")
            place = ["-a_srs", "EPSG:32633", "-a_ullr", "0", str(size * 10), str(size * 10), "0"]
            subprocess.run(["gdal_translate", "-q", *place, "-co", "TILED=YES", "dem.bil", "dem.tif"], check=True)
            subprocess.run(["gdal_translate", "-q", "-of", "SAGA", "dem.tif", "dem.sdat"], check=True)

            fill = run(VEXA, "run", "Fill", "Surface=dem.tif", "Fill=fill.tif")
            saga = run("saga_cmd", "-f=s", "ta_preprocessor", "4", "-ELEV", "dem.sgrd", "-FILLED", "fill.sgrd",
                       "-MINSLOPE", "0")
            subprocess.run(["gdal_translate", "-q", "-of", "EHdr", "fill.tif", "ours.bil"], check=True)
            ours, theirs = np.fromfile("ours.bil", np.float32), np.fromfile("fill.sdat", np.float32)
            same = np.array_equal(ours, theirs) or np.array_equal(ours.reshape(size, size)[::-1].ravel(), theirs)
            print(f"| {size}² | fill | {text(fill)} | {text(saga)}{'' if same else ' (other levels)'} | – | "
                  f"{saga[0] / fill[0]:.1f} times |", flush=True)

            flow = [run(VEXA, "run", "FlowDirection", "Surface=fill.tif", "Direction=direction.tif"),
                    run(VEXA, "run", "FlowAccumulation", "Direction=direction.tif", "Accumulation=sum.tif")]
            grass = run("grass", "--tmp-location", "XY", "--exec", "bash", "-ec",
                        f"r.in.bin -f --quiet input=dem.bil output=dem bytes=4 north={size} south=0 east={size} west=0 "
                        f"rows={size} cols={size}; g.region raster=dem; "
                        "r.watershed -s --quiet elevation=dem accumulation=sum drainage=direction")
            print(f"| {size}² | flow direction and accumulation | {text(*flow)} | – | {text(grass)} | "
                  f"{grass[0] / sum(f[0] for f in flow):.1f} times |", flush=True)
            os.chdir("/")


if __name__ == "__main__":
    main()
