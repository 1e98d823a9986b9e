#!/usr/bin/python3
"""Colour balancing of images in different light: results compared with numpy and scikit-image, time with gdal_translate.
Usage: bench/balance.py [folder]"""
import os, subprocess, sys, tempfile
from concurrent.futures import ThreadPoolExecutor

import numpy as np
from osgeo import gdal, osr
from skimage import data, exposure

from measure import BUILD, VEXA, build

ROOT = sys.argv[1] if len(sys.argv) > 1 else tempfile.mkdtemp()
ACROSS, DOWN, SIDE = 15, 12, 150
reference = osr.SpatialReference()
reference.ImportFromEPSG(32633)
random = np.random.default_rng(5)


def write(path, pixels, left, top, kind):
    bands, height, width = pixels.shape
    file = gdal.GetDriverByName("GTiff").Create(path, width, height, bands, kind, ["TILED=YES"])
    file.SetGeoTransform([500000 + left, 1, 0, 5000000 - top, 0, -1])
    file.SetProjection(reference.ExportToWkt())
    file.WriteArray(pixels)


def mosaic(folder, files):
    catalog = os.path.join(folder, "City.qmd")
    if os.path.exists(catalog):
        os.remove(catalog)
    subprocess.run([VEXA, "mosaic", catalog, *files], check=True, capture_output=True)
    subprocess.run([VEXA, "balance", catalog], check=True, capture_output=True)  # which computes statistics, too
    return catalog


def balance(catalog, method, surface=1, threads=8, told=None):
    command = [os.path.join(BUILD, "bench_balance"), catalog, str(method), str(surface), str(threads)]
    if told:
        os.makedirs(told, exist_ok=True)
        for name in os.listdir(told):
            os.remove(os.path.join(told, name))
        command.append(told)
    return float(subprocess.run(command, check=True, capture_output=True, text=True).stdout)


def photographs(folder, scene, bits):
    """The scene in overlapping tiles, each by a camera with a gain, an offset and a tilt of its own."""
    os.makedirs(folder, exist_ok=True)
    height, width, _ = scene.shape
    tiles, places, files = [], [], []
    for row in range(DOWN):
        for column in range(ACROSS):
            left, top = round(column * (width - SIDE) / (ACROSS - 1)), round(row * (height - SIDE) / (DOWN - 1))
            part = scene[top:top + SIDE, left:left + SIDE].transpose(2, 0, 1)
            gain, offset, tilt = random.uniform(.65, .95), random.uniform(0, 10), random.uniform(-.1, .1)
            seen = part * gain * (1 + tilt * (np.arange(SIDE) / SIDE - .5)) + offset
            tiles.append(np.round(seen * (16 if bits == 12 else 1)).astype(np.uint16))
            places.append((left, top))
            files.append(f"{folder}/{len(files):03}.tif")
            write(files[-1], tiles[-1], left, top, gdal.GDT_UInt16 if bits == 12 else gdal.GDT_Byte)
    return tiles, places, files


def read(told, count, bands, name=None, kind=np.uint16):
    if name:
        return [np.fromfile(f"{told}/{i + 1}.{name}", kind) for i in range(count)]
    return [np.stack([np.fromfile(f"{told}/{i + 1}.{band}", kind).reshape(SIDE, SIDE) for band in range(bands)])
            for i in range(count)]


def apart(tiles, places):
    """How far neighbours are from each other where both show the same ground, on average."""
    sum, cells = 0, 0
    for i in range(len(tiles)):
        for j in ([i + 1] if i % ACROSS + 1 < ACROSS else []) + ([i + ACROSS] if i + ACROSS < len(tiles) else []):
            x, y = places[j][0] - places[i][0], places[j][1] - places[i][1]
            difference = np.abs(tiles[i][:, y:, x:].astype(int) - tiles[j][:, :SIDE - y, :SIDE - x])
            sum, cells = sum + difference.sum(), cells + difference.size
    return sum / cells


def windows(tile):
    """Mean and deviation around each place, by numpy."""
    cell, half = 9, 23
    across = SIDE // cell + 1
    means, deviations = [], []
    for band in tile:
        for row in range(across):
            for column in range(across):
                y, x = cell // 2 + row * cell, cell // 2 + column * cell
                part = band[max(y - half, 0):y + half + 1, max(x - half, 0):x + half + 1]
                means.append(part.mean()), deviations.append(part.std())
    return np.array(means + deviations)


