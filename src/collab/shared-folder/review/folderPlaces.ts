import { DraftTexts } from "@app/drawings/drafts/draftTexts";
import { besideOnNewSheets, markupOnNewSheets, type PageWay, type SheetWays } from "@app/drawings/drafts/pageWays";
import { sheetPlaces } from "@app/drawings/drafts/sheetPlaces";
import {
  likelyWay,
  readSheetPlace,
  type SavedPlace,
  type SheetPlace,
  type SheetWay,
  savedPlace,
} from "@app/model/sheets/sheetWays";
import type { PageScales } from "@app/state/app-store/appState";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { parseViewport, type SavedViewport, savedViewport } from "@quorvel/annotations/model/quantities/viewports";
import { invertMatrix, isIdentityMatrix } from "@quorvel/core/geometry/matrix";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { rectFromArray, transformRect } from "@quorvel/core/geometry/rect";
import type { XmlElement } from "@quorvel/core/guardedXml";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type DrawingScale, printedDrawingScale } from "@quorvel/measure/scales/drawingScale";
import { printedScale } from "@quorvel/measure/scales/scale";
import { attributeIn } from "../markupText";
import { type IssueWays, SheetIssues } from "./sheetIssues";
import { issueNames } from "./sheetNames";

/** How the sheets of a folder are stored, in its order, in everybody's file. */
export type SheetPlaces = readonly (SheetPlace | undefined)[];

/** What somebody's file tells of the folder's sheets. */
export interface ToldSheets {
  readonly places: SheetPlaces;
  readonly issues: IssueWays;
}

/** The pages of the drawing's file as they are now. */
interface PagesHere {
  readonly ids: readonly string[];
  readonly places: SheetPlaces;
  readonly names: readonly string[];
}

type PagesOfDrawing = Pick<Drawing, "bytes" | "file" | "pageIds">;

const MOST_PLACES = 5000;
/** Digits behind the point that tell places apart. What is carried to and fro differs in later ones. */
const TOLD_DIGITS = 6;
const LONG_NUMBER = /(?<![\w.-])-?\d+\.\d{7,}(?:e-\d+)?(?![\w.-])/g;
const NUMBER = /(?<![\w.-])-?\d+(?:\.\d+(?:e-\d+)?)?(?![\w.-])/g;

/**
 * The folder tells places and scales as on the sheets that it knew first. Another program may store the next issue of a sheet
 * turned, with its origin elsewhere or in half its size: to whoever has that one, and from them, all that lies on it is carried
 * over.
 */
export class FolderPlaces {
  readonly #texts = new DraftTexts();
  /** By the markups' ids, as the folder had them last. */
  readonly #known = new Map<string, string>();
  #content: Drawing["bytes"] | Drawing["file"] = null;
  #here: PagesHere = { ids: [], places: [], names: [] };
  readonly #issues = new SheetIssues();
  #told: SheetPlaces = [];
  #toFolder: SheetWays = new Map();
  #toDrawing: SheetWays = new Map();
  #unsure: readonly PageIndex[] = [];
  #carried = new WeakMap<Annotation, Annotation>();

