#!/usr/bin/python3
"""Covariance of a raster and resampling of spectra, compared with numpy and GDAL.

    bench/spectral.py

Prints a Markdown table of the best of three times; needs the packages in bench/packages.txt. Results are compared.
"""

import os
import subprocess
import tempfile

import numpy as np
from osgeo import gdal

from measure import BUILD, best, build

ENGINE = os.path.join(BUILD, "bench_spectral")
SIZE, BANDS = 2000, 50


def make_raster(path, layout):
    raster = gdal.GetDriverByName("GTiff").Create(path, SIZE, SIZE, BANDS, gdal.GDT_UInt16, layout)
    random = np.random.default_rng(1)
    common = random.normal(3000, 500, (SIZE, SIZE))
    for band in range(BANDS):
        own = random.normal(0, 100, (SIZE, SIZE))
        raster.GetRasterBand(band + 1).WriteArray((common * (1 + band / BANDS) + own).clip(1, 65535).astype(np.uint16))
    raster.FlushCache()


def covariance(path):
    return np.cov(gdal.Open(path).ReadAsArray().reshape(BANDS, -1))


def resample(spectra):
    channels, centres = np.arange(350, 2501), 365 + 9.5 * np.arange(224)
    deviation = 9.5 * 0.42466090014400953
    weights = np.exp(-(((channels[:, None] - centres) / deviation) ** 2) / 2)
    return spectra @ (weights / weights.sum(axis=0))


def row(task, name, data, peer):
    with tempfile.NamedTemporaryFile() as result:
        ours = float(subprocess.run([ENGINE, task, data, result.name], check=True, stdout=subprocess.PIPE).stdout)
        found = np.fromfile(result.name)
    theirs, expected = best(peer)
    apart = np.max(np.abs(found / expected.ravel() - 1))
    print(f"| {name} | {ours:.3f} s | {theirs:.3f} s | {apart:.0e} |", flush=True)


def main():
    build("bench_spectral")
    print("| | ours | numpy | largest difference |\n|---|---|---|---|")
    with tempfile.TemporaryDirectory() as folder:
        path = os.path.join(folder, "data")
        for name, layout in (("in tiles", ["TILED=YES", "INTERLEAVE=BAND"]), ("pixel by pixel", ["INTERLEAVE=PIXEL"])):
            make_raster(path, layout)
            row("covariance", f"covariance of {SIZE}² pixels in {BANDS} bands, {name}", path, lambda: covariance(path))
        spectra = np.random.default_rng(2).uniform(0.1, 0.9, (2500, 2151))
        spectra.tofile(path)
        row("resample", "2,500 spectra to 224 bands", path, lambda: resample(spectra))


if __name__ == "__main__":
    main()
