#!/usr/bin/python3
"""Which flights does a change of tuned constants place better or worse?

    bench/flights.py BEFORE NOW [WORD]

BEFORE and NOW are build folders. Their adjustment engines get the same simulated photos of known ground, whose cameras record
their places and angles as well as real ones do, or much worse. Then their `vexa` makes surfaces of photos that are drawn.
Prints what is clearly better or worse, and fails if anything is worse. With WORD, only flights with it in their names are tried.
"""

import json
import os
import subprocess
import sys
import tempfile
from concurrent.futures import ProcessPoolExecutor
from functools import partial

import numpy as np
from osgeo import gdal

gdal.UseExceptions()
TRIES = 5
CLEAR = 1.25  # ratio of errors; a little more noise in the same photos changes them by less
EXACT = 0.02  # metres; smaller errors count as equal
LOST = 30  # metres by which a photo without a place counts as wrong, and each photo of a flight that ends with an error

SIZE, FOCAL = np.array([1200, 900]), 1000  # of photos, in pixels
CORNER = np.array([500000, 1000, 0])  # where x and y are 0 on the map, whose degrees are simple there
DEGREE = np.array([111275, 110530])  # metres


def hills(x, y):
    return 300 + 8 * np.sin(x / 60) * np.cos(y / 50) + 3 * np.sin(x / 25 + 1) * np.sin(y / 30)


def plain(x, y):
    return 300 + 0.3 * np.sin(x / 9) * np.cos(y / 8)


def slope(x, y):
    return 300 + 0.45 * x + 2 * np.sin(x / 15) * np.cos(y / 17)


def terraces(x, y):
    return 300 + 2 * np.floor(x / 15 + np.sin(y / 20))


def village(x, y):
    return hills(x, y) + 6 * ((x % 30 < 12) & (y % 40 < 16))


def camera(heading, ahead=0):
    """The axes of a photo: to its right, to its top and backwards. It looks down, or by some degrees ahead."""
    (s, sa), (c, ca) = np.sin(np.radians([heading, ahead])), np.cos(np.radians([heading, ahead]))
    return np.array([[c, -s, 0], [s * ca, c * ca, sa], [-s * sa, -c * sa, ca]])


def shaken(random, look, degrees):
    x, y, z = np.radians(random.normal(0, degrees, 3))
    u, _, v = np.linalg.svd(look @ [[1, -z, y], [z, 1, -x], [-y, x, 1]])
    return u @ v


def strips(count, photos, height=120, step=25, ahead=0, aside=0, turns=True, ground=plain, east=0):
    """Strips to the north and back, at one height above the ground. `aside` is the heading of the camera in the drone."""
    flight = []
    for strip in range(count):
        isBack = strip % 2
        for photo in range(photos):
            x, y = (strip - (count - 1) / 2) * height / 3, (photo - (photos - 1) / 2) * step * (-1 if isBack else 1)
            flight.append(([x + east, y, ground(x, y) + height], camera(180 * (isBack and turns) + aside, ahead)))
    return flight


def circle(photos, part=1):
    """Around a place that all photos show."""
    return [([60 * np.sin(a), 60 * np.cos(a), 350], camera(np.degrees(a) + 180, 50))
            for a in np.arange(photos) / photos * 2 * np.pi * part]


