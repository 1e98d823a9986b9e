# Commands on the workers of a Dask scheduler. All of them are on this machine, where the workers have no other folder than the
# program, so that relative paths only lead to the files if they count from the caller's folder.
/usr/bin/python3 -c 'import distributed' 2>/dev/null || { echo "Dask isn't installed: nothing is tested"; exit 0; }
PATH=/usr/bin:$PATH  # a Python without Dask may come first
echo '[]' > empty.json
"$vexa" batch empty.json --dask tcp://127.0.0.1:9 > nobody.txt 2>&1 & nobody=$!  # gives up after ten seconds
mkdir elsewhere; cd elsewhere || exit 1
dask scheduler --host 127.0.0.1 --port 0 --no-dashboard --scheduler-file address.json > scheduler.log 2>&1 & cluster=$!
trap '[ $BASHPID != $$ ] || { kill $cluster 2>/dev/null; wait; rm -rf "$folder"; }' EXIT
for name in one two; do
  dask worker --scheduler-file address.json --name $name --nthreads 1 --no-dashboard --local-directory . > $name.log 2>&1 &
  cluster+=" $!"
done
cd ..
until [ "$(cat elsewhere/{one,two}.log 2>/dev/null | grep -c 'Registered to')" = 2 ]; do
  kill -0 $cluster 2>/dev/null || { cat elsewhere/*.log; exit 1; }
  sleep 0.1
done
address=$(python3 -c 'import json; print(json.load(open("elsewhere/address.json"))["address"])')
servers() { # those of this test: they work in the folder of their caller, and others may run the same program
  local id found=1
  for id in $(pgrep -f "^$vexa serve "); do [ "/proc/$id/cwd" -ef . ] && echo "$id" && found=0; done
  return $found
}

# The first command keeps the worker of this process busy, so others run elsewhere. The server that begins them dies.
python3 - <<'END'
import json
test = {"command": "Test", "Message": "hi", "Duration": 1000}
others = [{"command": "CalculateStatistics", "Raster": "ramp.tif"}, {"command": "DeletePyramids", "Raster": "none.tif"}]
json.dump([test] * 6 + others, open("batch.json", "w"))
json.dump([{**test, "Duration": 600000}] * 9, open("long.json", "w"))
END
(until kill -KILL $(servers) 2>/dev/null; do sleep 0.1; done; touch killed) & killer=$!
expect "a batch on several machines, of which one is lost" 1 'none.tif.*|1 of 8 commands failed' "$vexa" batch batch.json 1 --dask "$address"
kill $killer 2>/dev/null; [ -e killed ] || { echo "  FAILED: no other machine was used"; wrong=1; }
expect "its statistics" 0 STATISTICS_MEAN gdalinfo ramp.tif

(until servers >/dev/null; do sleep 0.1; done; touch serving) &
expect "a stopped batch on several machines" 1 'stopped after 0 of 9 commands' stopped serving "$vexa" batch long.json 1 --dask "$address"
end=$((SECONDS + 60))  # on a busy machine they end later than vexa
while servers >/dev/null && [ $SECONDS -lt $end ]; do sleep 0.1; done
expect "it leaves nobody at work" 1 '^$' servers

cp -r "$photos" here && cp -r "$photos" there
expect "tie points" 0 '[0-9]{4} measurements' "$vexa" tiepoints here/City.qmd ReduceLimit=1000
expect "the same tie points by several machines" 0 '[0-9]{4} measurements' "$vexa" tiepoints there/City.qmd ReduceLimit=1000 --dask "$address"
expect "their rows" 0 '^[1-9][0-9]+ same rows$' python3 - <<'END'
import sqlite3
here, there = (sqlite3.connect(name + "/City.qmd").execute("SELECT * FROM City_TiePoints").fetchall() for name in ("here", "there"))
print(len(here) if here == there else "not the", "same rows")
END

python3 - "$address" <<'END' & colleague=$!
import os, sys, time
from distributed import Client
def work(name):
    open(name, "w").close()
    while os.path.exists(name): time.sleep(0.1)
client = Client(sys.argv[1])
client.gather(client.map(work, ["busy1", "busy2"]))
END
until [ -e elsewhere/busy1 ] && [ -e elsewhere/busy2 ] || ! kill -0 $colleague; do sleep 0.1; done
echo '[{"command": "Test", "Message": "hi", "Duration": 100}, {"command": "Test", "Message": "hi", "Duration": 2000}]' > batch.json
expect "a batch beside a colleague's long job" 0 '2 Test: hi' timeout 30 "$vexa" batch batch.json 1 --dask "$address"
rm elsewhere/busy*; wait $colleague
expect "a scheduler without its port" 1 'missing port' "$vexa" batch empty.json --dask tcp://127.0.0.1
wait $nobody
expect "a scheduler that isn't there" 0 'no Dask scheduler answers at tcp://127.0.0.1:9\. `dask scheduler` starts one' cat nobody.txt
