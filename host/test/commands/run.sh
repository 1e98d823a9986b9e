# `vexa run`
expect "the operations" 0 'cost distance' "$vexa" run --help
expect "what an operation takes" 0 'Surface .Mask ZLIMIT. -> Fill' "$vexa" run fill --help
expect "an operation" 0 'no depressions to fill' "$vexa" run fill Surface=ramp.tif Fill=filled.tif
expect "an operation's result" 0 'EPSG:32633' "$vexa" info filled.tif
expect "an operation's result is there already" 1 'filled.tif exists' "$vexa" run Fill Surface=ramp.tif Fill=filled.tif
expect "an operation with a misspelt argument" 1 'no argument "ZLIMT"' "$vexa" run Fill Surface=ramp.tif Fill=x.tif ZLIMT=3
expect "an operation with a misspelt word" 1 'PLANAR or GEODESIC, not "geodetic"' "$vexa" run Distance Source=ramp.tif DistanceMethod=geodetic Distance=x.tif
expect "how factors are written" 0 'Kind=11, Low=-45, Hi=45' "$vexa" run ZhaoDistance --help
expect "an operation without its input" 1 'needs "Surface"' "$vexa" run Fill Fill=x.tif
expect "an operation without a result" 1 'It can write Fill\.' "$vexa" run Fill Surface=ramp.tif
expect "no such operation" 2 'no operation "Flll"' "$vexa" run Flll
gdal_translate -q -a_srs EPSG:2263 ramp.tif feet.tif
expect "a surface that tells no unit" 0 'the unit of its heights' "$vexa" run ZhaoDistance Source=feet.tif Cost=feet.tif Surface=feet.tif Distance=way.tif
gdal_translate -q -of VRT -outsize 60000 60000 ramp.tif huge.vrt
start=$SECONDS
expect "a stopped operation" 1 'nothing was written' stopped .x.tif-vexa.saving "$vexa" run Fill Surface=huge.vrt Fill=x.tif
[ $((SECONDS - start)) -lt 60 ] || { echo "an operation took $((SECONDS - start)) s to stop"; wrong=1; }
