import { otherDrawingsOfSet } from "@app/commands/drawing-set/open-set/openSet";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront, storeInFront } from "@app/state/engine-access/adapterAccess";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { markupOnSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import { boxCorners } from "@quorvel/annotations/geometry/paths/clouds";
import { legendTableLayout, legendTablePlacement } from "@quorvel/annotations/model/data-records/legendLayout";
import { type LegendTable, storedLegendTable } from "@quorvel/annotations/model/data-records/legendTable";
import { LEGEND_TABLE_KEY, MEASURING_KEYS } from "@quorvel/annotations/model/dataKeys";
import type {
  Annotation,
  FreeTextMarkup,
  MarkupData,
  MarkupOf,
  StampMarkup,
} from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { Rect, Size } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { addPoints, rotatePoint } from "@quorvel/core/geometry/point";
import { moveRect, rectContainsRect, rectsOverlap, transformRect } from "@quorvel/core/geometry/rect";
import { legendHash, legendTable, legendText } from "./legendContents";
import { type LegendRow, legendName, legendRows } from "./legendRows";
import { type LegendSettings, readLegendSettings, writeLegendSettings } from "./legendSettings";
import { legendSources } from "./legendSources";

/** Between a new legend and the edges of its page. */
const PAGE_MARGIN = 36;
/** Between legends that find no room beside each other. */
const STEP = 12;
const DEFAULT_PAGE: Rect = { x1: 0, y1: 0, x2: 595, y2: 842 };
/** What a person chooses: it can be undone, and others in a session are told. */
const CHOSEN = { source: "legend" } as const;
/** These changes follow the markups: they are no steps to undo, and others' legends follow by themselves. */
const FOLLOWING = { ...CHOSEN, origin: "remote" } as const;

type LegendMarkup = StampMarkup | FreeTextMarkup;

/** By the ids of legends: how many drawings of the set nobody had opened yet when the legend was written here. */
const unknownWhenWritten = new Map<string, number>();

/** Whether a legend of the whole set, written anew, would keep the rows of all its drawings. */
export function isSetKnownFor(legend: string): boolean {
  const others = otherDrawingsOfSet();
  return others !== null && others.unknown <= (unknownWhenWritten.get(legend) ?? 0);
}

function noteWritten(legend: string): void {
  unknownWhenWritten.set(legend, otherDrawingsOfSet()?.unknown ?? 0);
}

export interface LegendEntry {
  readonly markup: LegendMarkup;
  readonly settings: LegendSettings;
}

/** Null for any markup that is no legend, whatever it shows. */
function legendEntryOf(markup: Annotation | undefined): LegendEntry | null {
  if (markup?.type !== "stamp" && markup?.type !== "freetext") return null;
  if (markup.subject !== legendName) return null;
  const settings = readLegendSettings(markup.data[MEASURING_KEYS.legend]);
  return settings && { markup, settings };
}

export function legendEntry(id: string): LegendEntry | null {
  return legendEntryOf(storeInFront()?.get(id));
}

/** The legends of the drawing in front. */
export function legendEntries(): LegendEntry[] {
  return (storeInFront()?.all() ?? []).flatMap((markup) => legendEntryOf(markup) ?? []);
}

/** What a legend with these settings shows. */
export interface LegendContents {
  readonly rows: readonly LegendRow[];
  readonly table: LegendTable;
  readonly text: string;
  readonly hash: string;
}

function legendContents(settings: LegendSettings): LegendContents {
  const rows = legendRows(legendSources(settings), settings);
  return {
    rows,
    table: legendTable(rows, settings),
    text: legendText(rows, settings).text,
    hash: legendHash(rows, settings),
  };
}

function legendData(settings: LegendSettings, { table, hash }: LegendContents, scale = 1): MarkupData {
  return {
    [MEASURING_KEYS.legend]: writeLegendSettings(settings, hash),
    [LEGEND_TABLE_KEY]: storedLegendTable({ ...table, scale }),
  };
}

/** Puts a legend on the page of its settings and gives its id; null while no drawing is open. */
export function placeLegend(settings: LegendSettings): string | null {
  const adapter = engineInFront();
  const store = adapter.annotationStore();
  if (!store) return null;
  const contents = legendContents(settings);
  const { width, height } = legendTableLayout(contents.table);
  const sheet = adapter.readerSpace(settings.page);
  const page = sheet ? { x1: 0, y1: 0, x2: sheet.width, y2: sheet.height } : DEFAULT_PAGE;
  const others = legendEntries().flatMap(({ markup }) => {
    if (markup.page !== settings.page - 1) return [];
    return sheet ? transformRect(sheet.fromPage, markup.rect) : markup.rect;
  });
  const legend = createAnnotation("stamp", {
    ...newLegendFields(contents.text),
    ...legendTablePlacement(roomBeside(others, page, { width, height }), 0, width, height, PAGE_MARGIN),
    page: settings.page - 1,
    author: appStore.get().author.trim() || null,
    data: legendData(settings, contents),
  });
  store.add(sheet ? markupOnSheet(legend, sheet) : legend, CHOSEN);
  noteWritten(legend.id);
  return legend.id;
}

/** The part of the page in whose upper left corner a legend hides no other: beside them, else below. */
function roomBeside(legends: readonly Rect[], page: Rect, { width, height }: Size): Rect {
  for (const y2 of [page.y2, ...legends.map(({ y1 }) => y1).sort((a, b) => b - a)]) {
    for (const x1 of [page.x1, ...legends.map(({ x2 }) => x2).sort((a, b) => a - b)]) {
      const [left, top] = [x1 + PAGE_MARGIN, y2 - PAGE_MARGIN];
      const box = { x1: left, y1: top - height, x2: left + width, y2: top };
      if (rectContainsRect(page, box) && !legends.some((legend) => rectsOverlap(legend, box)))
        return { ...page, x1, y2 };
    }
  }
  const step = legends.length * STEP;
  return moveRect(page, step, -step);
}

function newLegendFields(contents: string) {
  return { name: legendName, subject: legendName, image: null, contents, strokeWidth: 1, toolName: "stamp" };
}

/** Brings one legend up to date, with other settings if wanted; tells whether it was written. */
export function refreshLegend(id: string, change: Partial<LegendSettings> = {}): boolean {
  const store = storeInFront();
  const entry = legendEntryOf(store?.get(id));
  if (!store || !entry) return false;
  const { markup } = entry;
  // Pages move, and copies come to other pages.
  const settings = { ...entry.settings, ...change, page: markup.page + 1 };
  const contents = legendContents(settings);
  const isCurrent = markup.type === "stamp" && contents.hash === entry.settings.hash;
  const isChosen = Object.keys(change).length > 0;
  if (isCurrent && !isChosen) return false;
  const scale = 1 / (engineInFront().readerSpace(settings.page)?.userUnit ?? 1);
  const data = { ...markup.data, ...legendData(settings, contents, scale) };
  const { width, height } = legendTableLayout(contents.table);
  const size = { width: width * scale, height: height * scale };
  const reason = isChosen ? CHOSEN : FOLLOWING;
  if (markup.type === "stamp") {
    const { text } = contents;
    store.update(id, { contents: text, box: resizedBox(markup, size), data }, reason);
    noteWritten(id);
  } else replaceTextLegend(store, markup, { ...newLegendFields(contents.text), data, ...size }, reason);
  return true;
}

/** The box in its new size; the corner at which the table begins stays. */
function resizedBox({ box, rotation }: Pick<LegendMarkup, "box" | "rotation">, { width, height }: Size): Rect {
  const corner = boxCorners(box, rotation)[3];
  const toCentre = rotatePoint({ x: width / 2, y: -height / 2 }, degToRad(rotation));
  return rectAbout(addPoints(corner, toCentre), width, height);
}

type LegendFields = ReturnType<typeof newLegendFields> & { readonly data: MarkupData } & Size;

/** Older legends are texts. What was answered to one stays with its successor. */
function replaceTextLegend(
  store: AnnotationStore,
  old: FreeTextMarkup,
  fields: LegendFields,
  reason: typeof CHOSEN | typeof FOLLOWING,
): void {
  const { width, height, ...own } = fields;
  const { page, author, createdAt, flags, inReplyTo, replyType, rotation } = old;
  const successor: MarkupOf<"stamp"> = createAnnotation("stamp", {
    ...own,
    ...{ page, author, createdAt, flags, inReplyTo, replyType },
    box: resizedBox(old, { width, height }),
    rotation, // on a turned sheet
  });
  store.transaction(() => {
    store.add(successor);
    for (const { id } of store.childrenOf(old.id)) store.update(id, { inReplyTo: successor.id });
    store.remove(old.id);
  }, reason);
}
