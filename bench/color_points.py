"""Solves the block of bench_color_points by scipy, with an unknown for each place, and compares the results.

Usage: color_points.py FOLDER, after bench_color_points SIDE TERMS FOLDER. Prints the greatest difference of corrected values, in
levels of 255."""
import sys
from pathlib import Path

import numpy as np
from scipy.sparse import csr_matrix
from scipy.sparse.linalg import lsqr

folder = Path(sys.argv[1])
place, image, x, y, value = np.loadtxt(folder / "sights.txt").T
place, image = place.astype(int), image.astype(int)
colors = np.loadtxt(folder / "colors.txt", ndmin=2)
terms = colors.shape[1]
one = np.ones_like(x)
polynomial = [one, x, y, x * x, y * y, x * y, x**3, y**3, x * x * y, x * y * y]
rows = np.stack(polynomial[: {2: 1, 4: 3, 7: 6, 9: 8, 11: 10}.get(terms, terms)], axis=1)
if terms in (2, 4, 7, 9, 11):
    rows = np.hstack([rows, value[:, None]])

# A sight less its image's terms is the mean of its place and what the place shows beyond that, which shall be small, too.
sights, places, images = len(x), place.max() + 1, len(colors)
mean = np.bincount(place, value) / np.bincount(place)
at = np.arange(sights)
unknowns = images * terms
row = np.concatenate([np.repeat(at, terms), at, sights + np.arange(places), sights + places + np.arange(unknowns)])
column = np.concatenate([(image[:, None] * terms + np.arange(terms)).ravel(), unknowns + place,
                         unknowns + np.arange(places), np.arange(unknowns)])
entries = np.concatenate([rows.ravel(), one, np.ones(places), np.full(unknowns, 0.001**0.5)])
wanted = np.concatenate([value - mean[place], np.zeros(places + unknowns)])
matrix = csr_matrix((entries, (row, column)))
solved = lsqr(matrix, wanted, atol=1e-13, btol=1e-13, iter_lim=100000)[0][:unknowns].reshape(images, terms)
off = np.abs(((solved - colors)[image] * rows).sum(axis=1)).max() * 255
print(f"{images} images, {terms} terms: at most {off:.2g} levels apart")