def surface_terms(tiles, places, order):
    """What numpy fits to the means of all tiles in the cells of the mosaic."""
    left, top = min(x for x, _ in places), min(y for _, y in places)
    width, height = max(x for x, _ in places) + SIDE - left, max(y for _, y in places) + SIDE - top
    cell = np.sqrt(width * height / len(tiles)) / 2
    columns, rows = round(width / cell), round(height / cell)
    sums, counts = np.zeros((rows, columns)), np.zeros((rows, columns))
    for tile, (x, y) in zip(tiles, places):
        at = (np.floor((np.arange(SIDE) + y + .5) * rows / height).astype(int)[:, None],
              np.floor((np.arange(SIDE) + x + .5) * columns / width).astype(int)[None, :])
        counts_in = (tile[0] >= 1) & (tile[0] <= 255)
        np.add.at(sums, at, tile[0] * counts_in), np.add.at(counts, at, counts_in)
    x = 500000 + (np.arange(columns) + .5) * width / columns + np.zeros((rows, 1))
    y = 5000000 - (np.arange(rows)[:, None] + .5) * height / rows + np.zeros(columns)
    u, v = (x.ravel() - 500700) / 700, (y.ravel() - 4999300) / 700
    powers = [(i, j) for i in range(order + 1) for j in range(order + 1 - i)]
    matrix = np.stack([u ** i * v ** j for i, j in powers], axis=1)
    terms = np.linalg.lstsq(matrix, (sums / counts).ravel(), rcond=None)[0]
    return x.ravel(), y.ravel(), matrix @ terms


def polynomial(terms, x, y):
    powers = [(0, 0), (1, 0), (0, 1), (2, 0), (1, 1), (0, 2), (3, 0), (2, 1), (1, 2), (0, 3)][:len(terms)]
    return np.sum([term * x ** i * y ** j for term, (i, j) in zip(terms, powers)], axis=0)


def compare(name, scene, bits):
    folder = os.path.join(ROOT, f"{name}{bits}")
    tiles, places, files = photographs(folder, scene, bits)
    catalog, told = mosaic(folder, files), os.path.join(folder, "told")
    before = apart(tiles, places)
    for surface in range(5):
        balance(catalog, 0, surface, told=told)
        shown = read(told, len(tiles), 3)
        highest = 4095 if bits == 12 else 255
        spoilt = sum(int((((new <= 1) & (old > 10)) | ((new >= highest) & (old < highest - 10))).sum())
                     for new, old in zip(shown, tiles))
        print(f"{name}, {bits} bits, surface {surface}: neighbours are apart by {apart(shown, places) / before:.2f} of "
              f"before; {spoilt} pixels turned black or white")
        if name == "smooth" and bits == 8 and surface != 1:
            terms = np.fromfile(f"{told}/terms")
            terms = terms[:len(terms) // 6]
            x, y, expected = surface_terms(tiles, places, max(surface - 1, 0))
            print(f"  surface off numpy.linalg.lstsq by {np.abs(polynomial(terms, x, y) - expected).max():.1e}")
        if surface == 1:
            local = read(told, len(tiles), 3, "local", np.float64)
            print(f"  local means and deviations off numpy by "
                  f"{max(np.abs(one - windows(tile)).max() for one, tile in zip(local, tiles)):.1e}")
    balance(catalog, 1, told=told)
    whole = [np.stack([tile[band] for tile in tiles]).reshape(-1, SIDE) for band in range(3)]
    off = np.array([np.abs(new[band] - exposure.match_histograms(tile[band], whole[band]))
                    for new, tile in list(zip(read(told, len(tiles), 3), tiles))[::12] for band in range(3)])
    print(f"  histograms off skimage.exposure.match_histograms by {off.mean():.2f}, at most {off.max():.0f}")


def speed(count=200, side=2000):
    folder = os.path.join(ROOT, "large")
    os.makedirs(folder, exist_ok=True)
    scene = 110 + 60 * random.random((3, side, side))
    files = []
    for i in range(count):
        files.append(f"{folder}/{i:03}.tif")
        if not os.path.exists(files[-1]):
            write(files[-1], (scene * random.uniform(.8, 1.2)).astype(np.uint8), i % 20 * 1600, i // 20 * 1600,
                  gdal.GDT_Byte)
    catalog = mosaic(folder, files)

    def translate(i):
        subprocess.run(["gdal_translate", "-q", "-outsize", "25%", "25%", files[i], f"{folder}/small{i}.tif"], check=True)

    for _ in range(4):
        start = os.times().elapsed
        with ThreadPoolExecutor(8) as pool:
            list(pool.map(translate, range(count)))
        theirs, ours = os.times().elapsed - start, balance(catalog, 0)
        print(f"{count} images of {side}²: {ours:.2f} s, gdal_translate to the working size {theirs:.2f} s: "
              f"{ours / theirs:.2f}")


build("vexa", "vexaraster", "bench_balance")
y, x = np.mgrid[0:1400, 0:1400]
smooth = np.dstack([110 + 40 * np.sin(x / 400 + band) + 30 * np.cos(y / 300 - band) + (x * 7 + y * 13) % 5
                    for band in range(3)])
for bits in (8, 12):
    compare("smooth", smooth, bits)
    compare("retina", data.retina().astype(float), bits)
speed()
