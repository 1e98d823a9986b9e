# The examples in headers as they stand there: a function for each header, and the types that hosts write. An example is what a
# comment indents like code, after an empty line, from a line that ends like one.
function finish() {
    if (isType) types = types text
    else body = body text
    text = ""
    inside = 0
}
function endFile() {
    finish()
    if (body != "") functions = functions "void " name "() {\n" body "}\n"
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
