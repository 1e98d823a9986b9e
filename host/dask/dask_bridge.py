"""Runs commands on the workers of a Dask scheduler. `vexa --dask` starts this program as

    dask_bridge.py ADDRESS PROGRAM VERSION NEED...

and talks to it over its standard input, which is a socket. Each message is a number, a kind and a length, and then so many
bytes. The program ends when vexa closes the socket.
"""
import asyncio
import functools
import io
import json
import logging
import os
import socket
import struct
import sys
import time
import uuid
import warnings

HEADER = struct.Struct("=IIQ")
RUN, CANCEL, GIVE_BACK = range(3)  # messages of vexa, with the number of the command, or how many to give back
ANSWER, LOST, COUNT, NOTE, FAILURE = range(5)  # messages to vexa; the first two with the number of the command


def fail(reason):
    os.write(0, HEADER.pack(0, FAILURE, len(reason.encode())) + reason.encode())
    sys.exit(1)


try:
    import distributed
except ImportError:
    system = "/usr/bin/python3"  # the first Python on PATH may be another one, without Dask
    if sys.prefix != "/usr" and os.path.exists(system):
        os.execv(system, [system, *sys.argv])
    fail("Dask isn't installed here. Debian has it in the package python3-distributed")

END_WITHIN = 3  # seconds, also if a machine doesn't answer
CONNECTS_WITHIN = 10  # seconds
SCHEDULER_ANSWERS_WITHIN = 30  # seconds, also if it is busy
BEGINS_WITHIN = 1  # seconds, if a worker has time
# The settings of GDAL and vexa that workers take over.
PREFIXES = ("AWS_", "AZURE_", "CPL_", "GDAL_", "GOOGLE_", "GS_", "OGR_", "OSR_", "OSS_", "PROJ_", "SWIFT_", "VEXA_", "VSI")


def host_of(worker):
    return worker.split("://")[-1].rsplit(":", 1)[0].strip("[]")


@functools.cache
def is_here(worker):
    """Whether a worker's address belongs to this machine: no other one can be bound."""
    try:
        with socket.socket(socket.AF_INET6 if ":" in host_of(worker) else socket.AF_INET) as trial:
            trial.bind((host_of(worker), 0))
        return True
    except OSError:
        return False


def folder():
    """The working folder as the shell calls it: other machines may not have the links that lead to it."""
    name = os.environ.get("PWD", "")
    return name if os.path.isabs(name) and os.path.exists(name) and os.path.samefile(name, ".") else os.getcwd()


def new_name():
    return "vexa-" + uuid.uuid4().hex


