// Operations that see a whole raster: what drains where, what is nearest. They run block by block, on as many threads as the
// host gives them, in bounded memory (Nibble with zones needs 36 bytes a cell), and their result doesn't depend on the blocks:
//
//     const auto fill = create<IBellmanOperation>(classes::FillOperation);
//     const auto arguments = create<IPropertySet>(classes::PropertySet);  // those of all operations are listed below
//     VARIANT result{.vt = VT_BSTR}, surface{.vt = VT_UNKNOWN};           // or a path, too
//     const Bstr path("filled.tif");
//     result.text = path, surface.unknown = dataset.get();
//     check(arguments->SetProperty(Bstr("Surface"), surface)), check(arguments->SetProperty(Bstr("Fill"), result));
//     check(fill->Bind(arguments.get()));
//     const auto engine = create<IBellman>(classes::Bellman);
//     check(engine->put_WorkerCount(8));
//     check(engine->Execute(fill.get(), nullptr, cancel.get()));
//
// Results are seen when Execute has answered S_OK; an operation that fails or is stopped leaves nothing.
//
// Hosts write operations of their own. This one gives cells that hang together, as none between them is 0, the least
// value among them, in the dataset itself. A block does what it can with its own cells, and again whenever a neighbour
// says that there is something new beside it:
//
//     struct LeastOfPatch : Callback<IBellmanOperation, IMarshal> {
//         Ref<IRasterDataset> dataset;  // of bytes
//         HRESULT get_RasterInfo(IRasterInfo** info) override {
//             return dataset.query<IRawBlocks>()->get_RasterInfo(info);
//         }
//         HRESULT Operate(IPropertySet* task, int32_t, VARIANT* result) override try {
//             const auto given = [&](const char* name) {
//                 VARIANT value;
//                 return task->GetProperty(Bstr(name), &value), value;
//             };
//             const auto heard = Ref<IUnknown>::attach(given("Blocks").unknown);
//             if (!heard && !given("FirstCall").boolean) return S_OK;  // in the end: the cells are where they belong
//             const int32_t left = given("Column").i4, width = given("Width").i4, line = width + 2;
//             const int32_t top = given("Row").i4, height = given("Height").i4;
//
//             Ref<IRaster> raster;
//             check(dataset->CreateDefaultRaster(raster.out()));
//             const auto point = create<IPnt>(classes::Pnt);
//             const auto read = [&](int32_t column, int32_t row, int32_t columns, int32_t rows) {
//                 Ref<IPixelBlock> block;
//                 check(point->SetCoords(columns, rows)), check(raster->CreatePixelBlock(point.get(), block.out()));
//                 check(point->SetCoords(column, row)), check(raster->Read(point.get(), block.get()));
//                 return block;
//             };
//             const auto cellsOf = [](const Ref<IPixelBlock>& block) {
//                 VARIANT cells;
//                 check(block.query<IPixelBlock3>()->get_PixelDataByRef(0, &cells));
//                 return static_cast<uint8_t*>((*cells.arrayRef)->data);
//             };
//             const auto around = read(left - 1, top - 1, line, height + 2), own = read(left, top, width, height);
//             uint8_t* const first = cellsOf(around) + line + 1;
//             bool isNew = false;
//             for (bool again = true; again; isNew |= again) {
//                 again = false;
//                 for (int32_t i = 0; i < width * height; ++i)
//                     for (const int32_t step : {-1, 1, -line, line}) {
//                         uint8_t& cell = first[i / width * line + i % width];
//                         const uint8_t beside = *(&cell + step);
//                         if (beside > 0 && beside < cell) cell = beside, again = true;
//                     }
//             }
//             for (int32_t y = 0; y < height; ++y) std::copy_n(first + y * line, width, cellsOf(own) + y * width);
//             if (isNew) check(raster.query<IRasterEdit>()->Write(point.get(), own.get()));
//
//             const auto told = create<IArray>(classes::Array);
//             for (int32_t side = 0; isNew && side < 4; ++side) {
//                 const auto news = create<IBellmanBlock>(classes::BellmanBlock);  // no cells: the dataset has them
//                 check(news->Create(left, top, width, height, 0, PT_U8)), check(news->put_Direction(side));
//                 check(told->Add(news.get()));
//             }
//             const auto answer = create<IPropertySet>(classes::PropertySet);
//             VARIANT blocks{.vt = VT_UNKNOWN}, place{.vt = VT_BSTR};
//             const Bstr here("in the dataset");
//             blocks.unknown = told.get(), place.text = here;
//             check(answer->SetProperty(Bstr("Blocks"), blocks)), check(answer->SetProperty(Bstr("URI"), place));
//             result->vt = VT_UNKNOWN, result->unknown = Ref<IUnknown>(answer).detach();
//             return S_OK;
//         } catch (const Error& error) { return error.code; }
//     };
//
// The same engine runs it; what tasks ask and answer stands below, at "operations of hosts":
//
//     LeastOfPatch patches;
//     patches.dataset = create<IRasterDataset>(classes::RasterDataset);
//     check(patches.dataset->OpenFromFile(path));
//     check(engine->Execute(&patches, nullptr, cancel.get()));
#pragma once

