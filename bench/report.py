#!/usr/bin/python3
"""Adjustment reports: numbers compared with numpy, exported cameras with OpenCV, and the time for five million measurements
with sums in SQLite. Usage: bench/report.py [BUILD]"""
import html.parser, json, os, sqlite3, struct, subprocess, sys, tempfile, time
import cv2
import numpy as np

build = os.path.abspath(sys.argv[1] if len(sys.argv) > 1 else "build")
folder = tempfile.mkdtemp(prefix="report_")
os.chdir(folder)


def vexa(*words):
    subprocess.run([build + "/vexa", *words], check=True, stdout=subprocess.DEVNULL)


def place(shape):  # of a point in a GeoPackage
    return struct.unpack_from("<3d", shape, 8 + [0, 32, 48, 48, 64][shape[3] >> 1 & 7] + 5)


class Page(html.parser.HTMLParser):
    """All elements end in their order, and the rows of a table are as wide as each other."""
    def __init__(self, text):
        super().__init__()
        self.open, self.tables, self.rows = [], [], 0
        self.feed(text)
        assert not self.open and self.rows > 50

    def handle_starttag(self, tag, attributes):
        if tag in ("meta", "img", "br", "link"): return
        self.open.append(tag)
        if tag == "table": self.tables.append(set())
        if tag == "tr": self.cells = 0
        if tag in ("td", "th"): self.cells += 1

    def handle_startendtag(self, tag, attributes): pass

    def handle_endtag(self, tag):
        assert self.open.pop() == tag, self.getpos()
        if tag == "tr": self.tables[-1].add(self.cells); self.rows += 1
        if tag == "table" and len(self.tables.pop()) > 1 and not self.tables: raise AssertionError(self.getpos())


subprocess.run([build + "/test_block", folder, "10"], check=True)
base = sqlite3.connect("City.qmd")

vexa("adjust", "City.qmd")
vexa("report", "City.qmd", "a.txt")
names = {name: key for key, name in base.execute("SELECT OBJECTID, Name FROM QMD_City_CAT")}
lines, cameras = open("a.txt").read().split("\n")[8:], {}
for at in range(0, len(lines) - 9, 10):
    name = lines[at].rsplit(" ", 2)[0]
    cameras[names[os.path.splitext(os.path.basename(name))[0]]] = [np.array(line.split(), float) for line in
                                                                   lines[at + 1:at + 10]]
worst = 0
for image, shape, x, y in base.execute("SELECT ImageID, Shape, V1, V2 FROM City_TiePoints WHERE ImageID > 0"):
    k1, k2, k3, radial, tangential, centre, *rotation = cameras[image]
    seen, _ = cv2.projectPoints(np.array([[place(shape)]]) - centre, cv2.Rodrigues(np.array(rotation))[0], np.zeros(3),
                                np.array([k1, k2, k3]), np.array([*radial[:2], *tangential, radial[2]]))
    worst = max(worst, np.hypot(seen[0, 0, 0] - x, seen[0, 0, 1] + y))
print(f"{len(cameras)} cameras: at most {worst:.1e} pixels from cv::projectPoints")
assert worst < 0.05

# An adjustment with errors, whose rows come in falling order.
triggers = "SELECT name FROM sqlite_master WHERE type = 'trigger' AND tbl_name LIKE 'City_Solution%'"
for (name,) in base.execute(triggers).fetchall():  # they need functions that Python's SQLite lacks
    base.execute(f'DROP TRIGGER "{name}"')
random = np.random.default_rng(1)
rows = base.execute("SELECT OBJECTID FROM City_SolutionPoints WHERE ImageID > 0").fetchall()
errors = random.normal(0, 0.6, (len(rows), 2))
base.executemany("UPDATE City_SolutionPoints SET XResidual = ?, YResidual = ?, Residual = ? WHERE OBJECTID = ?",
                 [(x, y, float(np.hypot(x, y)), row) for (x, y), (row,) in zip(errors.tolist(), rows)])
base.execute("UPDATE City_Solution SET OBJECTID = 1000 - OBJECTID, RMS = ImageID / 100.0")
base.commit()
vexa("report", "City.qmd", "a.json")
told = json.load(open("a.json"), parse_constant=lambda word: sys.exit(word + " isn't JSON"))
control = {row[0] for row in base.execute("SELECT PointID FROM City_SolutionPoints WHERE Type = 2")}
seen = np.array(base.execute("SELECT ImageID, PointID, Residual FROM City_SolutionPoints WHERE ImageID > 0 AND Status = 1")
                .fetchall())
ties = seen[~np.isin(seen[:, 1], list(control))]
rays = np.unique(ties[:, 1], return_counts=True)[1]
squares, images = np.sum(ties[:, 2]**2), len(told["AdjustedImageIDs"])
points = base.execute("SELECT count(DISTINCT PointID) FROM City_SolutionPoints WHERE ImageID = 0 AND Type = 1").fetchone()[0]
expected = {"nTiePoints": len(ties), "nSolutionPoints": np.sum(rays > 1), "dOverallRMS": np.sqrt(squares / len(ties) / 2),
            "dSigmaNaught": np.sqrt(squares / (2 * len(ties) - 3 * (points + 2 * images))),
            "nControlPoints": len(control), "nMaxNumTiePoints": np.bincount(ties[:, 0].astype(int)).max()}
for name, value in expected.items():
    assert abs(told[name] - value) <= 1e-9 * value, (name, told[name], value)
assert [fold["Fold"] for fold in told["nFolds"]][1:] == np.bincount(rays)[1:].tolist()
for image, error, count in zip(told["AdjustedImageIDs"], told["dImageRMS"], told["nEachImageTiePoints"]):
    assert error["RMS"] == image["ImageID"] / 100 and count["nTiePoints"] == np.sum(ties[:, 0] == image["ImageID"])
print(f"{len(ties)} measurements of {images} images: the same numbers as by numpy")
vexa("report", "City.qmd", "a.html")
Page(open("a.html", encoding="utf-8-sig").read())

# Five million measurements.
fields = "ImageID, Type, Status, Residual, XResidual, YResidual, Shape"
base.execute(f"""INSERT INTO City_SolutionPoints ({fields}, PointID)
    WITH RECURSIVE n(k) AS (SELECT 1 UNION ALL SELECT k + 1 FROM n WHERE k < {5000000 // len(ties)})
    SELECT {fields}, PointID + 10000 * k FROM n CROSS JOIN (SELECT * FROM City_SolutionPoints WHERE PointID NOT IN
    (SELECT PointID FROM City_SolutionPoints WHERE Type = 2))""")
base.commit()
own, others = [], []
for _ in range(3):
    start = time.time()
    groups = base.execute("SELECT PointID, count(*), sum(Residual * Residual) FROM City_SolutionPoints WHERE ImageID > 0 AND "
                          "Status = 1 GROUP BY PointID").fetchall()
    others.append(time.time() - start)
    start = time.time()
    vexa("report", "City.qmd", "a.json")
    own.append(time.time() - start)
count = sum(group[1] for group in groups)
print(f"{count} measurements: report {min(own):.2f} s, GROUP BY {min(others):.2f} s, {min(own) / min(others):.2f} times")
base.close()
subprocess.run(["rm", "-r", folder])
