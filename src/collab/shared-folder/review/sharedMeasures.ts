import { SCALES, VIEWPORTS } from "@app/adapter/markups/exchange/drawingElements";
import { entriesOf, type PageWay } from "@app/drawings/drafts/pageWays";
import { countText } from "@app/model/wording";
import type { PageScales } from "@app/state/app-store/appState";
import { parseViewport, type SavedViewport, savedViewport } from "@quorvel/annotations/model/quantities/viewports";
import { readPageScales } from "@quorvel/annotations/pdf/page-measures/pageScales";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { type DrawingScale, metresPerPoint } from "@quorvel/measure/scales/drawingScale";
import { nameOfAll } from "../../tellDeletion";
import { shortHash } from "../shortHash";

/** How a page is measured: by its own scale, and by those of its viewports. */
export interface PageMeasures {
  readonly scale: DrawingScale | null;
  readonly viewports: readonly SavedViewport[];
}

/** What somebody has set for a page. */
export interface MeasuresNews extends PageMeasures {
  /** Counted from 0, as the folder counts them. */
  readonly page: PageIndex;
  /** In ms; of several people's news the latest counts. */
  readonly at: number;
  /** Marks of what the page had before: whoever still has one of those takes over the news. */
  readonly former: readonly string[];
  /** Whose file it stands in. */
  readonly by?: string;
}

type MeasuresByPage = ReadonlyMap<PageIndex, PageMeasures>;

export const UNMEASURED: PageMeasures = { scale: null, viewports: [] };
const MOST_NEWS = 5000;
const MOST_FORMER = 20;
const MAX_MARK = 20;
/** The last millisecond that a date can tell. */
const MAX_TIME = 8.64e15;

/** Keeps the pages of one drawing at the same scales for everybody: else one sheet would measure differently for each. */
export class SharedMeasures {
  /** As they were at the end of the last pass. */
  #last: MeasuresByPage | null = null;
  readonly #own = new Map<PageIndex, MeasuresNews>();

