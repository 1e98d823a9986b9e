// How long a thread waits while others write to a database.
#pragma once

#include <sqlite3.h>

namespace vexa {

// Has the connection wait for as long as its thread is ready to, which is Connection::patience.
void waitForWriters(sqlite3* connection);

// While it exists, this thread waits only so long. For changes that can be left out.
class ShortPatience {
public:
    explicit ShortPatience(int milliseconds);
    ~ShortPatience();
    ShortPatience(const ShortPatience&) = delete;

private:
    const int before_;
};

}  // namespace vexa
