// How long a thread waits while others write to a database.
#pragma once

#include <sqlite3.h>

namespace vexa {

// Lets the connection wait for the locks of other writers: up to Connection::patience, or less during a ShortPatience.
void waitForWriters(sqlite3* connection);

// Shortens the wait of the calling thread as long as the object lives, for changes that aren't worth a long wait.
class ShortPatience {
public:
    explicit ShortPatience(int milliseconds);
    ~ShortPatience();
    ShortPatience(const ShortPatience&) = delete;

private:
    const int outerPatience_;
};

}  // namespace vexa
