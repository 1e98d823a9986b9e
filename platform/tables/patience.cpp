/*
 * Makes SQLite retry a locked database in short sleeps until the calling thread's patience runs
 * out.
 */
#include "platform/tables/patience.h"

#include "platform/tables/connection.h"

namespace vexa {
namespace {

thread_local int patience = Connection::patience;

}  // namespace

void waitForWriters(sqlite3* connection) {
    const auto wait = [](void*, int tries) {
        constexpr int pause = 5;
        // A patience of 12 ms allows 12 / 5 = 2 pauses; the third call gives up.
        if (tries >= patience / pause) return 0;
        sqlite3_sleep(pause);
        return 1;
    };
    sqlite3_busy_handler(connection, wait, nullptr);
}

ShortPatience::ShortPatience(int milliseconds) : outerPatience_(std::exchange(patience, milliseconds)) {}
ShortPatience::~ShortPatience() { patience = outerPatience_; }

}  // namespace vexa
