#!/usr/bin/python3
"""Which mosaics get better or worse colours from a change of `vexa match` or `vexa balance`?

    bench/colors.py BEFORE NOW [WORD]

BEFORE and NOW are build folders; with WORD, only mosaics with it in their names are tried. Their images are made up, and differ by
exposures, sun, haze and more. Both builds correct them, and the maps are compared with that of the same images without these
differences.
"""

import os
import shutil
import sys
import tempfile
from concurrent.futures import ProcessPoolExecutor
from datetime import datetime, timedelta
from typing import Callable, NamedTuple

import numpy as np
from osgeo import gdal
from scipy.ndimage import gaussian_filter

from measure import load, run, save

COMMANDS = "match", "balance"
SIDE = 200  # pixels of an image
CELL = 20  # pixels of the squares in which maps are compared
# By how many percent a map may be farther off than before. `level` is the brightness of the whole map, and `brightness` that of
# its parts beside it.
TOLERANCES = {"level": 3, "brightness": 1, "tint": 1, "contrast": 3}


def rgb(*values):
    return np.reshape(values, (3, 1, 1))


class Image:
    """What the light of an image may depend on."""

    def __init__(self, column, row, columns, random):
        self.along = column / (columns - 1)  # from 0 in the west of the mosaic to 1 in the east
        self.isEast = self.along > .5
        self.y, self.x = np.mgrid[-1:1:SIDE * 1j, -1:1:SIDE * 1j]  # from the north-western corner to the south-eastern
        self.chance = random.uniform(-1, 1)
        self.tints = rgb(*random.uniform(-1, 1, 3))
        self.strip = np.random.default_rng(row).uniform(-1, 1)  # the same for all images of a row


class Case(NamedTuple):
    layout: tuple  # columns, rows, and pixels from one image to the next
    light: Callable = lambda image: 1  # multiplies the colours of the ground
    haze: Callable = lambda image: 0  # the part of the contrast that it takes away
    ground: str = "fields"
    hours: Callable = lambda image: 0  # after the start of the flight; None: images tell no time
    clouds: float = 0  # the part of the images that have one
    isLater: bool = False  # the eastern half is added after the western was corrected
    tellsExposure: bool = False  # as photos do


FEW, STRIP, BLOCK, TILES, SCENES = (4, 1, 70), (12, 1, 70), (7, 4, 70), (6, 4, 180), (4, 3, 130)
CASES = {
    "equal photos": Case(BLOCK),
    "equal tiles": Case(TILES, hours=None),
    "exposures of a few photos": Case(FEW, lambda image: 1 + .15 * image.chance),
    "exposures of a strip": Case(STRIP, lambda image: 1 + .15 * image.chance),
    "exposures of a block": Case(BLOCK, lambda image: 1 + .15 * image.chance),
    "exposures of tiles": Case(TILES, lambda image: 1 + .15 * image.chance, hours=None),
    "exposures that photos tell": Case(STRIP, lambda image: 1 + .3 * image.along, tellsExposure=True),
    "tints of photos": Case(BLOCK, lambda image: 1 + .08 * image.tints),
    "tints of tiles": Case(TILES, lambda image: 1 + .08 * image.tints, hours=None),
    "tints of strips": Case(BLOCK, lambda image: 1 + .1 * image.strip * rgb(1, 0, -1)),
    "strips below clouds": Case(BLOCK, lambda image: 1 + .2 * image.strip + .03 * image.chance),
    "sun on a few photos": Case(FEW, lambda image: 1 + .1 * image.x),
    "sun on a strip": Case(STRIP, lambda image: 1 + .2 * image.x),
    "sun on a block": Case(BLOCK, lambda image: 1 + .2 * image.x),
    "sun and exposures": Case(STRIP, lambda image: (1 + .06 * image.x) * (1 + .1 * image.chance)),
    "sun that moves": Case(BLOCK, lambda image: 1 + (.12 - .17 * image.along) * image.x, hours=lambda image: 3 * image.along),
    "morning and afternoon": Case(BLOCK, lambda image: 1 + (.1 - .2 * image.isEast) * image.x,
                                  hours=lambda image: 5 * image.isEast),
    "brighter second day": Case(BLOCK, lambda image: 1 + .25 * image.isEast, hours=lambda image: 24 * image.isEast),
    "photos of two years": Case(BLOCK, lambda image: 1 + .25 * image.isEast, hours=None),
    "tiles of two years": Case(TILES, lambda image: 1 + .25 * image.isEast, hours=None),
    "dark corners": Case(BLOCK, lambda image: (1 - .12 * (image.x ** 2 + image.y ** 2)) * (1 + .1 * image.chance)),
    "haze in some photos": Case(BLOCK, haze=lambda image: .3 * (image.chance > .5)),
    "haze in some tiles": Case(TILES, haze=lambda image: .3 * (image.chance > .5), hours=None),
    "haze on the second day": Case(BLOCK, haze=lambda image: .3 * image.isEast, hours=lambda image: 24 * image.isEast),
    "haze towards the sun": Case(BLOCK, lambda image: 1 + .1 * image.x, lambda image: .1 + .1 * image.x),
    "few clouds": Case(BLOCK, lambda image: 1 + .1 * image.chance, clouds=.15),
    "many clouds": Case(BLOCK, lambda image: 1 + .1 * image.chance, clouds=.4),
    "coast in a strip": Case(STRIP, lambda image: 1 + .1 * image.chance, ground="coast"),
    "coast with sun": Case(BLOCK, lambda image: 1 + .1 * image.x, ground="coast"),
    "coast in tiles": Case(TILES, lambda image: 1 + .1 * image.chance, ground="coast", hours=None),
    "snow, partly white": Case(BLOCK, lambda image: 1.1 + .2 * image.chance, ground="snow"),
    "snow in tiles": Case(TILES, lambda image: 1 + .1 * image.chance, ground="snow", hours=None),
    "woods and fields": Case(BLOCK, ground="woods"),
    "woods and fields in tiles": Case(TILES, lambda image: 1 + .1 * image.chance, ground="woods", hours=None),
    "trees beside roads": Case(BLOCK, lambda image: 1 + .1 * image.chance, ground="trees"),
    "trees in haze": Case(BLOCK, haze=lambda image: .3 * (image.chance > .5), ground="trees"),
    "houses beside streets": Case(BLOCK, ground="houses"),
    "houses in dark corners": Case(BLOCK, lambda image: 1 - .12 * (image.x ** 2 + image.y ** 2), ground="houses"),
    "satellite scenes": Case(SCENES, lambda image: 1 + .15 * image.chance, lambda image: .1 + .1 * image.strip, hours=None),
    "photos added later": Case(BLOCK, lambda image: 1 + .1 * image.chance, isLater=True),
    "tiles added later": Case(TILES, lambda image: 1 + .1 * image.chance, ground="woods", hours=None, isLater=True),
}


