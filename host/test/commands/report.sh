# `vexa report`
"$vexa" mosaic City.qmd ramp.tif >/dev/null
expect "a report of nothing" 1 'no adjustment yet' "$vexa" report City.qmd x.html
adjusted_flight
expect "one solution an image" 0 'Feature Count: 24' ogrinfo -so flight/City.qmd City_Solution
expect "a report of it" 0 'is written' "$vexa" report flight/City.qmd flight.html
expect "a report in no known form" 2 'written as flight.doc; known are .html' "$vexa" report flight/City.qmd flight.doc
"$vexa" adjust flight/City.qmd --undo >/dev/null
expect "a report of what was undone" 1 'no adjustment' "$vexa" report flight/City.qmd x.html
