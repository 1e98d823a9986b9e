// Tests whether named values satisfy a where clause, as rows of a table do: "SunElevation > 30 AND Sensor LIKE
// 'W%'". Class RasterQueryParser.
#pragma once

#include <vexa/raster.h>

namespace vexa {

// A new clause is parsed when it is first evaluated. S_OK: it is true. S_FALSE: it is false, or a value that it
// needs is missing. E_INVALID_CLAUSE: it can't be parsed. A null source has no values. Clauses of less than two
// characters are always true.
struct IRasterQueryParser : IUnknown {
    static constexpr Guid iid{"D401D92E-2C32-439B-A308-05301BFF24B1"};
    virtual HRESULT get_WhereClause(BSTR* clause) = 0;  // S_FALSE and null when there is none
    virtual HRESULT put_WhereClause(BSTR clause) = 0;   // S_FALSE: it is the same as before
    virtual HRESULT Evaluate(IRasterKeyProperties* values) = 0;
};
struct IRasterQueryParser2 : IRasterQueryParser {
    using Base = IRasterQueryParser;
    static constexpr Guid iid{"B18D3D5F-4B4E-427E-AB7A-0D129881879B"};
    virtual HRESULT EvaluateProperties(IPropertySet* values) = 0;
};

namespace classes {
// Answers IRasterQueryParser2.
inline constexpr Guid RasterQueryParser{"A81C3C08-A647-4667-902C-F990B14034E3"};
}  // namespace classes

}  // namespace vexa
