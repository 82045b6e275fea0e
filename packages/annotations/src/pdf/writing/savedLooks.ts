import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { countNumbers } from "../../drawing/count-markers/countSummary";
import { type SavedPage, shownBeside, withSavedLook } from "../../measuring/takeoff/savedLook";
import type { Annotation } from "../../model/markupRecord";
import { pageBoxOf } from "../pageMeasures";
import { type DrawnMarkup, pageRotationOf } from "./appearanceWriter";
import type { Entries } from "./entries";
import type { FormerAnnotations } from "./formerAnnotations";
import type { MarkupWriteOptions } from "./options";

/** What the markups of one file look like in other programs. */
export class SavedLooks {
  readonly #pages: readonly SavedPage[];
  readonly #numbers: ReadonlyMap<string, number>;
  readonly #drawn: ReadonlyMap<Annotation, DrawnMarkup>;

  constructor(
    document: PDFDocument,
    markups: readonly Annotation[],
    private readonly former: FormerAnnotations,
    private readonly options: MarkupWriteOptions,
  ) {
    const pages = document.getPages();
    this.#pages = pages.map((page) => ({ bounds: pageBoxOf(page.node), rotation: pageRotationOf(page) }));
    this.#numbers = countNumbers(markups);
    const changed = markups.filter((markup) => !this.kept(markup) && !former.shows(markup, this.entries(markup)));
    this.#drawn = new Map(changed.map((markup) => [markup, this.#lookOf(markup)]));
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

  /** By these the annotation tells whether its appearance still shows the right thing. */
  entries(markup: Annotation): Entries {
    return { QuorvelShown: shownBeside(markup, this.#pages[markup.page], this.#numbers.get(markup.id)) };
  }

  #lookOf(markup: Annotation): DrawnMarkup {
    try {
      return withSavedLook(markup, this.#pages[markup.page], this.#numbers.get(markup.id));
    } catch {
      return markup; // drawing it fails too, which the writer of appearances reports
    }
  }
}
