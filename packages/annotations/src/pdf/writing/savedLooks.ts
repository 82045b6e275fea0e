import type { Rect } from "@quorvel/core/geometry/geometry";
import { groupBy } from "@quorvel/core/groupBy";
import { PDFArray, type PDFDict, type PDFDocument, PDFName, type PDFPage } from "@quorvel/pdf/library/pdfLibrary";
import { type SavedPage, savedPage, shownBeside, withSavedLook } from "../../measuring/takeoff/savedLook";
import { isCountMarker } from "../../model/data-records/countStyle";
import type { Annotation } from "../../model/markupRecord";
import { countNumbers } from "../../model/quantities/countSummary";
import { SHOWN_KEY } from "../ownKeys";
import { pageBoxOf, userUnitOf } from "../page-measures/rectilinear";
import { pause } from "../pauses";
import type { MarkupSubtype } from "../reading/markupSubtypes";
import type { Entries } from "../writtenEntries";
import { type DrawnMarkup, pageRotationOf } from "./appearanceWriter";
import type { FormerAnnotations } from "./formerAnnotations";
import { SUBTYPE_OF } from "./markupEntries";
import type { MarkupWriteOptions } from "./markupWriteOptions";

interface KnownPage {
  readonly markups: readonly Annotation[];
  readonly shape: string;
  readonly textLines: readonly Rect[] | undefined;
  readonly saved: SavedPage;
}

/** By their first markup: each save asks twice for every page, and most are as they were at the last one. */
const knownPages = new WeakMap<Annotation, KnownPage>();

function pageWith(markups: readonly Annotation[], page: PDFPage, textLines?: readonly Rect[]): SavedPage {
  const [bounds, rotation, userUnit] = [pageBoxOf(page.node), pageRotationOf(page), userUnitOf(page.node)];
  const shape = JSON.stringify([bounds, rotation, userUnit]);
  const known = knownPages.get(markups[0]);
  const isKnown = known?.shape === shape && known.textLines === textLines && known.markups.length === markups.length;
  if (isKnown && known.markups.every((markup, index) => markup === markups[index])) return known.saved;
  const saved = savedPage(markups, bounds, rotation, textLines, userUnit);
  if (markups.length > 0) knownPages.set(markups[0], { markups, shape, textLines, saved });
  return saved;
}

/** What the markups of one file look like in other programs. */
export class SavedLooks {
  readonly #pages: readonly SavedPage[];
  readonly #numbers: ReadonlyMap<string, number>;
  readonly #drawn = new Map<Annotation, DrawnMarkup>();

  private constructor(
    document: PDFDocument,
    markups: readonly Annotation[],
    private readonly former: FormerAnnotations,
    private readonly options: MarkupWriteOptions,
  ) {
    const byPage = groupBy(markups, ({ page }) => page);
    this.#pages = document
      .getPages()
      .map((page, index) => pageWith(byPage.get(index) ?? [], page, options.textLines?.get(index)));
    this.#numbers = countNumbers(markups);
  }

  static async for(
    document: PDFDocument,
    markups: readonly Annotation[],
    former: FormerAnnotations,
    options: MarkupWriteOptions,
  ): Promise<SavedLooks> {
    const looks = new SavedLooks(document, markups, former, options);
    for (const markup of markups) {
      await pause();
      const isRight = former.stays(markup.id) || looks.kept(markup) || looks.#isInFile(markup);
      if (!isRight) looks.#drawn.set(markup, looks.#lookOf(markup));
    }
    return looks;
  }

  /** The markups that have to be drawn. */
  get drawn(): readonly DrawnMarkup[] {
    return [...this.#drawn.values()];
  }

  /** The annotation that a markup was read from, when it keeps the look that another program gave it. */
  kept(markup: Annotation): PDFDict | null {
    return this.options.keepOwn?.(markup) ? this.former.withOwnLook(markup) : null;
  }

  /** Undefined for a markup whose annotation in the file looks right already. */
  of(markup: Annotation): DrawnMarkup | undefined {
    return this.#drawn.get(markup);
  }

  /**
   * The kind of annotation that a markup is to other programs. On a turned page they turn the icons of notes upright, each
   * about another point: there the symbol of a count stands where it should only as a stamp.
   */
  subtypeOf(markup: Annotation): MarkupSubtype | undefined {
    const isTurnedCount = isCountMarker(markup) && this.#pages[markup.page].rotation !== 0;
    return isTurnedCount ? "Stamp" : SUBTYPE_OF[markup.type];
  }

  /** By these the annotation tells whether its appearance still shows the right thing. */
  entries(markup: Annotation): Entries {
    return { [SHOWN_KEY]: shownBeside(markup, this.#pages[markup.page], this.#numbers.get(markup.id)) };
  }

  #isInFile(markup: Annotation): boolean {
    const entries = this.entries(markup);
    if (this.former.shows(markup, entries)) return true;
    const { textLines } = this.options;
    if (!textLines || textLines.has(markup.page) || markup.type === "text") return false;
    // Nobody knows here where the label would stand: the text that it keeps clear of was not read.
    const shown = entries[SHOWN_KEY];
    const rank = this.former.get(markup.id)?.lookup(PDFName.of(SHOWN_KEY));
    if (!Array.isArray(shown) || !(rank instanceof PDFArray)) return false;
    return this.former.shows(markup, { [SHOWN_KEY]: rank }) && `${rank.get(0)}` === `${shown[0]}`;
  }

  #lookOf(markup: Annotation): DrawnMarkup {
    try {
      return withSavedLook(markup, this.#pages[markup.page], this.#numbers.get(markup.id));
    } catch {
      return markup; // drawing it fails too, which the writer of appearances reports
    }
  }
}
