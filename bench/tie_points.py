#!/usr/bin/python3
"""Detection and matching of features in photos, compared with COLMAP on the same number of threads.

    bench/tie_points.py PHOTOS [THREADS]

Uses the photos of a folder, resampled to 10 megapixels. COLMAP runs first with its default number of features; ours keeps as
many. COLMAP then matches only the pairs of photos for which ours found tie points.
"""

import glob
import os
import sqlite3
import subprocess
import sys
import tempfile
import time

from measure import VEXA, build

SIZE = 4216, 2372


def timed(threads, *command):
    start = time.time()
    subprocess.run(["taskset", "-c", f"0-{threads - 1}", *map(str, command)], check=True, stdout=subprocess.DEVNULL,
                   stderr=subprocess.DEVNULL, env={**os.environ, "QT_QPA_PLATFORM": "offscreen"})
    return time.time() - start


def query(database, text):
    with sqlite3.connect(database) as connection:
        return connection.execute(text).fetchall()


def main():
    folder = os.path.abspath(sys.argv[1])
    threads = int(sys.argv[2]) if len(sys.argv) > 2 else 4
    build("vexa", "vexaraster")
    with tempfile.TemporaryDirectory() as work:
        os.chdir(work)
        os.mkdir("photos")
        for photo in sorted(glob.glob(folder + "/*.jpg")):
            subprocess.run(["gdal_translate", "-q", "-outsize", *map(str, SIZE), "-r", "cubic", "-of", "JPEG", "-co",
                            "QUALITY=92", photo, "photos/" + os.path.basename(photo)], check=True)
        photos = sorted(glob.glob("photos/*.jpg"))
        found = timed(threads, "colmap", "feature_extractor", "--database_path", "c.db", "--image_path", "photos",
                      "--SiftExtraction.use_gpu", 0, "--SiftExtraction.num_threads", threads,
                      "--SiftExtraction.max_image_size", max(SIZE))
        count, = query("c.db", "SELECT CAST(AVG(rows) AS INTEGER) FROM keypoints")[0]

        subprocess.run([VEXA, "mosaic", "City.qmd", *photos], check=True, stdout=subprocess.DEVNULL,
                       stderr=subprocess.DEVNULL)
        ours = timed(threads, VEXA, "tiepoints", "City.qmd", f"ReduceLimit={count}",
                     f"OutputNativeFeatureTable={work}/Features.gpkg/Features")
        kept, = query("Features.gpkg", "SELECT CAST(AVG(PointCount) AS INTEGER) FROM Features")[0]
        names = dict(query("City.qmd", "SELECT OBJECTID, Name FROM QMD_City_CAT"))
        tied = query("City.qmd", "SELECT DISTINCT a.ImageID, b.ImageID FROM City_TiePoints a JOIN City_TiePoints b "
                     "ON a.PointID = b.PointID AND a.ImageID < b.ImageID AND a.Status = 1")
        with open("pairs.txt", "w") as pairs:
            pairs.writelines(f"{names[a]}.jpg {names[b]}.jpg\n" for a, b in tied)
        matched = timed(threads, "colmap", "matches_importer", "--database_path", "c.db", "--match_list_path",
                        "pairs.txt", "--match_type", "pairs", "--SiftMatching.use_gpu", 0, "--SiftMatching.num_threads",
                        threads)
        print(f"{len(photos)} photos, {len(tied)} pairs, {threads} threads")
        print(f"ours:   {ours:.1f} s, {kept} features an image")
        print(f"COLMAP: {found + matched:.1f} s ({found:.1f} and {matched:.1f}), {count} features an image")
        print(f"{ours / (found + matched):.2f} of its time")


if __name__ == "__main__":
    main()
