#include "platform/tables/connection.h"

#include "platform/com/error.h"
#include "platform/geometry/wkb.h"

#include <cstring>

namespace vexa {
namespace {

constexpr int busyMilliseconds = 30000;

// What the spatial index of a GeoPackage asks of a shape; any program that writes to one brings these functions.
template<int what>
void extentFunction(sqlite3_context* context, int, sqlite3_value** arguments) {
    const auto* bytes = static_cast<const uint8_t*>(sqlite3_value_blob(arguments[0]));
    const size_t size = static_cast<size_t>(sqlite3_value_bytes(arguments[0]));
    if (!bytes || size < 8 || bytes[0] != 'G' || bytes[1] != 'P') return sqlite3_result_null(context);
    const uint8_t flags = bytes[3];
    const int envelope = (flags >> 1) & 7;
    const size_t head = 8 + (envelope == 0 ? 0 : envelope == 1 ? 32 : envelope < 4 ? 48 : 64);
    double box[4] = {0, 0, 0, 0};
    bool empty = (flags & 0x10) != 0;
    if (envelope > 0 && size >= head && (flags & 1)) {
        std::memcpy(box, bytes + 8, sizeof box);
    } else if (!empty && size > head) {
        try {
            const Box2 extent = extentOf(fromWkb({bytes + head, size - head}));
            empty = extent.isEmpty();
            box[0] = extent.xMin, box[1] = extent.xMax, box[2] = extent.yMin, box[3] = extent.yMax;
        } catch (const std::exception& problem) {
            return sqlite3_result_error(context, problem.what(), -1);
        }
    }
    if (what == 4) sqlite3_result_int(context, empty);
    else if (empty) sqlite3_result_null(context);
    else sqlite3_result_double(context, box[what]);
}

}  // namespace

Connection::Connection(const std::string& path, int flags) : path(path) {
    if (sqlite3_open_v2(path.c_str(), &handle_, flags, nullptr) != SQLITE_OK) {
        const std::string reason = handle_ ? sqlite3_errmsg(handle_) : "no memory";
        sqlite3_close(handle_);
        fail(STG_E_FILENOTFOUND, path + " can't be opened: " + reason + ".");
    }
    sqlite3_extended_result_codes(handle_, 1);
    sqlite3_busy_timeout(handle_, busyMilliseconds);
    constexpr int kind = SQLITE_UTF8 | SQLITE_DETERMINISTIC;
    sqlite3_create_function(handle_, "ST_MinX", 1, kind, nullptr, &extentFunction<0>, nullptr, nullptr);
    sqlite3_create_function(handle_, "ST_MaxX", 1, kind, nullptr, &extentFunction<1>, nullptr, nullptr);
    sqlite3_create_function(handle_, "ST_MinY", 1, kind, nullptr, &extentFunction<2>, nullptr, nullptr);
    sqlite3_create_function(handle_, "ST_MaxY", 1, kind, nullptr, &extentFunction<3>, nullptr, nullptr);
    sqlite3_create_function(handle_, "ST_IsEmpty", 1, kind, nullptr, &extentFunction<4>, nullptr, nullptr);
}

Connection::~Connection() {
    for (const auto& [sql, statement] : idle_) sqlite3_finalize(statement);
    sqlite3_close_v2(handle_);
}

void Connection::complain() const {
    const int code = sqlite3_extended_errcode(handle_);
    const int kind = code & 0xFF;
    const HRESULT result = kind == SQLITE_FULL ? STG_E_MEDIUMFULL : kind == SQLITE_READONLY || kind == SQLITE_PERM ? STG_E_ACCESSDENIED : E_FAIL;
    fail(result, "The database " + path + " answers: " + sqlite3_errmsg(handle_) + ".");
}

void Connection::run(const std::string& sql, const std::vector<Value>& values) {
    Statement statement(*this, sql, values);
    while (statement.next()) {}
}

Statement::Statement(Connection& connection, const std::string& sql, const std::vector<Value>& values) : connection_(connection), sql_(sql) {
    if (const auto found = connection.idle_.find(sql); found != connection.idle_.end()) {
        statement_ = found->second;
        connection.idle_.erase(found);
    } else if (sqlite3_prepare_v2(connection.handle_, sql.c_str(), static_cast<int>(sql.size()) + 1, &statement_, nullptr) != SQLITE_OK) {
        connection.complain();
    }
    for (size_t i = 0; i < values.size(); ++i) bind(static_cast<int>(i) + 1, values[i]);
}

Statement::~Statement() {
    sqlite3_reset(statement_);
    sqlite3_clear_bindings(statement_);
    if (connection_.idle_.size() > 100 || !connection_.idle_.emplace(sql_, statement_).second) sqlite3_finalize(statement_);
}

void Statement::bind(int place, const Value& value) {
    int result = SQLITE_OK;
    if (const auto* whole = std::get_if<int64_t>(&value)) result = sqlite3_bind_int64(statement_, place, *whole);
    else if (const auto* real = std::get_if<double>(&value)) result = sqlite3_bind_double(statement_, place, *real);
    else if (const auto* text = std::get_if<std::string>(&value)) result = sqlite3_bind_text64(statement_, place, text->data(), text->size(), SQLITE_TRANSIENT, SQLITE_UTF8);
    else if (const auto* blob = std::get_if<Blob>(&value)) result = blob->empty() ? sqlite3_bind_zeroblob(statement_, place, 0) : sqlite3_bind_blob64(statement_, place, blob->data(), blob->size(), SQLITE_TRANSIENT);
    else result = sqlite3_bind_null(statement_, place);
    if (result != SQLITE_OK) connection_.complain();
}

bool Statement::next() {
    const int result = sqlite3_step(statement_);
    if (result == SQLITE_ROW) return true;
    if (result != SQLITE_DONE) connection_.complain();
    return false;
}
void Statement::restart() { sqlite3_reset(statement_); }

Value Statement::value(int column) const {
    switch (sqlite3_column_type(statement_, column)) {
        case SQLITE_INTEGER: return sqlite3_column_int64(statement_, column);
        case SQLITE_FLOAT: return sqlite3_column_double(statement_, column);
        case SQLITE_TEXT: {
            const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, column));
            return std::string(text, static_cast<size_t>(sqlite3_column_bytes(statement_, column)));
        }
        case SQLITE_BLOB: {
            const auto* bytes = static_cast<const uint8_t*>(sqlite3_column_blob(statement_, column));
            return Blob(bytes, bytes + sqlite3_column_bytes(statement_, column));
        }
        default: return {};
    }
}

std::string quotedName(std::string_view name) {
    std::string quoted = "\"";
    for (const char c : name) quoted.append(c == '"' ? 2 : 1, c);
    return quoted + '"';
}

}  // namespace vexa
