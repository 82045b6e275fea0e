import { broughtBeside, broughtMarkups, pageWay, type SheetWays } from "@app/drawings/drafts/pageWays";
import { countText } from "@app/model/wording";
import { noteUndoable } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { columnDefsOfDrawing } from "@app/state/panel-stores/columnDefs";
import type { InsertSource } from "@app/state/panel-stores/pagePanelStore";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { composeMaps, mapOfPlan, type PagePlan } from "@quorvel/editing/pages/sequence/pagePlan";
import { BroughtColumns } from "../broughtColumns";
import { assertPagesUnlocked, editBytesInWorker, editInWorker } from "../command-frame/drawingBytes";
import { movedPageIds, reopenWithNewPages } from "../command-frame/reopening";
import type { PlanSource } from "../ranged/incremental-update/appendEdit";
import { appendEdits } from "../rangedEdits";
import type { PageEditOutcome } from "../workerClient";

type JoiningSource = Pick<InsertSource, "name" | "bytes" | "fileCount" | "pageIds">;

export interface BroughtPages {
  /** The end of a sentence about bookmarks that were left behind. */
  readonly note: string;
  /** For replaced pages whose new sheets show the same turned, or in another size: where their markups went. */
  readonly sheetWays: SheetWays;
}

/** Brings pages of another file into the drawing, as a plan says that takes them from source 0. */
export function bringPages(what: string, plan: PagePlan, source: JoiningSource): Promise<BroughtPages> {
  return bringAllPages(what, [{ plan, source }]);
}

/**
 * As `bringPages`, for several files, one after the other: each plan is for the drawing as the one before leaves it.
 * Markups, links, bookmarks and scales come with their pages.
 */
export async function bringAllPages(
  what: string,
  steps: readonly { readonly plan: PagePlan; readonly source: JoiningSource }[],
): Promise<BroughtPages> {
  assertPagesUnlocked();
  const drawing = frontDrawing();
  const { name: documentName = "", heldIds = [] } = drawing ?? {};
  const [{ planToAppendEdit }, { joiningFile }, { waysToNewSheets }] = await Promise.all([
    import("../ranged/incremental-update/appendEdit"),
    import("@quorvel/annotations/pdf/writing/travellingPages"),
    import("./sheetWays"),
  ]);
  const takenIds = new Set(heldIds);
  const joining: JoiningStep[] = [];
  const columns = new BroughtColumns(columnDefsOfDrawing());
  let pageIds = drawing?.pageIds ?? [];
  for (const { plan, source } of steps) {
    const there = placesOf(source.pageIds, pageIds);
    pageIds = movedPageIds(pageIds, mapOfPlan(plan));
    const replaces = mapOfPlan(plan).oldToNew.includes(null);
    const { bytes, beside: elements } = await joiningFile(source.bytes, takenIds, {
      replaces,
      columnIds: columns.add,
      isThere: (page) => there.has(page) || plan.slots.some((slot) => slot.kind === "import" && slot.index === page),
    });
    joining.push({ plan, elements, source: { name: source.fileCount ? null : source.name, bytes, there } });
  }
  if (joining.length === 0) return { note: "", sheetWays: new Map() };
  const map = joining.map(({ plan }) => mapOfPlan(plan)).reduce(composeMaps);
  const pages = {
    map,
    scales: broughtBeside(joining.map(besideOf)),
    columns: columns.change,
    sheetWays: await waysToNewSheets(joining[0].plan, joining[0].source.bytes),
  };
  const { sheetWays } = pages;
  joining[0] = { ...joining[0], source: { ...joining[0].source, ways: sheetWays } };
  const edits = joining.map(({ plan, source }) => planToAppendEdit(plan, [source]));
  const note = await appendEdits(what, edits, pages);
  if (note !== null) {
    putMarkups(drawing, joining);
    return { note, sheetWays };
  }

  let bytes: Uint8Array | null = null;
  let dropped = 0;
  for (const { plan, source } of joining) {
    const options = { sourceNames: [source.name], documentName, there: [source.there], ways: source.ways };
    const job = { kind: "plan", plan, sources: [source.bytes], options } as const;
    const edited: PageEditOutcome = await (bytes ? editBytesInWorker(bytes, job) : editInWorker(job));
    bytes = edited.bytes;
    dropped += edited.links?.outlineDropped ?? 0;
  }
  await reopenWithNewPages(what, bytes!, pages);
  putMarkups(drawing, joining);
  const left = dropped > 0 ? `. ${countText(dropped, "bookmark")} left out (their pages were not inserted)` : "";
  return { note: left, sheetWays };
}

/** Where the pages of a file stand in the drawing already, of which it is a copy. */
function placesOf(ids: readonly string[] = [], drawingIds: readonly string[]): ReadonlyMap<PageIndex, PageIndex> {
  const way = pageWay(ids, drawingIds);
  return new Map(ids.flatMap((_, page) => (way(page) < 0 ? [] : [[page, way(page)] as const])));
}

interface JoiningStep {
  readonly plan: PagePlan;
  readonly source: PlanSource;
  /** What the file holds beside its markups. */
  readonly elements: readonly XmlElement[];
}

/** Later files stand behind the earlier ones, so that their pages don't move any more. */
function besideOf({ elements, plan: { slots } }: JoiningStep) {
  const way = (page: PageIndex) => slots.findIndex((slot) => slot.kind === "import" && slot.index === page);
  return { elements, way };
}

/** Marks for redaction and such have no annotation that comes with its page. */
function putMarkups(drawing: Drawing | null, files: readonly JoiningStep[]): void {
  const elements = broughtMarkups(files.map(besideOf));
  if (!drawing || elements.length === 0) return;
  const { annotations } = readXfdf(writeXfdf([], { other: elements }));
  drawing.store.put(annotations, { origin: "import", source: "import", keepDates: true });
  noteUndoable(drawing); // they go with their pages
}
