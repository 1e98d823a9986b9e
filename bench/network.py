#!/usr/bin/python3
"""Image networks (structure from motion) from given tracks, compared with COLMAP on one thread.

    bench/network.py [STRIPS]

Uses a simulated flight of 10 strips with 20 images each, 100,000 observations and errors of 0.3 pixels. Some 5 images show each
point. In a second flight, of 4 strips, some 30 do, and one observation in ten is wrong, as in trees and water. The printed distances
remain after a similarity transform.
"""

import os
import sqlite3
import subprocess
import sys
import tempfile

import numpy as np

from measure import BUILD, build, run

PAIRS = 2147483647


def blob(values, kind):
    return np.ascontiguousarray(values, kind).tobytes()


def similarity(a, b):
    """The distances that are left when a is moved onto b."""
    p, q = a - a.mean(0), b - b.mean(0)
    u, s, v = np.linalg.svd(q.T @ p)
    d = np.diag([1, 1, np.sign(np.linalg.det(u @ v))])
    return np.linalg.norm((s * np.diag(d)).sum() / (p ** 2).sum() * p @ (u @ d @ v).T - q, axis=1)


def colmap(command, *arguments):
    return run("colmap", command, *map(str, arguments)).seconds


def map_by_colmap(database):
    os.makedirs("model", exist_ok=True)
    seconds = colmap("mapper", "--database_path", database, "--image_path", ".", "--output_path", "model",
                     "--Mapper.num_threads", 1, "--Mapper.ba_refine_focal_length", 0,
                     "--Mapper.ba_refine_extra_params", 0, "--Mapper.multiple_models", 0)
    colmap("model_converter", "--input_path", "model/0", "--output_path", "model", "--output_type", "TXT")
    centres = {}
    lines = [line for line in open("model/images.txt") if not line.startswith("#")]
    for line in lines[::2]:
        _, w, x, y, z, *shift, _, name = line.split()
        w, x, y, z = map(float, (w, x, y, z))
        turn = np.array([[1 - 2 * (y * y + z * z), 2 * (x * y - w * z), 2 * (x * z + w * y)],
                         [2 * (x * y + w * z), 1 - 2 * (x * x + z * z), 2 * (y * z - w * x)],
                         [2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)]])
        centres[name] = -turn.T @ np.array(shift, float)
    return seconds, centres


def map_by_engine(camera, names, sights):
    points = 1 + int(sights[:, 1].max())
    text = " ".join(map(str, camera)) + f" {len(names)} {points} {len(sights)}\n"
    text += "\n".join("%d %d %.6f %.6f" % tuple(sight) for sight in sights)
    lines = subprocess.run([f"{BUILD}/bench_network"], input=text, capture_output=True, text=True, check=True).stdout.split("\n")
    centres = {names[int(line.split()[0])]: np.array(line.split()[1:], float) for line in lines[1:] if line}
    return float(lines[0]), centres


def tell(what, engine, other, truth):
    def off(centres):
        both = sorted(set(centres) & set(truth))
        return similarity(np.array([centres[name] for name in both]), np.array([truth[name] for name in both]))
    print(f"| {what} | {len(engine[1])} in {engine[0]:.1f} s | {len(other[1])} in {other[0]:.1f} s | {engine[0] / other[0]:.2f} "
          f"| {off(engine[1]).max():.3f} m | {off(other[1]).max():.3f} m |", flush=True)


def fly(what, strips, frames, step, density, wrong):
    """Strips of so many frames, `step` metres apart, with `density` points for each strip and a share of wrong observations."""
    random = np.random.default_rng(5)
    f, size, height = 2000.0, (3000, 2250), 100.0
    centres, turns = [], []
    for strip in range(strips):
        for frame in range(frames):
            centres.append([strip * 55, (frame if strip % 2 == 0 else frames - 1 - frame) * step, height] + random.normal(0, 1.5, 3))
            a, b, c = random.normal(0, 0.03, 3) + [0, 0, np.pi / 2 * (1 if strip % 2 == 0 else -1)]
            rx = np.array([[1, 0, 0], [0, np.cos(a), np.sin(a)], [0, -np.sin(a), np.cos(a)]])
            ry = np.array([[np.cos(b), 0, -np.sin(b)], [0, 1, 0], [np.sin(b), 0, np.cos(b)]])
            rz = np.array([[np.cos(c), np.sin(c), 0], [-np.sin(c), np.cos(c), 0], [0, 0, 1]])
            turns.append(np.diag([1, -1, -1]) @ rx @ ry @ rz)
    ground = random.uniform([-80, -70, 0], [strips * 55 + 25, frames * step + 45, 1], (density * strips, 3))
    ground[:, 2] = 8 * np.sin(ground[:, 0] / 40) * np.cos(ground[:, 1] / 55)
    sights = []
    for i, (centre, turn) in enumerate(zip(centres, turns)):
        p = (ground - centre) @ turn.T
        pixel = f * p[:, :2] / p[:, 2:] + np.array(size) / 2
        seen = np.flatnonzero(((pixel > 0) & (pixel < size)).all(1))
        sights.append(np.column_stack([np.full(len(seen), i), seen, pixel[seen] + random.normal(0, 0.3, (len(seen), 2))]))
    sights = np.concatenate(sights)
    isWrong = random.random(len(sights)) < wrong
    sights[isWrong, 2:] += random.normal(0, 8, (isWrong.sum(), 2))
    names = ["%03d.jpg" % i for i in range(len(centres))]
    colmap("database_creator", "--database_path", "flight.db")
    with sqlite3.connect("flight.db") as base:
        base.execute("INSERT INTO cameras VALUES (1, 0, ?, ?, ?, 1)", (*size, blob([f, size[0] / 2, size[1] / 2], float)))
        features = []
        for i, name in enumerate(names):
            mine = sights[sights[:, 0] == i]
            features.append({int(point): place for place, point in enumerate(mine[:, 1])})
            base.execute("INSERT INTO images (image_id, name, camera_id) VALUES (?, ?, 1)", (i + 1, name))
            base.execute("INSERT INTO keypoints VALUES (?, ?, 2, ?)", (i + 1, len(mine), blob(mine[:, 2:], np.float32)))
        for i in range(len(names)):
            for k in range(i + 1, len(names)):
                both = sorted(set(features[i]) & set(features[k]))
                if len(both) < 15:
                    continue
                match = blob([(features[i][point], features[k][point]) for point in both], np.uint32)
                pair = PAIRS * (i + 1) + k + 1
                base.execute("INSERT INTO matches VALUES (?, ?, 2, ?)", (pair, len(both), match))
                none = blob(np.eye(3), float)
                base.execute("INSERT INTO two_view_geometries VALUES (?, ?, 2, ?, 2, ?, ?, ?, ?, ?)",
                             (pair, len(both), match, none, none, none, blob([1, 0, 0, 0], float), blob([0, 0, 0], float)))
    engine = map_by_engine([f, size[0] / 2, size[1] / 2, 0, 0, 0, 0], names, sights)
    tell(f"{what}, {len(sights):,} sights", engine, map_by_colmap("flight.db"), dict(zip(names, np.array(centres))))


if __name__ == "__main__":
    build("bench_network")
    print("| images | engine | COLMAP | ratio | engine off by | COLMAP off by |\n|---|---|---|---|---|---|")
    strips = int(sys.argv[1]) if len(sys.argv) > 1 else 10
    for what in ("flight", strips, 20, 25, 1220, 0), ("dense flight", 4, 40, 5, 1500, 0.1):
        with tempfile.TemporaryDirectory() as scratch:
            os.chdir(scratch)
            fly(*what)
            os.chdir("/")
