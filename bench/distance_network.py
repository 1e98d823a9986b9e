#!/usr/bin/python3
"""Cost distance over a network of cells compared with scikit-image's MCP_Geometric and GRASS r.cost, walking times with r.walk.

    bench/distance_network.py [SIZE...]        4096 and 10000 without arguments

Prints a Markdown table of time, peak memory and agreement; needs the packages in bench/packages.txt. All use the
same raster, one source in the middle and one thread. The time is that from costs in memory to results in memory; for GRASS it
is that of a whole command, which reads and writes files. r.walk has another rule for walking speed, so only its time is
compared.
"""

import os
import subprocess
import sys
import tempfile

import numpy as np

from measure import BUILD, build, run_timed

ENGINE = os.path.join(BUILD, "bench_distance_network")

SKIMAGE = """
import sys, time, numpy as np
from skimage.graph import MCP_Geometric
size, costs, result = int(sys.argv[1]), sys.argv[2], sys.argv[3]
costs = np.fromfile(costs, np.float32).reshape(size, size)
start = time.perf_counter()
found, _ = MCP_Geometric(costs).find_costs([(size // 2, size // 2)])
print(time.perf_counter() - start)
found.astype(np.float32).tofile(result)
"""

GRASS = """
task=$1 size=$2 raster=$3 result=$4
g.region n=$size s=0 e=$size w=0 res=1
r.in.bin -f --quiet input="$raster" output=raster bytes=4 north=$size south=0 east=$size west=0 rows=$size cols=$size
# The cell right of and below the middle.
start=$((size / 2)).5,$((size - size / 2 - 1)).5
TIMEFORMAT=%R
if [ $task = walk ]; then
    r.mapcalc --quiet expression='friction = 0.0'
    time r.walk --quiet elevation=raster friction=friction output=found start_coordinates=$start memory=16000 2>/dev/null
else
    time r.cost --quiet input=raster output=found start_coordinates=$start memory=16000 2>/dev/null
fi
r.out.bin -f --quiet input=found output="$result" bytes=4
"""


def run_grass(task, size, raster, result):
    with tempfile.NamedTemporaryFile("w", suffix=".sh") as script:
        script.write(GRASS)
        script.flush()
        command = f'exec 3>&1; bash -e {script.name} {task} {size} "{raster}" "{result}" 2>&3'
        return run_timed("grass", "--tmp-location", "XY", "--exec", "bash", "-c", command, stderr=subprocess.DEVNULL)


def main():
    sizes = [int(size) for size in sys.argv[1:]] or [4096, 10000]
    build("bench_distance_network")
    print("| cells | raster | engine | MCP_Geometric | GRASS | faster than the best | largest difference |")
    print("|---|---|---|---|---|---|---|")
    with tempfile.TemporaryDirectory() as folder:
        for size in sizes:
            for kind in ("uniform", "random", "maze", "hills"):
                raster, *results = (os.path.join(folder, name) for name in ("raster", "engine", "grass", "skimage"))
                subprocess.run([ENGINE, "make", kind, str(size), raster], check=True)
                task = "walk" if kind == "hills" else "cost"
                engine = run_timed(ENGINE, task, str(size), raster, results[0])
                peers = [run_grass(task, size, raster, results[1])]
                apart = ""
                if task == "cost":
                    peers.insert(0, run_timed(sys.executable, "-c", SKIMAGE, str(size), raster, results[2]))
                    found = [np.fromfile(result, np.float32) for result in results]
                    apart = f"{max(np.max(np.abs(other - found[0]) / np.maximum(found[0], 1)) for other in found[1:]):.1e}"
                    del found
                times = [f"{seconds:.2f} s, {memory:,.0f} MB" for seconds, memory in [engine, *peers]]
                if task == "walk":
                    times.insert(1, "")
                ratio = min(seconds for seconds, _ in peers) / engine[0]
                print(f"| {size}² | {kind} | {' | '.join(times)} | {ratio:.1f} times | {apart} |", flush=True)


if __name__ == "__main__":
    main()
