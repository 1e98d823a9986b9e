# `vexa shapes`
adjusted_flight
table_of_fields
{ echo WKT,Name,Drawn
  printf '"POLYGON((0 0,1 0,1 1,0 0))",%s,"{""rings"": [[[10,10],[40,10],[40,40],[10,10]]]}"\n' frame1 lost; } >drawn.csv
ogr2ogr -f GPKG drawn.gpkg drawn.csv -oo GEOM_POSSIBLE_NAMES=WKT -dialect sqlite -sql 'SELECT Geometry, Name, CAST(Drawn AS BLOB) AS IShape FROM drawn'
expect "a drawing on the map" 0 '^1 more' "$vexa" shapes drawn.gpkg flight/City.qmd fields.gpkg
expect "a drawing on no photo" 0 'left out .1., such as on lost' "$vexa" shapes drawn.gpkg flight/City.qmd fields.gpkg
