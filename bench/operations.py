#!/usr/bin/python3
"""Operations on whole rasters by `vexa`, compared with SAGA, GRASS, GDAL, SciPy, scikit-image, scikit-fmm and OpenCV.

    bench/operations.py [SIZE [WORK...]]        all on 10000 x 10000 cells without arguments

Prints a Markdown table of wall time and peak memory. All are whole commands that read and write files; libraries of Python use
plain arrays, the fastest format. The ratio is our time divided by that of the fastest other program. Results are compared: the
last column is the share of cells that differ.
"""

import os
import subprocess
import sys
import tempfile

import numpy as np
from osgeo import gdal

from measure import VEXA, Run, build, hills, load, run, save


def make(name, pixels, empty=None):
    save(f"{name}.tif", pixels, empty=empty)
    np.save(f"{name}.npy", pixels)


def operate(name, *arguments):
    return run(VEXA, "run", name, *arguments)


def python(code):
    """Runs code that finds `theirs` from rasters."""
    return run(sys.executable, "-c", "import numpy as np\nload = lambda name: np.load(name + '.npy')\n" + code +
               "\nnp.save('theirs.npy', theirs)")


def grass(work, *rasters):
    """Only the work itself is timed, which reads and writes GRASS's own format."""
    script = (f"for name in {' '.join(rasters)}; do r.in.gdal -o --quiet input=$name.tif output=$name; done\n"
              f"g.region raster={rasters[0]}\nTIMEFORMAT=%R\n{{ time {work} 2>/dev/null; }} 2>seconds\n"
              "r.out.gdal -f --quiet input=theirs output=theirs.tif type=Float32\n")
    whole = run("grass", "--tmp-location", "XY", "--exec", "bash", "-ec", script)
    with open("seconds") as seconds:
        return whole._replace(seconds=float(seconds.read()))


def row(work, ours, peers, found=None, expected=None, tolerance=0):
    differ = "" if found is None else f"{np.mean(np.abs(found - expected) > tolerance * np.abs(expected)):.0e}"
    ratio = ours.seconds / min(peer.seconds for peer in peers.values())
    print(f"| {work} | {ours} | {'; '.join(f'{name} {peer}' for name, peer in peers.items())} | {ratio:.2f} | {differ} |",
          flush=True)


def fill(size):
    make("heights", hills(size))
    subprocess.run(["gdal_translate", "-q", "-of", "SAGA", "heights.tif", "heights.sdat"], check=True)
    ours = operate("Fill", "Surface=heights.tif", "Fill=filled.tif")
    saga = run("saga_cmd", "-f=s", "ta_preprocessor", "4", "-ELEV", "heights.sgrd", "-FILLED", "theirs.sgrd", "-MINSLOPE", "0")
    row("depressions filled", ours, {"SAGA": saga}, load("filled.tif"), load("theirs.sdat"))


def flow(size):
    make("heights", hills(size))
    steps = [operate("Fill", "Surface=heights.tif", "Fill=filled.tif"),
             operate("FlowDirection", "Surface=filled.tif", "Direction=direction.tif"),
             operate("FlowAccumulation", "Direction=direction.tif", "Accumulation=sum.tif")]
    ours = Run(sum(step.seconds for step in steps), max(step.megabytes for step in steps), 0)
    # Both find ways out of depressions, but not the same ones.
    row("flow accumulated", ours, {"GRASS": grass("r.watershed -s elevation=heights accumulation=theirs", "heights")})


def label(size):
    spots = ((hills(size) / 10).astype(np.int16) % 5 == 0).astype(np.uint8)
    make("spots", spots)
    make("ways", np.where(spots, 0, 1).astype(np.int16), empty=1)  # a spot has no way out
    ours = operate("Sink", "Direction=ways.tif", "Sink=labels.tif")
    opencv = python("import cv2\ntheirs = cv2.connectedComponents(load('spots'), connectivity=8)[1]")
    scipy = python("from scipy.ndimage import label\ntheirs = label(load('spots'), np.ones((3, 3)))[0]")
    row("regions labelled", ours, {"SciPy": scipy, "OpenCV": opencv}, np.maximum(load("labels.tif"), 0), np.load("theirs.npy"))


