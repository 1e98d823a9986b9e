#!/usr/bin/python3
"""Fast marching (Sethian 1996) compared with scikit-fmm and ITK, and walking times by it compared with GRASS r.walk.

    bench/distance_march.py [SIZE...]          4096 and 10000 without arguments

Prints a Markdown table of time and peak memory; needs the packages in bench/packages.txt. All use the same raster,
one source in the middle and one thread. The time is that from rasters in memory to results in memory; for GRASS it is that of
a command that reads and writes files. With uniform costs the results are compared with those of ITK. With varying costs they
differ, because ITK's front can't move diagonally between two expensive cells.
"""

import os
import subprocess
import sys
import tempfile

import numpy as np

from distance_network import ENGINE as RASTERS, run_grass
from measure import BUILD, build, run_timed

ENGINE = os.path.join(BUILD, "bench_distance_march")

SKFMM = """
import sys, time, numpy as np, skfmm
size, costs = int(sys.argv[1]), sys.argv[2]
speed = np.fromfile(costs, np.float32).reshape(size, size).astype(np.float64)
start = time.perf_counter()
np.divide(1, speed, out=speed)
source = np.ones((size, size))
source[size // 2, size // 2] = -1
skfmm.travel_time(source, speed, order=1)
print(time.perf_counter() - start)
"""


def main():
    sizes = [int(size) for size in sys.argv[1:]] or [4096, 10000]
    build("bench_distance_network", "bench_distance_march", "bench_distance_march_itk")
    print("| cells | raster | engine | scikit-fmm | ITK | GRASS | faster than the best | mean difference |")
    print("|---|---|---|---|---|---|---|---|")
    with tempfile.TemporaryDirectory() as folder:
        raster, ours, theirs = (os.path.join(folder, name) for name in ("raster", "engine", "peer"))
        for size in sizes:
            for kind in ("uniform", "random", "maze", "hills"):
                subprocess.run([RASTERS, "make", kind, str(size), raster], check=True)
                task = "walk" if kind == "hills" else "cost"
                engine = run_timed(ENGINE, task, str(size), raster, ours)
                if task == "walk":
                    peers, apart = [None, None, run_grass(task, size, raster, theirs)], ""
                else:
                    peers = [run_timed(sys.executable, "-c", SKFMM, str(size), raster),
                             run_timed(ENGINE + "_itk", str(size), raster, theirs), None]
                    apart = ""
                    if kind == "uniform":
                        found = [np.fromfile(result, np.float32) for result in (ours, theirs)]
                        apart = f"{np.mean(np.abs(found[1] - found[0]) / np.maximum(found[0], 1)):.1e}"
                        del found
                times = [f"{run[0]:.2f} s, {run[1]:,.0f} MB" if run else "–" for run in [engine, *peers]]
                ratio = min(peer[0] for peer in peers if peer) / engine[0]
                print(f"| {size}² | {kind} | {' | '.join(times)} | {ratio:.1f} times | {apart} |", flush=True)


if __name__ == "__main__":
    main()
