# `vexa shapes`
adjusted_flight
table_of_fields
printf 'WKT,Name,Drawn\n"POLYGON((0 0,1 0,1 1,0 0))",frame1,"{""rings"": [[[10,10],[40,10],[40,40],[10,10]]]}"\n' > drawn.csv
ogr2ogr -f GPKG drawn.gpkg drawn.csv -oo GEOM_POSSIBLE_NAMES=WKT -dialect sqlite -sql 'SELECT Geometry, Name, CAST(Drawn AS BLOB) AS IShape FROM drawn'
expect "a drawing on the map" 0 '^1 more' "$vexa" shapes drawn.gpkg flight/City.qmd fields.gpkg