def expand(size):
    seeds = np.zeros((size, size), np.int16)
    places = np.random.default_rng(2).integers(0, size * size, size * size // 5000)
    seeds.ravel()[places] = places % 50 + 1
    make("seeds", seeds)
    ours = operate("Expand", "Raster=seeds.tif", "ZoneList=" + ",".join(map(str, range(1, 51))), "Expand=true", "NumCells=20",
                   "OutputDataset=expanded.tif")
    skimage = python("from skimage.segmentation import expand_labels\ntheirs = expand_labels(load('seeds'), 20)")
    row("zones expanded by 20", ours, {"scikit-image": skimage}, load("expanded.tif"), np.load("theirs.npy"))


def nearest(size):
    sources = np.zeros((size, size), np.int16)
    places = np.random.default_rng(1).choice(size * size, 1000, replace=False)
    sources.ravel()[places] = np.arange(1, 1001)
    make("sources", sources, empty=0)
    ours = operate("Distance", "Source=sources.tif", "Distance=distance.tif", "Allocation=allocation.tif")
    # OpenCV only estimates distances when it also finds sources.
    opencv = python("import cv2\ntheirs, labels = cv2.distanceTransformWithLabels((load('sources') == 0).astype(np.uint8), "
                    "cv2.DIST_L2, cv2.DIST_MASK_5, labelType=cv2.DIST_LABEL_PIXEL)\nnp.save('labels.npy', labels)")
    scipy = python("from scipy.ndimage import distance_transform_edt\nsources = load('sources')\n"
                   "theirs, place = distance_transform_edt(sources == 0, return_indices=True)\n"
                   "np.save('labels.npy', sources[place[0], place[1]])\ntheirs = theirs.astype(np.float32)")
    row("nearest of 1,000 sources", ours, {"SciPy": scipy, "OpenCV": opencv}, load("distance.tif"), np.load("theirs.npy"))


def make_costs(size):
    middle = np.zeros((size, size), np.uint8)
    middle[size // 2, size // 2] = 1
    make("middle", middle, empty=0)
    make("costs", np.random.default_rng(1).uniform(1, 10, (size, size)).astype(np.float32))
    return f"start_coordinates={400000 + size // 2}.5,{5400000 - size // 2 - 1}.5 memory=16000"


def network(size):
    start = make_costs(size)
    ours = operate("ZhaoDistance", "Source=middle.tif", "Cost=costs.tif", "Distance=distance.tif", "UseNetworkDistance=true")
    peers = {"GRASS": grass(f"r.cost input=costs output=theirs {start}", "costs"),
             "scikit-image": python("from skimage.graph import MCP_Geometric\ncosts = load('costs')\n"
                                    "theirs = MCP_Geometric(costs).find_costs([(len(costs) // 2,) * 2])[0]")}
    row("cost from cell to cell", ours, peers, load("distance.tif"), np.load("theirs.npy"), 1e-5)


def march(size):
    make_costs(size)
    ours = operate("ZhaoDistance", "Source=middle.tif", "Cost=costs.tif", "Distance=distance.tif")
    skfmm = python("import skfmm\nspeed = 1 / load('costs').astype(np.float64)\nsource = np.ones(speed.shape)\n"
                   "source[len(speed) // 2, len(speed) // 2] = -1\ntheirs = skfmm.travel_time(source, speed, order=1)")
    # Their front begins at the edge of the source's cell, and can't pass diagonally between two expensive cells.
    row("cost by fast marching", ours, {"scikit-fmm": skfmm})


def walk(size):
    start = make_costs(size)
    make("heights", hills(size) / 20)
    make("plain", np.ones((size, size), np.float32))
    make("nothing", np.zeros((size, size), np.uint8))
    ours = operate("ZhaoDistance", "Source=middle.tif", "Cost=plain.tif", "Vertical=heights.tif",
                   "VerticalFactor=Kind=11,Low=-89,Hi=89", "Distance=distance.tif", "UseNetworkDistance=true")
    # The two have different rules for the speed of walkers.
    peer = grass(f"r.walk elevation=heights friction=nothing output=theirs {start}", "heights", "nothing")
    row("time to walk", ours, {"GRASS": peer})


def orthorectify(size):
    """An image that is placed by rational polynomials (RPC), over hills."""
    half = size / 2
    polynomials = {"LINE_NUM": (0, 0, -1, .01, .002), "LINE_DEN": (1, 0, 0, .01), "SAMP_NUM": (0, 1, .1, .05, 0, .01),
                   "SAMP_DEN": (1, 0, 0, .01)}
    model = {"LINE_OFF": half, "SAMP_OFF": half, "LAT_OFF": 47, "LONG_OFF": 12, "HEIGHT_OFF": 1000, "LINE_SCALE": half,
             "SAMP_SCALE": half, "LAT_SCALE": .05, "LONG_SCALE": .07, "HEIGHT_SCALE": 1000}
    model |= {name + "_COEFF": " ".join(map(str, [*terms, *[0] * (20 - len(terms))])) for name, terms in polynomials.items()}
    image = gdal.GetDriverByName("GTiff").Create("image.tif", size, size, 1, gdal.GDT_UInt16, ["TILED=YES"])
    image.SetMetadata({name: str(value) for name, value in model.items()}, "RPC")
    image.WriteArray((hills(size) * 10).astype(np.uint16))
    image = None
    west, south, east, north = 11.94, 46.955, 12.06, 47.045
    place = ["-a_srs", "EPSG:4326", "-a_ullr", "11.8", "47.2", "12.2", "46.8"]
    save("hills.tif", 600 + hills(1600))
    subprocess.run(["gdal_translate", "-q", *place, "hills.tif", "ground.tif"], check=True)
    cell = (east - west) / size, (north - south) / size
    ours = run(VEXA, "copy", "image.tif", "ours.tif", "dem=ground.tif", "reference=EPSG:4326", "resampling=bilinear",
               f"extent={west},{south},{east},{north}", f"cellsize={cell[0]},{cell[1]}")
    warp = run("gdalwarp", "-q", "-multi", "-wo", "NUM_THREADS=ALL_CPUS", "-t_srs", "EPSG:4326", "-r", "bilinear", "-rpc", "-to",
               "RPC_DEM=ground.tif", "-co", "TILED=YES", "-te", *map(str, (west, south, east, north)), "-ts", str(size), str(size),
               "image.tif", "theirs.tif")
    row("orthophoto", ours, {"GDAL": warp}, load("ours.tif").astype(float), load("theirs.tif").astype(float), .01)


WORKS = {work.__name__: work for work in (fill, flow, label, expand, nearest, network, march, walk, orthorectify)}


def main():
    build("vexa", "vexaraster")
    size = int(sys.argv[1]) if len(sys.argv) > 1 else 10000
    print(f"| {size}² cells | vexa | others | ratio | cells that differ |\n|---|---|---|---|---|", flush=True)
    for name in sys.argv[2:] or WORKS:
        with tempfile.TemporaryDirectory() as folder:
            os.chdir(folder)
            WORKS[name](size)
            os.chdir("/")


if __name__ == "__main__":
    main()
