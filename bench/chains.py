#!/usr/bin/python3
"""Chains of raster functions, compared with GDAL's virtual rasters and numpy. Usage: bench/chains.py [folder]"""
import os, subprocess, sys, tempfile
import numpy as np
from osgeo import gdal

from measure import BUILD, best, build

size = 10000
folder = sys.argv[1] if len(sys.argv) > 1 else tempfile.mkdtemp()
files = [os.path.join(folder, name) for name in ("first.tif", "second.tif")]
for seed, file in enumerate(files):
    raster = gdal.GetDriverByName("GTiff").Create(file, size, size, 1, gdal.GDT_Float32, ["TILED=YES"])
    raster.SetGeoTransform([0, 1, 0, size, 0, -1])
    raster.GetRasterBand(1).WriteArray(np.random.default_rng(seed).random((size, size), dtype=np.float32) * 100)
    raster = None


def tell(name, work):
    print(f"{name}: {best(work)[0]:.3f} s")


def read(path):
    raster = gdal.Open(path)
    for row in range(0, size, 1000):
        raster.ReadAsArray(0, row, size, 1000)


build("bench_chains")
subprocess.run([os.path.join(BUILD, "bench_chains"), *files], check=True)
sources = "".join(f"<SimpleSource><SourceFilename>{file}</SourceFilename></SimpleSource>" for file in files)
difference = (f'<VRTDataset rasterXSize="{size}" rasterYSize="{size}"><VRTRasterBand dataType="Float32" band="1" '
              f'subClass="VRTDerivedRasterBand"><PixelFunctionType>diff</PixelFunctionType>{sources}'
              "</VRTRasterBand></VRTDataset>")
tell("GDAL, difference", lambda: read(difference))
area = os.path.join(folder, "area.geojson")
with open(area, "w") as text:
    text.write('{"type":"Polygon","coordinates":[[[0,5000],[5000,10000],[10000,5000],[5000,0],[0,5000]]]}')
stretched, clipped = os.path.join(folder, "stretched.vrt"), os.path.join(folder, "clipped.vrt")
gdal.Translate(stretched, files[0], format="VRT", scaleParams=[[0, 100, 0, 255]])
gdal.Warp(clipped, stretched, format="VRT", cutlineDSName=area, dstNodata=-1, multithread=True)
tell("GDAL, clip of a stretch", lambda: read(clipped))
tell("numpy, difference", lambda: gdal.Open(files[0]).ReadAsArray() - gdal.Open(files[1]).ReadAsArray())
