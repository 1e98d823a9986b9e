"""What the comparisons share: programs built, rasters made and read, times, peak memory, and the rows of their tables."""

import os
import subprocess
import time
from typing import NamedTuple

import numpy as np
from osgeo import gdal, osr

gdal.UseExceptions()
BUILD = os.path.join(os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "build")
VEXA = os.path.join(BUILD, "vexa")


class Run(NamedTuple):
    """Of a command and all that it starts."""

    seconds: float
    megabytes: float  # at its peak, or what this process holds, if that is more
    processors: float  # seconds of all processors

    def __str__(self):
        return f"{self.seconds:.2f} s, {self.megabytes:,.0f} MB"


def build(*targets):
    subprocess.run(["cmake", "--build", BUILD, "--target", *targets], check=True, stdout=subprocess.DEVNULL)


def run(*command):
    with open("/proc/self/clear_refs", "w") as peak:
        peak.write("5")  # or the most that this process has ever held would count as memory of the command
    start = time.perf_counter()
    process = subprocess.Popen(command, stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True)
    output = process.stdout.read()
    _, status, usage = os.wait4(process.pid, 0)
    if status:
        raise SystemExit(f"{' '.join(command)} failed:\n{output}")
    return Run(time.perf_counter() - start, usage.ru_maxrss / 1024, usage.ru_utime + usage.ru_stime)


def save(path, pixels, options=("TILED=YES",), empty=None):
    """Writes one band or several as a GeoTIFF with cells of a metre."""
    bands = pixels.reshape(-1, *pixels.shape[-2:])
    kind = gdal.GetDataTypeByName({"uint8": "Byte"}.get(str(pixels.dtype), str(pixels.dtype)))
    file = gdal.GetDriverByName("GTiff").Create(path, bands.shape[2], bands.shape[1], len(bands), kind, list(options))
    reference = osr.SpatialReference()
    reference.ImportFromEPSG(32633)
    file.SetSpatialRef(reference)
    file.SetGeoTransform([400000, 1, 0, 5400000, 0, -1])
    for number, band in enumerate(bands, 1):
        file.GetRasterBand(number).WriteArray(band)
        if empty is not None:
            file.GetRasterBand(number).SetNoDataValue(empty)


def load(path):
    return gdal.Open(path).ReadAsArray()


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
