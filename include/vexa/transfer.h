// Files and folders copied from anywhere to anywhere: folders, archives and cloud stores, by one object, on as many
// threads as one likes:
//
//     const auto transfer = create<ITransferFiles>(classes::TransferFiles);
//     check(transfer->put_NumThreads(8));
//     check(transfer->Transfer(paths.get(), Bstr("s3://bucket/images"), Bstr("*.tif;*.tfw"), cancel.get()));
//
// Paths may also be the names that a site has for places in its stores ("/cloudStores/images/a.tif"; see stores.h).
// A file is there whole or not at all. Those that can't be copied stop none of the others; the transfer then answers
// E_COPY_FAILED, and the error info tells of them.
#pragma once

#include <vexa/commands.h>
#include <vexa/text_forms.h>

namespace vexa {

// Class TransferFiles, which also answers IRasterCommandResults: the results of the transfer that runs.
struct ITransferFiles : IUnknown {
    static constexpr Guid iid{"131654F8-F2CD-4E79-9E16-DEBDBDD82470"};
    // An input may list several paths between ';'. What folders hold is copied, with its subfolders, where the names of
    // files match the filter; a folder named *.crf is a raster and stays a folder.
    // In place of a filter, "$ConxnFiles:" and paths with '|' between them name files that tell of cloud stores and how to
    // reach them: {"path": "/cloudStores/images", "provider": "Amazon", "info": {"objectStore": "bucket", "options":
    // {"AWS_ACCESS_KEY_ID": ...}}}.
    virtual HRESULT Transfer(IStringArray* inputs, BSTR folder, BSTR filter, ITrackCancel* cancel) = 0;
    // The same from each source to its own target; both are lists with '|' between their items.
    virtual HRESULT TransferList(BSTR sources, BSTR targets, BSTR filter, ITrackCancel* cancel) = 0;
    virtual HRESULT get_NumThreads(int32_t* count) = 0;
    virtual HRESULT put_NumThreads(int32_t count) = 0;  // below 1: on the calling thread
    virtual HRESULT get_ExecutorOptions(IPropertySet** options) = 0;
    virtual HRESULT putref_ExecutorOptions(IPropertySet* options) = 0;
    virtual HRESULT get_ProcessingWorker(BSTR* name) = 0;
    virtual HRESULT put_ProcessingWorker(BSTR name) = 0;
    virtual HRESULT put_Overwrite(VARIANT_BOOL overwrite) = 0;  // else files that are there stay, and are told of
    virtual HRESULT get_Overwrite(VARIANT_BOOL* overwrite) = 0;
    // The files of all images of a mosaic dataset, as far as they lie in no registered store; then the dataset reads the
    // copies. Each folder becomes one in `folder`. Options: "filter", and "clientPath", by which `folder` is reached from
    // here.
    virtual HRESULT TransferMosaicDatasetItems(IUnknown* mosaic, BSTR folder, IPropertySet* options,
                                               ITrackCancel* cancel) = 0;
};

// Makes the commands of a transfer, up to 50 files or half a megabyte each. What they have in common tells "OutputURIs"
// (an array of folders) and "Overwrite". Class TransferFilesCommands.
struct ITransferFilesCommands : IRasterCommands {
    using Base = IRasterCommands;
    static constexpr Guid iid{"F5588301-77F3-41E4-B7A5-09A16EE9A95C"};
    // Pairwise: each input goes to the output of the same index, else all go to the first.
    virtual HRESULT Init(BSTR name, IPropertySet* common, IStringArray* inputs, BSTR filter, VARIANT_BOOL pairwise) = 0;
    virtual HRESULT get_IsLarge(VARIANT_BOOL* large) = 0;  // worth several threads
    virtual HRESULT put_IsLarge(VARIANT_BOOL large) = 0;
};

// Tokens for web resources, for the calling thread and as long as it lives. A credential is a JSON object, or its text,
// with "url", "token" and "referer"; it counts for its URL and all below. Class CredentialManager.
struct ICredentialManager : IUnknown {
    static constexpr Guid iid{"3D60CCAF-4885-440F-84AB-CE139C19DAD9"};
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Add(VARIANT credential) = 0;                              // takes the place of one for the same URL
    virtual HRESULT GetCredential(BSTR url, BSTR* token, BSTR* referer) = 0;  // S_FALSE when something is missing
};
struct ICredentialManager2 : ICredentialManager {
    using Base = ICredentialManager;
    static constexpr Guid iid{"781173AC-DB83-47BE-BD3E-C4599B2120AD"};
    virtual HRESULT Clear() = 0;
    virtual HRESULT Find(BSTR url, IJSONObject** credential) = 0;  // S_FALSE when there is none
};

inline constexpr HRESULT E_TARGET_EXISTS = static_cast<HRESULT>(0x80048046);

namespace classes {
// Answers ITransferFiles, IRasterCommandResults.
inline constexpr Guid TransferFiles{"C2D240C7-75CA-4530-94D2-5F21A181CD93"};
// Answers ITransferFilesCommands.
inline constexpr Guid TransferFilesCommands{"A6A589B9-895F-4791-AAA5-263A54AA3671"};
// Answers ICredentialManager2.
inline constexpr Guid CredentialManager{"7BD20F02-7753-4967-9068-7678723791C0"};
}  // namespace classes

}  // namespace vexa