class Bridge:
    def __init__(self, client, writer, program, version, *needs):
        self.client = client
        self.writer = writer
        with open(os.path.join(os.path.dirname(os.path.abspath(__file__)), "dask_worker.py")) as half:
            self.half = half.read()
        self.job = {"socket": new_name(), "program": program, "version": version, "needs": needs,
                    "folder": folder(), "prefixes": PREFIXES,
                    "settings": {name: value for name, value in os.environ.items() if name.startswith(PREFIXES)}}
        self.threads = {}  # of all workers, by their addresses
        self.answered = 0  # commands
        self.refused = set()  # hosts that can't be used
        self.running = {}  # the future of each command, and the workers that may run it, by the command's number
        self.waiting = {}  # since when the workers have the commands that may not have begun, by the future's key
        self.giving_back = None
        self.ending = None
        self.has_begun = False  # whether machines may be at work since the last end

    def send(self, number, kind, content=b""):
        self.writer.write(HEADER.pack(number, kind, len(content)) + content)

    def workers(self):
        """Those that get commands. vexa uses the cores of this machine itself, so its workers count only if there are no
        others."""
        usable = [worker for worker in self.threads if host_of(worker) not in self.refused]
        return [worker for worker in usable if not is_here(worker)] or usable

    def tell_count(self):
        """Tells how many commands may be under way. Some clusters only grow when there is a queue. At the end of a job, a
        queue lets vexa's own workers wait, so it grows with the job."""
        count = sum(self.threads[worker] for worker in self.workers())
        self.send(0, COUNT, struct.pack("=I", min(count + (count + 3) // 4 + self.answered // 10, 8 * count)))

    def call(self, function, **values):
        """The arguments for a call of a function in dask_worker.py. Workers may log them, but not what a BytesIO has."""
        values = {"job": json.dumps(self.job).encode(), **values}
        return eval, f"exec(half) or {function}({', '.join(name + '.read()' for name in values)})", {
            "half": self.half, **{name: io.BytesIO(value) for name, value in values.items()}}

    async def run(self, number, command):
        """Sends a command to any worker, and its answer to vexa. If there is none, vexa runs the command itself."""
        answer = None
        while not isinstance(answer, bytes) and not self.ending and (workers := self.workers()):
            self.has_begun = True
            # Without a need, no worker is named: others may join before the command begins.
            chosen = workers if len(workers) < len(self.threads) else None
            # Dask tries a command again whose worker is lost or raises.
            key = new_name()
            future = self.client.submit(*self.call("run", command=command, key=key.encode()), key=key, pure=False,
                                        retries=3, workers=chosen)
            self.running[number] = future, chosen
            self.waiting[key] = time.monotonic()
            try:
                answer = await future
            except (Exception, asyncio.CancelledError):
                break
            finally:
                del self.running[number]
                self.waiting.pop(key, None)
            if isinstance(answer, list):
                self.refuse(*answer)
        if self.ending:
            await self.ending
        if isinstance(answer, bytes):
            self.answered += 1
            self.send(number, ANSWER, answer)
        else:
            self.send(number, LOST)

    def refuse(self, worker, machine, reason):
        if host_of(worker) not in self.refused:
            self.refused.add(host_of(worker))
            self.send(0, NOTE, f"{machine} isn't used: {reason}".encode())
            self.tell_count()

    async def look(self):
        """Looks which workers there are. Raises if the scheduler doesn't answer."""
        former = self.threads
        self.threads = dict(await asyncio.wait_for(self.client.nthreads(), SCHEDULER_ANSWERS_WITHIN))
        if former.keys() - self.threads.keys():  # the commands of a lost worker have to begin anew
            self.waiting = {future.key: time.monotonic() for future, _ in self.running.values()}
        self.tell_count()
        # If all workers that may run a command are gone, Dask would wait for their return.
        lost = [future for future, chosen in self.running.values() if self.threads.keys().isdisjoint(chosen or self.threads)]
        if lost:
            await self.client.cancel(lost)

    async def give_back(self, count):
        """Leaves commands to vexa that no worker has begun."""
        keys = [key for key, since in self.waiting.items() if time.monotonic() - since > BEGINS_WITHIN][-count:]
        if not keys:
            return
        try:
            begun = await self.client.run(*self.call("drop", keys=" ".join(keys).encode()))
        except Exception:
            return await asyncio.sleep(1)  # a machine doesn't answer, which may be at work on them
        await asyncio.sleep(0.1)  # for answers on their way
        for key in keys:
            self.waiting.pop(key, None)
        dropped = {key.encode() for key in keys}.difference(*begun.values())
        await self.client.cancel([future for future, _ in self.running.values() if future.key.encode() in dropped])

    async def greet(self):
        """Gives the scheduler a first task. One of another version drops it; some clusters start a worker for it."""
        self.greeting = self.client.submit(len, "", pure=False)
        try:
            await asyncio.wait_for(self.greeting, 0.5)
        except asyncio.TimeoutError:
            pass  # no worker has time yet
        except (Exception, asyncio.CancelledError):
            scheduler = (await self.client.get_versions())["scheduler"]["packages"]["distributed"]
            fail(f"the Dask scheduler has version {scheduler}, which doesn't work with the one here, "
                 f"{distributed.__version__}")

    async def watch(self):
        while True:
            await asyncio.sleep(1)
            await self.look()

    async def listen(self, reader):
        tasks = set()
        while header := await reader.read(HEADER.size):
            header += await reader.readexactly(HEADER.size - len(header))
            number, kind, length = HEADER.unpack(header)
            if kind == RUN:
                tasks.add(task := asyncio.create_task(self.run(number, await reader.readexactly(length))))
                task.add_done_callback(tasks.discard)
            elif kind == GIVE_BACK:
                if not self.giving_back or self.giving_back.done():
                    self.giving_back = asyncio.create_task(self.give_back(number))
            elif not self.ending:
                self.ending = asyncio.create_task(self.end())

    async def end(self):
        """Ends all commands, and returns when no machine works on one any more; but soon, also if a machine is lost."""
        async def end_on(worker):
            while not (await self.client.run(*self.call("end"), workers=[worker])).get(worker, True):
                await asyncio.sleep(0.05)

        async def end_everywhere():
            await self.client.cancel([future for future, _ in self.running.values()])
            one_each = {host_of(worker): worker for worker in self.threads}
            await asyncio.gather(*map(end_on, one_each.values()), return_exceptions=True)

        try:
            if self.has_begun:
                await asyncio.wait_for(end_everywhere(), END_WITHIN)
        except Exception:
            pass  # what a lost machine still does has no effect
        finally:
            self.has_begun = False
            self.job["socket"] = new_name()  # the old one stays taken
            self.ending = None


async def main(address, *arguments):
    reader, writer = await asyncio.open_connection(sock=socket.socket(fileno=0))
    client = distributed.Client(address, asynchronous=True, timeout=CONNECTS_WITHIN, set_as_default=False)
    connecting = asyncio.ensure_future(client)
    closing = asyncio.create_task(reader.read(1))  # vexa sends nothing before it has heard of the workers
    # The client waits for ever if there is no scheduler behind the port, but the web page of one.
    await asyncio.wait({connecting, closing}, timeout=2 * CONNECTS_WITHIN, return_when=asyncio.FIRST_COMPLETED)
    if closing.done():
        os._exit(0)
    closing.cancel()
    try:
        bridge = Bridge(await asyncio.wait_for(connecting, 0), writer, *arguments)
        await bridge.greet()
        await bridge.look()
    except ValueError as problem:
        fail(f"{address} is no address of a scheduler, such as tcp://pc1:8786: {problem}")
    except Exception:
        fail(f"no Dask scheduler answers at {address}. `dask scheduler` starts one")
    if not bridge.threads:
        bridge.send(0, NOTE, b"no Dask worker is there yet. This machine works alone until one joins")
    watching = asyncio.create_task(bridge.watch())
    listening = asyncio.create_task(bridge.listen(reader))
    await asyncio.wait({watching, listening}, return_when=asyncio.FIRST_COMPLETED)
    if listening.done():
        await bridge.end()
    else:
        bridge.send(0, NOTE, b"the Dask scheduler is lost. This machine does the rest")
        writer.close()
        await writer.wait_closed()
    os._exit(0)  # without waiting for machines that don't answer


logging.disable()  # vexa tells what matters
warnings.simplefilter("ignore")
asyncio.run(main(*sys.argv[1:]))