  get told(): ToldSheets {
    return { places: this.#told, issues: this.#issues.told };
  }

  /** Pages of the drawing that have another shape than the folder's: nothing tells where on them the others' markups belong. */
  get unsure(): readonly PageIndex[] {
    return this.#unsure;
  }

  /** Whoever opens the file with a new sheet now would take the others' markups to lie elsewhere on it. */
  isUntold(told: readonly ToldSheets[]): boolean {
    return [...this.#issues.told.keys()].some((name) => told.every(({ issues }) => !issues.has(name)));
  }

  /** To be told of sheets that take the place of others, before the drawing has them. */
  replaced(from: PagesOfDrawing, to: PagesOfDrawing, ways: SheetWays): void {
    const { ids } = this.#here;
    this.#issues.note(from, to, ways, (id) => this.#toDrawing.get(ids.indexOf(id)));
  }

  /** Looks how the drawing's pages are stored now: they can be replaced at any time. */
  async look(drawing: PagesOfDrawing): Promise<void> {
    const present = () => drawing.bytes ?? drawing.file;
    while (present() !== this.#content) {
      const [content, ids, before] = [present(), drawing.pageIds, this.#here];
      const replaced = await this.#issues.look();
      const found = content && (await Promise.all([sheetPlaces(content), issueNames(content)]).catch(() => null));
      this.#here = { ids, places: found?.[0] ?? [], names: found?.[1] ?? [] };
      this.#content = content;
      for (const [page, name] of this.#here.names.entries()) {
        const former = replaced.get(ids[page]!) ?? before.names[before.ids.indexOf(ids[page]!)];
        if (former !== undefined && former !== name) this.#issues.renamed(former, name);
      }
    }
  }

  /** `told` stands in people's files, the person's own first. */
  settle(told: readonly ToldSheets[], toDrawing: PageWay, count: number): void {
    const { places: here, names } = this.#here;
    for (const { issues } of told) this.#issues.learn(issues);
    this.#told = Array.from({ length: count }, (_, place) => {
      const known = told.find(({ places }) => places[place])?.places[place];
      // Until the person's file tells it, too, that of others counts: they may have begun from another issue.
      return known ?? this.#told[place] ?? here[toDrawing(place)];
    });
    const [toFolder, onto] = [new Map<PageIndex, SheetWay>(), new Map<PageIndex, SheetWay>()];
    for (const [place, before] of this.#told.entries()) {
      const page = toDrawing(place);
      const after = here[page];
      if (!before || !after) continue;
      const there = this.#issues.told.get(names[page] ?? "") ?? likelyWay(before, after);
      if (isIdentityMatrix(there.way) && !there.isGuess) continue;
      onto.set(page, there);
      toFolder.set(page, { way: invertMatrix(there.way), print: 1 / there.print });
    }
    this.#unsure = [...onto].flatMap(([page, { isGuess }]) => (isGuess ? [page] : []));
    if (JSON.stringify([...toFolder]) === JSON.stringify([...this.#toFolder])) return;
    this.#toFolder = toFolder;
    this.#toDrawing = onto;
    this.#carried = new WeakMap();
  }

  /** Writes the drawing's markups for the folder, as its pages are now; null for one that has no place there. */
  writer(toFile: PageWay): (markup: Annotation) => string | null {
    const [ways, carried] = [this.#toFolder, this.#carried];
    return (markup) => {
      const there = carried.get(markup) ?? markupOnNewSheets(markup, ways);
      carried.set(markup, there);
      const written = this.#texts.element(there, toFile)?.replace(/\r\n?/g, "\n") ?? null;
      const known = this.#known.get(markup.id);
      const text =
        written !== null && there !== markup && known !== undefined ? withNumbersOf(known, written) : written;
      if (text !== null) this.#known.set(markup.id, text);
      return text;
    };
  }

  /** A markup of the folder, by now on its page of the drawing, where it belongs there. */
  placed(markup: Annotation, payload: string): Annotation {
    this.#known.set(attributeIn(payload, "name") ?? "", payload);
    return markupOnNewSheets(markup, this.#toDrawing);
  }

  besideToFolder(elements: readonly XmlElement[]): readonly XmlElement[] {
    return besideOnNewSheets(elements, this.#toFolder);
  }

  viewportsToFolder(viewports: readonly SavedViewport[]): SavedViewport[] {
    return viewports.map((viewport) => carriedViewport(viewport, viewport.page, this.#toFolder));
  }

  scalesToFolder(scales: PageScales): PageScales {
    const told = Object.entries(scales).map(([number, scale]) => {
      const print = this.#toFolder.get(Number(number) - 1)?.print;
      return [number, printed(scale, print)];
    });
    return Object.fromEntries(told);
  }

  /** `page` is the drawing's. */
  scaleToDrawing(scale: DrawingScale | null, page: PageIndex): DrawingScale | null {
    return scale && printed(scale, this.#toDrawing.get(page)?.print);
  }

  /** `page` is the drawing's. */
  viewportToDrawing(viewport: SavedViewport, page: PageIndex): SavedViewport {
    return carriedViewport(viewport, page, this.#toDrawing);
  }
}

function printed(scale: DrawingScale, print = 1): DrawingScale {
  return print === 1 ? scale : printedDrawingScale(scale, print);
}

function carriedViewport(viewport: SavedViewport, page: PageIndex, ways: SheetWays): SavedViewport {
  const sheet = ways.get(page);
  const read = sheet && parseViewport(viewport, Number.POSITIVE_INFINITY);
  if (!read) return viewport;
  const { x1, y1, x2, y2 } = transformRect(sheet.way, rectFromArray(viewport.box));
  const { scale } =
    sheet.print === 1 ? viewport : savedViewport({ ...read, scale: printedScale(read.scale, sheet.print) });
  return { ...viewport, scale, box: [x1, y1, x2, y2].map((value) => roundTo(value, TOLD_DIGITS)) };
}

/** Texts of the same markup are compared letter by letter: numbers that mean the same are written as they were. */
export function withNumbersOf(known: string, text: string): string {
  if (text === known) return text; // two of its numbers may differ only in later digits
  const numbers = new Map((known.match(NUMBER) ?? []).map((number) => [roundTo(Number(number), TOLD_DIGITS), number]));
  return text.replace(LONG_NUMBER, (number) => numbers.get(roundTo(Number(number), TOLD_DIGITS)) ?? number);
}

export function savedPlaces(places: SheetPlaces): readonly (SavedPlace | null)[] {
  return places.map((place) => (place ? savedPlace(place) : null));
}

export function readSheetPlaces(list: unknown): SheetPlaces {
  return Array.isArray(list) ? list.slice(0, MOST_PLACES).map(readSheetPlace) : [];
}
