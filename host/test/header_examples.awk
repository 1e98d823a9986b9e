# Extracts the examples from headers: a function with the examples of each header, and the types that they define. An example is a
# block in a comment that is indented like code, follows an empty line, and has a first line that ends like code.
function finish() {
    if (isType) types = types text
    else body = body text
    text = ""
    inside = 0
}
function endFile() {
    finish()
    if (body != "") functions = functions "[[maybe_unused]] void " name "() {\n" body "}\n"
    body = ""
}
FNR == 1 {
    endFile()
    name = FILENAME
    sub(/.*\//, "", name)
    sub(/\.h$/, "_h", name)
}
/^\/\/     / {
    line = substr($0, 8)
    code = line
    sub(/ *\/\/ .*$/, "", code)
    if (before == "//" && !inside && code ~ /[;{]$/) {
        inside = 1
        isType = code ~ /^struct /
        text = "#line " FNR " \"" FILENAME "\"\n"
    }
    if (inside) text = text line "\n"
}
!/^\/\/     / && $0 != "//" { finish() }
{ before = $0 }
END {
    endFile()
    printf "%s%s", types, functions
}
