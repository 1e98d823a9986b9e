// The file of an open database. SQLite finds the log of a database by the file's name alone, and expects that nobody else
// writes to the file. While somebody has a database open, another file may take its place, or be copied over it. SQLite
// would then apply the old log to the new file, or mix the pages of both.
#pragma once

#include "platform/core/file_stamp.h"

#include <sqlite3.h>

#include <cstdint>
#include <string>

namespace vexa {

class DatabaseFile {
public:
    DatabaseFile() = default;  // of a database in memory
    DatabaseFile(sqlite3* database, const std::string& path);

    // Removes the log beside the file if it belongs to another one. Whoever has the other file open keeps its log. Must
    // be called before the first statement, and before the database gets a log of its own. Returns false if a foreign log
    // remains, as in a read-only folder.
    bool removeForeignLog() const;

    // Whether the path still leads to the opened file, and only SQLite has written to it.
    bool isThere();

private:
    struct Content {
        uint32_t changes = 0;  // SQLite's count of them
        bool hasLog = false;
        std::string start;  // the first pages, which list the tables and when they were changed
    };
    bool isOpened(const FileStamp& file) const {
        return file.number != 0 && file.device == opened_.device && file.number == opened_.number;
    }
    bool isWrittenOver();

    std::string path_;
    sqlite3* database_ = nullptr;
    sqlite3_file* file_ = nullptr;
    FileStamp opened_;  // all 0 if the path led elsewhere right away
    FileStamp seen_;    // the file's state when `content_` was read
    Content content_;
};

}  // namespace vexa