def describe(random, flight=strips(4, 8), ground=hills, off=lambda i: 0, exact=1, accuracy=-1, angles=True, compass=0,
             mount=0, focal=1, lens=0, middle=0, points=40, wrong=0.02, controls=0, survey=lambda i: 0, rough=0.02):
    """What the engine is told of a flight, and where its points truly are.

    Recorded places scatter by `exact` metres, and that of photo i is wrong by `off(i)`; so do control points, by `rough` and
    `survey(i)`. `mount` and `compass` turn the recorded angles, `focal` is a factor for the recorded focal length.
    """
    places = np.array([place for place, _ in flight], float)
    looks = np.array([shaken(random, look, 0.8) for _, look in flight])
    count = points * len(flight)
    of = random.integers(len(flight), size=count)  # a photo that shows the point; others may show it, too
    rays = np.c_[random.uniform(-0.5, 0.5, (count, 2)) * SIZE / FOCAL, -np.ones(count)]
    rays = np.einsum("ni,nij->nj", rays, looks[of])
    truth = places[of]
    for _ in range(30):
        truth = places[of] + rays * ((ground(*truth[:, :2].T) - places[of, 2]) / rays[:, 2])[:, None]

    sights = []
    for place, look in zip(places, looks):
        x, y, z = look @ (truth - place).T
        x, y = x / -z, y / -z
        pixels = FOCAL * (1 + lens * (x * x + y * y)) * np.array([x, y]) + middle + random.normal(0, 0.4, (2, count))
        pixels += (random.random(count) < wrong) * random.normal(0, 30, (2, count))
        isSeen = (z < 0) & (np.hypot(x, y) < 1) & (abs(pixels.T) < SIZE / 2).all(1)
        sights.append({int(i): pixels[:, i] for i in np.flatnonzero(isSeen)})
    seenBy = np.bincount([i for sight in sights for i in sight], minlength=count)

    images = []
    for i, (place, look, sight) in enumerate(zip(places, looks, sights)):
        right, top, back = shaken(random, camera(0, mount) @ look @ camera(compass), 1) if angles else np.eye(3)
        images.append({"imageId": i, "XF": {
            "type": "Frame", "cameraId": "1", "affine": [0, 1, 0, 0, 0, 1], "rotation": 1, "polarity": -1, "averageZ": 300,
            "perspectiveCenter": list(place + random.normal(0, exact, 3) + off(i) + CORNER), "APrioriAccuracyXYZ": accuracy,
            "omega": np.degrees(np.arctan2(-back[1], back[2])), "phi": np.degrees(np.arcsin(back[0])),
            "kappa": np.degrees(np.arctan2(-top[0], right[0]))},
            "tiepoints": [{"pointId": point, "x": x, "y": y} for point, (x, y) in sight.items() if seenBy[point] > 1]})
    surveyed = []
    for i in range(controls):  # each far from the others
        distances = np.linalg.norm(truth[:, None] - truth[surveyed or [0]], axis=2).min(1)
        surveyed.append(int(np.argmax(distances * (seenBy > 2))))
    known = [truth[point] + CORNER + random.normal(0, rough, 3) + survey(i) for i, point in enumerate(surveyed)]
    return {"adjustmentType": "Frame", "options": {"CalibrateF": "1", "CalibratePP": "1", "CalibrateK": "1"}, "images": images,
            "cameras": [{"cameraId": "1", "focalLength": FOCAL * focal, "principalPoint": [0, 0]}],
            "GCPs": [{"pointId": point, "type": 2, "x": x, "y": y, "z": z, "ds": 0.02, "dz": 0.03}
                     for point, (x, y, z) in zip(surveyed, known)],
            "srs": {"code": 32633, "unit": "Meter"}}, truth


def error_of_flight(build, folder, description, truth):
    """How far the ground in a photo lies from the truth, on average."""
    path, solution = os.path.join(folder, "flight.bai"), os.path.join(folder, "flight.bao")
    with open(path, "w") as file:
        json.dump(description, file)
    if subprocess.run([os.path.join(build, "vexaengine"), path, solution], stderr=subprocess.DEVNULL).returncode:
        return LOST
    with open(solution) as file:
        answer = json.load(file)
    if answer["errors"]:
        return LOST
    distances = np.full(len(truth), LOST, float)
    for point in answer["gps"]:
        if point["status"]:
            place = np.array([point["x"], point["y"], point["z"]]) - CORNER
            distances[point["pointId"]] = np.linalg.norm(place - truth[point["pointId"]])
    return np.mean([LOST if result["RMS"] > 900 else np.median(distances[[point["pointId"] for point in image["tiepoints"]]])
                    for image, result in zip(description["images"], answer["adjustments"])])


