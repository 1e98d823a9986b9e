// Commits all changes of a table together or not at all, if the table's workspace supports transactions:
//
//     Together all(table);
//     for (...) CopyRows(...);
//     all.commit();
#pragma once

#include <vexa/dataset.h>
#include <vexa/ref.h>
#include <vexa/table.h>

#include "platform/com/error.h"

#include <utility>

namespace vexa {

class Together {
public:
    explicit Together(ITable* table) {
        const auto dataset = queryAs<IDataset>(table);
        Ref<IWorkspace> workspace;
        if (dataset && succeeded(dataset->get_Workspace(workspace.out())))
            workspace_ = workspace.query<IFeatureWorkspace>();
        if (workspace_ && failed(workspace_->StartTransaction())) workspace_ = nullptr;
    }
    ~Together() {
        if (workspace_) workspace_->AbortTransaction();
    }
    Together(const Together&) = delete;
    void commit() {
        if (const auto workspace = std::exchange(workspace_, {})) check(workspace->CommitTransaction());
    }

private:
    Ref<IFeatureWorkspace> workspace_;
};

}  // namespace vexa