#include <vexa/commands.h>
#include <vexa/operation_blocks.h>
#include <vexa/raster.h>

namespace vexa {

inline constexpr HRESULT E_OUTPUT_RASTER = static_cast<HRESULT>(0x80048017u);  // a result can't be made
inline constexpr HRESULT E_INPUT_RASTER = static_cast<HRESULT>(0x80048018u);   // an input is missing or can't be read

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"  // of operations that nobody wrote
// Hosts write Operate and get_RasterInfo, and of the others those that they need.
struct IBellmanOperation : IUnknown {
    static constexpr Guid iid{"FC2F662A-E252-4A29-8C55-7F378BFC3A0A"};
    virtual HRESULT get_Name(BSTR* name) { return E_NOTIMPL; }
    virtual HRESULT put_Name(BSTR name) { return E_NOTIMPL; }
    // What the operation works on and what it makes, by the names that its class gives them.
    virtual HRESULT Bind(IPropertySet* arguments) { return E_NOTIMPL; }
    // For those who run this library's operations in other ways than by IBellman, such as the workers of a site: the task
    // whose "Pass" is "Initialization" does all the work, and the operation is a single block (type 5).
    virtual HRESULT Operate(IPropertySet* task, int32_t block, VARIANT* result) = 0;
    virtual HRESULT get_OperationType(int32_t* type) { return E_NOTIMPL; }
    virtual HRESULT get_RasterInfo(IRasterInfo** info) = 0;
    virtual HRESULT get_InputDatasets(IArray** datasets) { return E_NOTIMPL; }
    // The results, once they are there, in the order of the list below. Those of distances keep their places: null stands for
    // each that wasn't wanted.
    virtual HRESULT get_Datasets(IArray** datasets) { return E_NOTIMPL; }
    virtual HRESULT get_Arguments(IPropertySet** arguments) { return E_NOTIMPL; }
    virtual HRESULT PrepareForParallelProcessing(int32_t first, int32_t second) { return E_NOTIMPL; }
    virtual HRESULT get_StageCount(int32_t* count) { return E_NOTIMPL; }
    virtual HRESULT PrepareForNextStage(IPropertySet* results, int32_t* stage, BSTR* message, int32_t* column,
                                        int32_t* row, int32_t* width, int32_t* height, VARIANT* result) {
        return E_NOTIMPL;
    }
};
#pragma GCC diagnostic pop

// A mark: all threads may call this object at once.
struct IMarshal : IUnknown {
    static constexpr Guid iid{"00000003-0000-0000-C000-000000000046"};
};

// What a run took, and what it will take; of a run that hasn't ended, what is known by now. Answered by every operation.
struct IBellmanOperationMetrics : IUnknown {
    static constexpr Guid iid{"92669123-5434-48B4-80CF-D741E027A96F"};
    virtual HRESULT get_EstimatedTempMB(uint32_t* megabytes) = 0;  // in temporary files
    virtual HRESULT get_ActualTempMB(uint32_t* megabytes) = 0;
    virtual HRESULT get_WorkerSeconds(double* seconds) = 0;   // of all workers together
    virtual HRESULT get_RequestSeconds(double* seconds) = 0;  // from handing blocks out to having them back
};

// For what people write. Answered by every operation.
struct IBellmanOperationHelp : IUnknown {
    static constexpr Guid iid{"6F1C2B7A-94D3-4E58-A0B6-3C7E15D8F942"};
    virtual HRESULT get_Purpose(BSTR* line) = 0;
    // By name, as listed below: "Surface [Mask] -> Fill".
    virtual HRESULT get_Usage(BSTR* arguments) = 0;  // with a line for each that has to be explained
    // As IBellmanOperation::Bind, which passes over words, names in texts and factors that it doesn't understand, and takes
    // some switches for set whatever their value is. Here such words are refused, with those that are possible; in
    // `arguments` the others are brought to their spelling, and switches that are false are taken out.
    virtual HRESULT BindWritten(IPropertySet* arguments) = 0;
};

// Runs operations, this library's and those of hosts. Class Bellman.
struct IBellman : IUnknown {
    static constexpr Guid iid{"CA24DAF5-9AD5-431C-818D-62F5F5A620C0"};
    virtual HRESULT get_WorkerCount(int32_t* count) = 0;
    virtual HRESULT put_WorkerCount(int32_t count) = 0;  // below 1: the calling thread does all
    virtual HRESULT get_ExecutionContext(IUnknown** context) = 0;
    virtual HRESULT putref_ExecutionContext(IUnknown* context) = 0;
    virtual HRESULT get_CommandExecutor(ICommandExecution** executor) = 0;
    virtual HRESULT putref_CommandExecutor(ICommandExecution* executor) = 0;
    // `extent`, an envelope, restricts the work to the blocks that it touches.
    virtual HRESULT Execute(IBellmanOperation* operation, IUnknown* extent, ITrackCancel* cancel) = 0;
    virtual HRESULT get_BlockCount(IBellmanOperation* operation, IUnknown* extent, int32_t* count) = 0;
    virtual HRESULT get_AvailableWorkers(int32_t* count) = 0;
};

// What an operation has to say: a text or the number of one, with up to four values for its places, themselves texts or
// numbers of texts. Types: 50 a warning, 100, 102 and 200 errors, others what happens. Class BellmanMessage.
struct IBellmanMessage : IUnknown {
    static constexpr Guid iid{"A5020976-8650-43B8-B6C2-0E71199DD9FA"};
    virtual HRESULT get_Type(int32_t* type) = 0;
    virtual HRESULT put_Type(int32_t type) = 0;
    virtual HRESULT get_Code(int32_t* code) = 0;  // 0: it has a text of its own
    virtual HRESULT put_Code(int32_t code) = 0;
    virtual HRESULT get_Text(BSTR* text) = 0;  // null: it has a code
    virtual HRESULT put_Text(BSTR text) = 0;
    virtual HRESULT get_Argument1(VARIANT* value) = 0;
    virtual HRESULT put_Argument1(VARIANT value) = 0;
    virtual HRESULT get_Argument2(VARIANT* value) = 0;
    virtual HRESULT put_Argument2(VARIANT value) = 0;
    virtual HRESULT get_Argument3(VARIANT* value) = 0;
    virtual HRESULT put_Argument3(VARIANT value) = 0;
    virtual HRESULT get_Argument4(VARIANT* value) = 0;
    virtual HRESULT put_Argument4(VARIANT value) = 0;
    virtual HRESULT Post(IUnknown* target) = 0;  // an ILog, or an IGPMessages (job_listeners.h)
};

// Labels that stand for others. Class BellmanTable.
struct IBellmanTable : IUnknown {
    static constexpr Guid iid{"EF0D06BB-FD9B-47A6-9743-7573A6E7D735"};
    virtual HRESULT Add(int32_t label, int32_t other) = 0;    // S_FALSE, and nothing changed: it stands for another one
    virtual HRESULT Find(int32_t label, int32_t* other) = 0;  // S_FALSE: it stands for itself
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT Clear() = 0;
    virtual HRESULT Link(int32_t a, int32_t b) = 0;  // from now on both lead to the same label, the least of all
};

// ---- what each operation is given, by name
//
// Rasters come first: objects, or the paths of their files. What stands in brackets may be missing. Behind the arrow are
// the results, each the path of a raster to be made; one at least is wanted. A name that an operation doesn't know is
// refused, and the error tells which it knows.
//
//   Fill               Surface [Mask] [ZLIMIT] -> Fill
//       Cells with data in the mask are left out. Depressions as deep as the limit stay.
//   FlowDirection      Surface [ForceFlow] -> Direction, MFD, Dinfinity, Partition, Drop
//       Directions are 1, 2, 4 ... 128, clockwise from east. ForceFlow: cells at the edge always flow out.
//   FlowAccumulation   Direction [Raster] [PIXELTYPE] -> Accumulation
//       The raster has the weight of each cell, which is 1 without it.
//   FlowDistance       Sink Surface Direction [Type StatisticsType QueryFilter] -> Distance
//       Type: "VERTICAL" or "HORIZONTAL"; StatisticsType: "MINIMUM", "MAXIMUM" or "WEIGHTED_MEAN".
//   Sink               Direction -> Sink
//   Watershed          Direction [Sink] [ValueField] -> Watershed
//   StreamLink         Raster Direction [Value] -> Stream
//       Cells from this value on are streams.
//   LocateDepressions  Surface [Mask Roads] Depressions [ConnectionPoints MinDepth MinArea ZUnit MaxRoadDistance
//                      MaxConnectionDistance ZLIMIT] -> Fill
//       Depressions and ConnectionPoints are tables to be made: "a.gpkg", "a.gpkg/pits", or an IDataElement of such a path.
//   Distance           Source [Value] [MaximumDistance DistanceMethod ValueField Source.QueryFilter]
//                      -> Distance, LocalDirection, Allocation, GlobalDirection
//       Sources are the cells with data. "GEODESIC" measures on the ground.
//   ZhaoDistance       Source Cost [Value Surface Horizontal Vertical Destinations] [MaximumDistance DistanceMethod
//                      ValueField SourceCharacteristics HorizontalFactor VerticalFactor SingleBlock]
//                      -> Distance, LocalDirection, Allocation, GlobalDirection, SourceLocation, Backlink
//       Characteristics and factors are property sets, or texts.
//       SourceCharacteristics: "Capacity=500, StartCost=20, CostMultiplier=2, ResistanceRate=0.01, MotionFromSource=1", each
//       a number or a field of the sources' table. The rate counts with UseNetworkDistance. With a motion of false, or
//       of 1 as a number, factors are those of the way to the source, not from it.
//       HorizontalFactor, by the angle between a way and the direction in "Horizontal", in degrees: "Kind=1, Zero=1, Cut=45"
//       (allowed up to there), "Kind=2, Zero=0.5, Side=1" (below 45 and 90), 3 "Zero=1, Cut=90, Coefficient=0.02" (rises
//       with the angle), 4 (1 divided by that), 5 "Path=angles.txt" (an angle and a factor a line).
//       VerticalFactor, by the slope between the heights in "Vertical"; no way leads where it isn't from Low to Hi, which are
//       0 unless told: "Kind=1, Zero=1, Low=-30, Hi=30"; 2, 3 the same with a Coefficient as above, 5, 6 also up and down
//       alike; 4 "Path=slopes.txt"; 7 to 10 "Low=-45, Hi=45, CosPow=1, SecPow=2" (the cosine's power downhill, the
//       secant's uphill); 11, 12 "Low=-45, Hi=45" (hours of a walk, there or there and back).
//       UseNetworkDistance: ways lead from cell to cell. Backlink comes with it alone. It, LocalDirectionAsBand (a second
//       band of Distance) and SourceLocationAsBand (row and column in Allocation) are set by being there, whatever they say.
//       WrapAroundSupport: "GEODESIC" ways lead across the edge of a map of the world, unless it is false.
//   Expand             Raster ZoneList NumCells [Expand] -> OutputDataset
//       The zones grow, or shrink while Expand isn't true.
//   BoundaryClean      Raster [NumberOfRuns SortType RemapKeys RemapValues] -> OutputDataset
//       With a SortType of 2 or 3 zones have priorities, else the greater value wins.
//   Nibble             Raster Mask [Zone] [UseNoData NibbleNoData Raster.QueryFilter] -> Nibble
//
// All take ComputeStatistics (true unless said), BuildPyramid, PyramidLevels, PyramidSkipFirst, PyramidResamplingType and
// Threads, where these are to be more than the engine has workers. Resampling: 0 nearest, 1 bilinear, 2 cubic, 3 majority.
//
// Results have the cells of Surface, Cost, Direction or Raster, in Distance those of Value or else of Source. Other inputs
// may lie in other cells and in another reference: each source, sink and road marks the cell that it is in.

// ---- operations of hosts
//
// The raster that get_RasterInfo describes is cut into blocks, and Operate is called for their tasks, never for two of one
// block at once. With workers those of different blocks run side by side:
//   - An operation that can be stored (IPersistStream in persist.h) is made anew for each task. LoadServer (runtime.h) has
//     loaded the library whose DllGetClassObject gives its class.
//   - One that is marked by IMarshal is called itself, by all threads.
//   - Any other is called by the calling thread alone.
//
// "Pass" tells what a task is for, "Column", "Row", "Width" and "Height" on which cells:
//   Initialization          Each block's first. Only those hear more that answer a "URI": a word of the operation's own for
//                           the place where the block keeps what it has to know later. Its other tasks bring it back.
//   Assignment              Type 2: "Label" is the sum of what all blocks before this one answered as "Label".
//   Iteration               For blocks that others have told something, until nobody has anything to tell.
//   ReblockInitialization   Type 4, when blocks have too much to tell each other: after a "Done" for each, four become one
//                           that met at "CenterColumn" and "CenterRow". The first task of the new blocks.
//   Completion              The cells are as they will be. "BlockSaved" answers that they were written.
//   Done                    The block lets go of what it keeps. Comes for every URI, also when the run fails or is stopped.
//   Cumulative              Once for all, when everything went well. "CallResults", an IVariantArray, has what the blocks
//                           answered last as "CallResult".
//
// News are an IArray of IBellmanBlock (operation_blocks.h), answered and asked as "Blocks". Who hears them follows from their
// cells and their direction:
//   - With cells of the block that sends them (those along an edge, all, or some of the neighbour's, too) they go to the
//     neighbour on that side. Those that don't reach that side come back.
//   - With none of its cells they go to the block that their position (get_Position) lies in.
// Beyond the raster's edge the nearest block hears them, often the one that sent them; with "WrapAround" the right edge lies
// beyond the left one. Types 1, 4 and 5 may hear news in their first task already. Type 5 is a single block, whatever
// get_BlockCount counts.
//
// When nobody has news, PrepareForNextStage tells the next stage, until that is get_StageCount or more. Where there are
// several, it tells the first one, too: it is asked with -1. The blocks in the cells that it names, or all, run again, at
// first with "FirstCall". Tasks know the "Stage", and in "CallResults" what it answered as "CallResult".
//
// Any answer may have "BellmanMessages", an IVariantArray of IBellmanMessage for the log. One of type 100 ends the run. Tasks
// that take long ask the ITrackCancel that they find as "TrackCancel", if there is one, whether to go on.
//
// Of get_Arguments the engine knows BlockSize (cells a side, in whole blocks of the raster; 1024), Threads, of which each
// task gets its share as "ThreadsPerOperation", and for the datasets of get_Datasets what all operations take (see above).
// Their statistics are found by reading them, unless "Completion" answers "StatsHistograms": an IArray with an
// IStatsHistogram a dataset.

namespace classes {
// A task of an operation as a command that travels: its argument holds "Operation", an IBellmanOperation or one that was
// packed, and what Operate wants to know. BellmanHandler runs such commands on a site's workers.
// Answers IRasterCommand3.
inline constexpr Guid BellmanCommand{"1DEA0A3E-CD7D-46BC-BDC9-164B72F6822F"};
// Answers IDCMessageHandler.
inline constexpr Guid BellmanHandler{"54C445D0-6236-472A-84D5-023D0BD56C0E"};
// Answers IBellmanMessage.
inline constexpr Guid BellmanMessage{"7F70F6DE-63C6-4497-A7AF-C42CCC060DE4"};
// Answers IBellmanTable.
inline constexpr Guid BellmanTable{"2C70EB5B-16EA-4EDB-B917-4E48B3151DB0"};
// Answers IBellman, ILogSupport.
inline constexpr Guid Bellman{"33BE37AC-B2B8-46AC-BB04-A8BE0761AC78"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid DistanceOperation{"F899E25A-4B16-4799-BEED-29BF243A536C"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid ZhaoDistanceOperation{"12F115C2-BB4F-4E98-8D65-E28E7040DADD"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid FillOperation{"05A253A5-EAAC-47F8-8EF2-C8138BD4D7D3"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid FlowDirectionOperation{"4F6CECF3-14B5-4923-955E-F194D8104894"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid FlowAccumulationOperation{"5229EF54-59C9-438A-8656-830E3C34FFE3"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid FlowDistanceOperation{"BEC38614-BB7D-4E9F-840F-10A3AAAD6F12"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid SinkOperation{"2418E7DC-86FF-41D7-84F7-805C317B7E89"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid WatershedOperation{"73954A81-56C2-44BE-A3B7-0424B916B8EA"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid StreamLinkOperation{"173AF7DE-93D8-462B-8B65-CF5069562D4E"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid LocateDepressionsOperation{"D648CE90-3AA4-40F0-932E-908F262AD4A2"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid BoundaryCleanOperation{"0DD670CA-F1CF-427F-88BA-A71DA53A06B4"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid ExpandOperation{"5CF4152E-9F5D-45F0-9CC6-7E6447B37C32"};
// Answers IBellmanOperation, IBellmanOperationMetrics, IBellmanOperationHelp.
inline constexpr Guid NibbleOperation{"5A0FA9DC-84AE-4F86-A10E-C5AFF8DE8AEA"};
}  // namespace classes

}  // namespace vexa
