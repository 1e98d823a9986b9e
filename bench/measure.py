"""What the comparisons share: programs built, times and peak memory."""

import os
import subprocess
import time

BUILD = os.path.join(os.path.dirname(os.path.dirname(os.path.abspath(__file__))), "build")
VEXA = os.path.join(BUILD, "vexa")


def build(*targets):
    subprocess.run(["cmake", "--build", BUILD, "--target", *targets], check=True, stdout=subprocess.DEVNULL)


def best(work):
    """The least time of three, and what came out."""
    times = []
    for _ in range(3):
        start = time.perf_counter()
        result = work()
        times.append(time.perf_counter() - start)
    return min(times), result


def run(*command):
    """Seconds and peak megabytes of a command and all that it starts."""
    start = time.perf_counter()
    _, memory = finish(command, stderr=subprocess.STDOUT)
    return time.perf_counter() - start, memory


def run_timed(*command, **options):
    """The same of a command whose last line is the seconds it took."""
    output, memory = finish(command, **options)
    return float(output.split()[-1]), memory


def finish(command, **options):
    process = subprocess.Popen(command, stdout=subprocess.PIPE, text=True, **options)
    output = process.stdout.read()
    _, status, usage = os.wait4(process.pid, 0)
    if status:
        raise SystemExit(f"{' '.join(command)} failed:\n{output}")
    return output, usage.ru_maxrss / 1024


def text(*runs):
    return f"{sum(run[0] for run in runs):.1f} s, {max(run[1] for run in runs):,.0f} MB"