def landscape(kind, shape, random):
    """Colours of the ground, and of the trees and roofs that hide it, or not-a-number."""
    broad, fine = (gaussian_filter(random.normal(size=shape), width, mode="wrap") * width * 3.5 for width in (25, 3))
    land = (rgb(105, 115, 85) + 22 * broad + 12 * fine).clip(20, 235)  # black or white ground would have no contrast
    if kind == "coast":
        land = np.where(np.linspace(0, 1, shape[1]) + .05 * broad > .55, rgb(40, 60, 70) + .05 * fine, land)
    if kind == "snow":
        land = np.where(broad < 2, 215 + 8 * fine, land)
    if kind == "woods":
        land = np.where(broad > 0, 55, 140) + .3 * (land - 100)
    higher = np.full(land.shape, np.nan)
    if kind == "trees":
        land[:, :, np.arange(shape[1]) % 60 < 20] = 180  # roads
        higher[:, fine > 1] = 45
    if kind == "houses":
        land[:] = 150
        for top, left in np.ndindex(shape[0] // 50, shape[1] // 50):
            higher[:, top * 50:top * 50 + 38, left * 50:left * 50 + 38] = rgb(*random.uniform(40, 220, 3))
    return land, higher


def write(path, pixels, left, top, tags):
    os.makedirs(os.path.dirname(path), exist_ok=True)
    save(path, pixels.astype(np.uint8))
    file = gdal.Open(path, gdal.GA_Update)
    file.SetGeoTransform([400000 + left, 1, 0, 5400000 - top, 0, -1])
    for tag, text in tags.items():
        file.SetMetadataItem("EXIF_" + tag, text)


def photograph(case, random, folder):
    """Makes each image twice: as it is, and as it would be without any differences."""
    columns, rows, step = case.layout
    land, higher = landscape(case.ground, (SIDE + step * (rows - 1), SIDE + step * (columns - 1)), random)
    leaning = np.rint(SIDE / 2 + (np.arange(SIDE) - SIDE / 2) / 1.25).astype(int)  # outwards, as photos show what is high
    for row, column in np.ndindex(rows, columns):
        image = Image(column, row, columns, random)
        top, left = row * step, column * step
        hidden = higher[:, top + leaning[:, None], left + leaning]
        ground = np.where(np.isnan(hidden), land[:, top:top + SIDE, left:left + SIDE], hidden)
        haze, noise = case.haze(image), random.normal(0, 2, ground.shape)
        seen = (ground * (1 - haze) + 170 * haze) * case.light(image)
        if random.random() < case.clouds:
            seen += (235 - seen) * np.clip(1.2 - 2 * np.hypot(image.x - image.chance, image.y), 0, 1)
        tags = {}
        if case.hours:
            time = datetime(2024, 5, 6, 9) + timedelta(hours=case.hours(image), minutes=row, seconds=3 * column)
            tags["DateTimeOriginal"] = time.strftime("%Y:%m:%d %H:%M:%S")
        if case.tellsExposure:  # four times the light makes photos twice as bright
            tags |= {"ExposureTime": f"{np.mean(case.light(image)) ** 2 / 500:.6f}", "FNumber": "4", "ISOSpeedRatings": "100"}
        for part, pixels in ("equal/first", ground), ("seen/later" if case.isLater and image.isEast else "seen/first", seen):
            write(f"{folder}/{part}/{row}-{column}.tif", (pixels + noise).clip(1, 255), left, top, tags)


def corrected(vexa, command, images):
    """The map of these images after a command, or as they are."""
    with tempfile.TemporaryDirectory() as folder:
        shutil.copytree(images, folder, dirs_exist_ok=True)  # as builds may store statistics beside images
        mosaic, drawing = folder + "/mosaic.qmd", folder + "/map.tif"
        for part, *options in ("first",), ("later", "--new"):
            if os.path.exists(f"{folder}/{part}"):
                run(vexa, "mosaic", mosaic, f"{folder}/{part}")
                if command:
                    run(vexa, command, mosaic, *options)
        run(vexa, "copy", mosaic, drawing)
        return load(drawing).astype(float)


def squares(pixels):
    """By band and square, the pixels in it."""
    bands, rows, columns = pixels.shape[0], pixels.shape[1] // CELL, pixels.shape[2] // CELL
    parts = pixels[:, :rows * CELL, :columns * CELL].reshape(bands, rows, CELL, columns, CELL)
    return parts.swapaxes(2, 3).reshape(bands, rows * columns, CELL * CELL)


def differences(pixels, wanted):
    """How far a map is off, in percent."""
    pixels, wanted = squares(pixels), squares(wanted)
    light = (pixels.mean(-1) / wanted.mean(-1)).clip(.5, 2)  # or clouds would outweigh all else
    texture = wanted - wanted.mean(-1, keepdims=True)
    contrast = ((pixels * texture).sum(-1) / (texture ** 2).sum(-1) / light).clip(0, 2)
    brightness = light.mean(0)
    return {"level": 100 * abs(light.mean() - 1), "brightness": 100 * brightness.std() / brightness.mean(),
            "tint": 100 * abs(light / brightness - 1).mean(), "contrast": 100 * contrast.std() / contrast.mean()}


def compare(name):
    """By command and build, how far the case's map is off."""
    def off(vexa, command):
        try:
            return differences(corrected(vexa, command, folder + "/seen"), wanted)
        except SystemExit as failure:
            print(f"{name}: {failure}", file=sys.stderr)
            return dict.fromkeys(TOLERANCES, np.inf)
    with tempfile.TemporaryDirectory() as folder:
        photograph(CASES[name], np.random.default_rng(list(name.encode())), folder)
        builds = [os.path.join(build, "vexa") for build in sys.argv[1:3]]
        wanted = corrected(builds[0], None, folder + "/equal")
        return [[off(vexa, command) for vexa in builds] for command in COMMANDS]


def main():
    if len(sys.argv) < 3:
        sys.exit(__doc__)
    names = [name for name in CASES if " ".join(sys.argv[3:]) in name]
    counts = {"better": 0, "worse": 0}
    with ProcessPoolExecutor(os.cpu_count() // 2) as pool:
        for name, maps in zip(names, pool.map(compare, names)):
            for command, (before, now) in zip(COMMANDS, maps):
                for word, near, far in ("better", now, before), ("worse", before, now):
                    changes = [f"{kind} {now[kind]:.1f} % off, {before[kind]:.1f} % before"
                               for kind, tolerance in TOLERANCES.items() if far[kind] > 1.1 * near[kind] + tolerance]
                    if changes:
                        print(f"{word}: {command}, {name}: {'; '.join(changes)}", flush=True)
                        counts[word] += 1
    print(f"{len(names) * len(COMMANDS)} maps, {counts['worse']} worse, {counts['better']} better")
    sys.exit(counts["worse"] > 0)


if __name__ == "__main__":
    main()