def draw(random, shape):
    """Photos as pixels and metadata. What the highest level below the surface shows is seen."""
    colors = sum(np.kron(random.integers(0, 50, (2048 >> k, 2048 >> k)), np.ones((1 << k, 1 << k), int)) for k in range(5))
    x, y = np.meshgrid(np.arange(600) - 299.5, 224.5 - np.arange(450))
    photos = []
    for place, look in strips(3, 5, height=100, step=20):
        place, look = place + random.normal(0, 0.5, 3), shaken(random, look, 1)
        rays = np.tensordot(look.T, [x / 500, y / 500, -np.ones_like(x)], 1)
        ground = np.zeros((2, *x.shape))
        for level in np.arange(285, 325, 0.5):
            at = place[:2, None, None] + rays[:2] * (level - place[2]) / rays[2]
            ground = np.where(shape(*at) >= level, at, ground)
        column, row = (4 * ground).astype(int) % 2048
        longitude, latitude = (place + CORNER - (500000, 0, 0))[:2] / DEGREE + (15, 0)
        photos.append((colors[row, column], {
            "EXIF_GPSLongitude": f"({longitude:.9f})", "EXIF_GPSLatitude": f"({latitude:.9f})",
            "EXIF_GPSAltitude": f"({place[2]:.2f})", "EXIF_GPSImgDirection": f"({180 * (look[0, 0] < 0)})",
            "EXIF_FocalLengthIn35mmFilm": "(30)"}))
    return photos


def error_of_surface(build, folder, photos, ground, steps):
    """How far heights lie from the truth, after those of all photos together."""
    for number, (pixels, metadata) in enumerate(photos):
        file = gdal.GetDriverByName("GTiff").Create(os.path.join(folder, f"{number}.tif"), *pixels.shape[::-1], 1)
        file.GetRasterBand(1).WriteArray(pixels)
        file.SetMetadata(metadata)
        file = None
    for command in "mosaic a.qmd .", "tiepoints a.qmd", "adjust a.qmd", *steps:
        if subprocess.run([os.path.join(build, "vexa"), *command.split()], cwd=folder, capture_output=True).returncode:
            return LOST
    surface = gdal.Open(os.path.join(folder, "made.tif"))
    left, cell, _, top, _, _ = surface.GetGeoTransform()
    row, column = np.indices((surface.RasterYSize, surface.RasterXSize)) + 0.5
    x, y = left + cell * column - CORNER[0], top - cell * row - CORNER[1]
    off = (surface.ReadAsArray() - ground(x, y))[(abs(x) < 50) & (abs(y) < 50)]
    return abs(off - np.median(off)).mean()


