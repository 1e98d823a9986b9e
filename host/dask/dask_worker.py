"""What runs in the processes of `dask worker` for `vexa --dask`: passes a command to `vexa serve`, and returns the answer.

dask_bridge.py sends this text with each command. So nothing has to be installed for the Python of the workers, whichever
it is; only `vexa` itself. All processes of a job on one machine share one `vexa serve`, which knows how much memory the
machine has. They find it by its socket, and the first one starts it.
"""
import json
import os
import shutil
import socket
import struct
import subprocess
import threading

from distributed import get_worker

# Whether this process has begun a command or dropped it, by its key. Kept elsewhere, since each call runs this text anew.
fates = vars(threading).setdefault("fates_of_vexa_commands", {})


def connect(job):
    """Returns a connection to the job's `vexa serve` on this machine, or None if there is none."""
    connection = socket.socket(socket.AF_UNIX)
    try:
        connection.connect("\0" + job["socket"])
    except ConnectionRefusedError:
        connection.close()
        return None
    owner = struct.unpack("3i", connection.getsockopt(socket.SOL_SOCKET, socket.SO_PEERCRED, 12))[1]
    if owner != os.geteuid():
        raise PermissionError("another user has taken the place of vexa serve")
    return connection


def start(job):
    """Starts `vexa serve`. Returns why this machine can't be used; empty if it can."""
    program = job["program"] if os.path.exists(job["program"]) else shutil.which("vexa")
    if not program:
        return "vexa isn't installed there"
    # The GDAL of vexa needs the settings of the caller, and not those for the GDAL of this Python.
    settings = {name: value for name, value in os.environ.items() if not name.startswith(tuple(job["prefixes"]))}
    settings.update(job["settings"])
    try:
        version = subprocess.run([program, "--version"], env=settings, stdout=subprocess.PIPE, text=True).stdout.strip()
    except OSError as problem:
        return f"{program} can't be started: {problem.strerror}"
    if version != job["version"]:
        return f"it has {version or 'a vexa that fails'}, and this is {job['version'].split()[-1]}"
    if not os.path.isdir(job["folder"]):
        return f"it doesn't have the folder {job['folder']}"
    server = subprocess.Popen([program, "serve", job["socket"], *job["needs"]], cwd=job["folder"], env=settings,
                              stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, text=True)
    threading.Thread(target=server.wait, daemon=True).start()  # or it would stay as a zombie
    with server.stdout:
        return (server.stdout.readline() or "vexa serve fails there").strip()


def run(job, command, key):
    """Returns the answer; nothing for a dropped command. If this machine can't be used, the answer is a list of this worker,
    the machine's name and the reason."""
    if fates.setdefault(key, "begun") == "dropped":
        return b""
    try:
        return answer_to(command, json.loads(job))
    finally:
        del fates[key]


def drop(job, keys):
    """Returns which of these commands this process has begun. It won't begin the others any more."""
    return [key for key in keys.split() if fates.setdefault(key, "dropped") == "begun"]


def answer_to(command, job):
    while not (connection := connect(job)):
        if trouble := start(job):
            return [get_worker().address, socket.gethostname(), trouble]
    with connection:
        connection.sendall(command)
        connection.shutdown(socket.SHUT_WR)
        answer = bytearray()
        while part := connection.recv(1 << 20):
            answer += part
    if not answer:
        raise ConnectionError("vexa serve ended before it had an answer")  # Dask tries the command again
    return bytes(answer)


def end(job):
    """Tells vexa serve to end, and returns whether it had done so before. From then on, its name is taken: a command that was
    just about to start another server for this job would work on for nobody."""
    job = json.loads(job)
    if connection := connect(job):
        connection.close()
        return False
    keeper = socket.socket(socket.AF_UNIX)
    try:
        keeper.bind("\0" + job["socket"])
    except OSError:  # another server was faster
        keeper.close()
        return False
    keeper.listen()
    threading.Thread(target=turn_away, args=[keeper], daemon=True).start()
    return True


def turn_away(keeper):
    keeper.settimeout(60)  # seconds without a visitor
    with keeper:
        try:
            while True:
                keeper.accept()[0].close()
        except OSError:
            pass