  /** All that the person has set, for their file. */
  get own(): readonly MeasuresNews[] {
    return [...this.#own.values()];
  }

  /**
   * Notes what the person has set since the last pass, and gives what the drawing should take over. It may lack pages of the
   * file, which `toDrawing` tells. `inFile` is how its file is measured.
   */
  pass(
    present: MeasuresByPage,
    toDrawing: PageWay,
    own: readonly MeasuresNews[],
    others: readonly MeasuresNews[],
    inFile = present,
  ): MeasuresNews[] {
    const isFirst = !this.#last;
    const last = this.#last ?? inFile;
    if (isFirst) for (const news of own) this.#own.set(news.page, news);
    const latest = new Map<PageIndex, MeasuresNews>();
    for (const news of [...others, ...this.#own.values()]) {
      if (isLater(news, latest.get(news.page))) latest.set(news.page, news);
    }
    for (const page of new Set([...last.keys(), ...present.keys()])) {
      const before = markOf(last.get(page));
      if (toDrawing(page) < 0 || before === markOf(present.get(page))) continue;
      const known = latest.get(page);
      // Drafts bring back what the folder has known for long.
      if (isFirst && known && [markOf(known), ...known.former].includes(markOf(present.get(page)))) continue;
      const { at = 0, former = [] } = known ?? {};
      const news = {
        ...{ page, ...UNMEASURED, ...present.get(page) },
        at: Math.min(Math.max(Date.now(), at + 1), MAX_TIME),
        former: [before, ...former].slice(0, MOST_FORMER),
      };
      this.#own.set(page, news);
      latest.set(page, news);
    }
    return [...latest.values()].filter((news) => {
      if (toDrawing(news.page) < 0) return false;
      const mark = markOf(present.get(news.page));
      const own = this.#own.get(news.page);
      return mark !== markOf(news) && (news.former.includes(mark) || (own !== undefined && mark === markOf(own)));
    });
  }

  /** How the drawing is measured once it has taken over the news: none of that was set by the person. */
  end(present: MeasuresByPage, toDrawing: PageWay): void {
    const gone = [...(this.#last ?? [])].filter(([page]) => toDrawing(page) < 0);
    this.#last = new Map([...gone, ...present]);
  }
}

/**
 * Everybody comes to the same answer, also about what was set in the same millisecond: the last one there is, where a file
 * says so, after which nobody could set anything else.
 */
function isLater(news: MeasuresNews, other: MeasuresNews | undefined): boolean {
  if (!other || news.at !== other.at) return !other || news.at > other.at;
  const [mark, otherMark] = [markOf(news), markOf(other)];
  const follows = news.former.includes(otherMark);
  return follows === other.former.includes(mark) ? mark > otherMark : follows;
}

/** The scales and viewports of a drawing, by the pages as the folder counts them. */
export function measuresByPage(
  scales: PageScales,
  viewports: readonly SavedViewport[],
  toFile: PageWay,
): MeasuresByPage {
  const found = new Map<PageIndex, PageMeasures>();
  const add = (page: PageIndex, measures: Partial<PageMeasures>) => {
    const place = toFile(page);
    if (place >= 0) found.set(place, { ...UNMEASURED, ...found.get(place), ...measures });
  };
  for (const [number, scale] of Object.entries(scales)) add(Number(number) - 1, { scale });
  for (const { page } of viewports) add(page, { viewports: viewports.filter((viewport) => viewport.page === page) });
  return found;
}

/** The same of the elements that a file has beside its markups. */
export function measuresInElements(elements: readonly XmlElement[], toFile: PageWay): MeasuresByPage {
  const listIn = (wanted: string) => {
    const element = elements.find(({ name }) => name === wanted);
    return (element && entriesOf(element)) ?? [];
  };
  const scales = readPageScales(listIn(SCALES), Number.POSITIVE_INFINITY).map(({ page, scale }) => [page, scale]);
  const viewports = listIn(VIEWPORTS).flatMap((entry) => parseViewport(entry, Number.POSITIVE_INFINITY) ?? []);
  return measuresByPage(Object.fromEntries(scales), viewports.map(savedViewport), toFile);
}

/** The entries of a list that somebody's file holds; what is unusable is left out. */
export function readMeasuresNews(list: unknown): MeasuresNews[] {
  return Array.isArray(list) ? list.slice(0, MOST_NEWS).flatMap((entry) => readNews(entry) ?? []) : [];
}

function readNews(entry: unknown): MeasuresNews | null {
  if (!isPlainObject(entry)) return null;
  const { page, at, scale, viewports, former } = entry;
  if (typeof page !== "number" || !Number.isInteger(page) || page < 0) return null;
  if (typeof at !== "number" || !(at > 0 && at <= MAX_TIME)) return null;
  const [read] = isPlainObject(scale) ? readPageScales([{ ...scale, page: 1 }], 1) : [];
  if (scale && !read) return null;
  const marks = Array.isArray(former) ? former.slice(0, MOST_FORMER) : [];
  return {
    ...{ page, at, scale: read?.scale ?? null },
    viewports: (Array.isArray(viewports) ? viewports : []).flatMap((viewport) => {
      const sound = parseViewport({ ...viewport, page: 0 }, 1);
      return sound ? { ...savedViewport(sound), page } : [];
    }),
    former: marks.filter((mark) => typeof mark === "string" && mark.length <= MAX_MARK),
  };
}

export function measuresNewsText(news: readonly MeasuresNews[], toDrawing: PageWay): string {
  const who = nameOfAll(news.map(({ by }) => by));
  if (news.length > 1) return `${who} changed the scales of ${countText(news.length, "page")}.`;
  const [{ page, scale, viewports }] = news;
  const where = `page ${toDrawing(page) + 1}`;
  if (viewports.length > 0) return `${who} changed the scales of ${where}.`;
  return scale ? `${who} set the scale of ${where} to ${scale.label}.` : `${who} removed the scale of ${where}.`;
}

/** Tells measures from others. Programs write the same ones in different ways. */
function markOf({ scale, viewports }: PageMeasures = UNMEASURED): string {
  const parts = viewports.map((viewport) => [viewport.scale, viewport.name, ...viewport.box.map(Math.round)].join(" "));
  return shortHash([scale ? metresPerPoint(scale).toPrecision(6) : "", ...parts.sort()].join("\n"));
}