FLIGHTS = {  # what `describe` is told
    "block": {},
    "block without angles": dict(angles=False),
    "wide-angle lens": dict(lens=-0.12, focal=1.03),
    "principal point beside the middle": dict(ground=plain, middle=9),
    "focal length 25 % too long": dict(focal=1.25),
    "8 photos, focal length 25 % too long": dict(flight=strips(2, 4), focal=1.25),
    "line": dict(flight=strips(1, 12)),
    "line without angles": dict(flight=strips(1, 12), angles=False),
    "line along a slope": dict(flight=strips(1, 12, ground=slope), ground=slope),
    "line that looks aside, one place wrong": dict(flight=strips(1, 12, ahead=30, aside=90), off=lambda i: 60 * (i == 0)),
    "low line that looks ahead": dict(flight=strips(1, 20, 62, 8, ahead=15), ground=plain, angles=False),
    "low lines that look ahead, and a distant site": dict(
        flight=strips(2, 15, 62, 8, ahead=15, turns=False) + strips(3, 10, 45, 6, east=3000), ground=plain, angles=False),
    "oblique": dict(flight=strips(4, 8, ahead=30)),
    "oblique without angles": dict(flight=strips(4, 8, ahead=20), angles=False),
    "oblique without angles, one heading": dict(flight=strips(4, 8, ahead=12, turns=False), ground=plain, angles=False),
    "10 oblique photos without angles": dict(flight=strips(2, 5, ahead=14, turns=False), ground=plain, angles=False),
    "circle": dict(flight=circle(24)),
    "part of a circle, without angles": dict(flight=circle(16, 0.4), angles=False),
    "slope": dict(flight=strips(4, 8, 180), ground=slope),
    "slope without angles": dict(flight=strips(4, 8, ground=slope), ground=slope, angles=False),
    "heights that drift by 10 m, without angles": dict(off=lambda i: (0, 0, i / 3 - 5), angles=False),
    "heights that drift by 30 m": dict(off=lambda i: (0, 0, i - 16)),
    "heights that drift by 100 m": dict(off=lambda i: (0, 0, 3 * i - 48)),
    "heights that drift by 100 m, one heading": dict(flight=strips(4, 8, turns=False), off=lambda i: (0, 0, 3 * i - 48)),
    "heights that drift by 100 m, without angles": dict(off=lambda i: (0, 0, 3 * i - 48), angles=False),
    "second flight 20 m higher": dict(flight=strips(8, 8), off=lambda i: (0, 0, 10 if i > 31 else -10)),
    "second flight 20 m higher, without angles": dict(
        flight=strips(8, 8), off=lambda i: (0, 0, 10 if i > 31 else -10), angles=False),
    "one place wrong": dict(off=lambda i: 60 * (i == 9)),
    "first places wrong": dict(off=lambda i: (200 * (i < 5), 0, 0)),
    "half of the places wrong": dict(off=lambda i: i % 2 * 40 * np.array([np.sin(i * i), np.cos(i * i), 0])),
    "exact places": dict(exact=0.03, accuracy=0.05),
    "exact places without accuracies": dict(exact=0.03),
    "places from a map, 5 control points": dict(exact=60, controls=5),
    "few tie points": dict(points=8),
    "few tie points without angles": dict(points=8, angles=False),
    "one tie point in five wrong": dict(wrong=0.2),
    "one tie point in five wrong, over a plain": dict(wrong=0.2, ground=plain),
    "dense, one tie point in eight wrong": dict(flight=strips(2, 20, step=6), wrong=0.12),
    "two heights": dict(flight=strips(3, 6, 600, 150) + strips(4, 8, 60, 12)),
    "compass wrong by 20 degrees": dict(compass=20),
    "compass wrong by 180 degrees": dict(compass=180),
    "camera mounted aslant": dict(mount=5),
    "one control point": dict(controls=1),
    "one wrong control point": dict(controls=1, survey=lambda i: (25, 0, 0)),
    "3 control points, one wrong": dict(controls=3, survey=lambda i: 20 * (i == 0)),
    "5 control points, one wrong": dict(controls=5, survey=lambda i: (0, 0, 15 * (i == 0))),
    "5 control points, photos 45 m higher": dict(controls=5, off=lambda i: (0, 0, 45)),
    "4 rough control points": dict(controls=4, rough=5),
    "control points of another zone": dict(controls=5, survey=lambda i: (400000, 0, 0)),
}
TIES = ["surface a.qmd made.tif cellsize=1"]
DENSE = ["scene a.qmd clouds", "surface clouds made.tif cellsize=1"]
SURFACES = {  # the ground, what photos show, and how the surface is made
    "surface below a village": (hills, village, TIES),
    "surface of terraces": (terraces, terraces, TIES),
    "surface of a plain": (plain, plain, TIES),
    "dense surface of a village": (village, village, DENSE),
}


def errors(name, seed, builds):
    """Those of both builds for the same photos."""
    random = np.random.default_rng(seed)
    if name in FLIGHTS:
        description, truth = describe(random, **FLIGHTS[name])
        error = partial(error_of_flight, description=description, truth=truth)
    else:
        ground, shape, steps = SURFACES[name]
        error = partial(error_of_surface, photos=draw(random, shape), ground=ground, steps=steps)
    found = []
    for build in builds:
        with tempfile.TemporaryDirectory() as folder:
            found.append(max(error(build, folder), EXACT))
    return found


def main():
    if len(sys.argv) < 3:
        sys.exit(__doc__)
    builds, word = [os.path.abspath(build) for build in sys.argv[1:3]], " ".join(sys.argv[3:])
    names = [name for name in (*FLIGHTS, *SURFACES) if word in name]
    verdicts = {"better": 0, "worse": 0}
    with ProcessPoolExecutor() as pool:
        tries = {name: [pool.submit(errors, name, seed, builds) for seed in range(TRIES)] for name in names}
        for name, results in tries.items():
            before, now = np.exp(np.mean(np.log([result.result() for result in results]), axis=0))
            if max(before, now) > CLEAR * min(before, now):
                verdict = "worse" if now > before else "better"
                verdicts[verdict] += 1
                print(f"{verdict}: {name}, {now:.2f} m off, was {before:.2f} m", flush=True)
    print(f"{len(names)} flights: {verdicts['better']} better, {verdicts['worse']} worse")
    sys.exit(verdicts["worse"] > 0)


if __name__ == "__main__":
    main()
