import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation } from "../../model/markupRecord";
import { OWN_APPEARANCE_KEY, OWN_XFDF_KEY } from "../ownKeys";
import { pause } from "../pauses";
import { FormerAnnotations } from "../writing/formerAnnotations";
import { ownEntries, SUBTYPE_OF } from "../writing/markupEntries";
import type { MarkupWriteOptions } from "../writing/markupWriteOptions";
import { SavedLooks } from "../writing/savedLooks";
import type { Entries } from "../writtenEntries";

const OWN_XFDF = new RegExp(`^/${OWN_XFDF_KEY} (.*)$`, "m");
/** With any of these an annotation has to be looked into. */
const UNSETTLED = new RegExp(`^/(?:${OWN_APPEARANCE_KEY}|Popup|IRT) `, "m");

interface Expected {
  readonly markup: Annotation;
  /** Lines of the annotation that tell how it looks. */
  readonly look: readonly string[];
}

/**
 * Finds the annotations that say and show what they should, by their text as this program writes it. Most of them do, and
 * taking them apart takes longer than all else in a save.
 */
export class SettledMarkups {
  /** By the XFDF as it stands in the annotation. */
  readonly #expected = new Map<string, Expected>();

  /** Of the document, only the pages are needed. Those in `asRead` are found by their objects. */
  static async of(
    document: PDFDocument,
    markups: readonly Annotation[],
    options: MarkupWriteOptions,
    asRead: ReadonlyMap<string, unknown>,
  ): Promise<SettledMarkups> {
    const settled = new SettledMarkups();
    const { layerFrom, measure } = options;
    const copied = new Set(markups.map(({ id }) => layerFrom?.(id)));
    const pages = document.getPageCount();
    const annotated = markups.filter(({ type, page }) => SUBTYPE_OF[type] && page < pages);
    const looks = new ExpectedLooks(document, asRead);
    await pause();
    await SavedLooks.for(document, annotated, looks, options);
    for (const [markup, look] of looks.expected) {
      await pause();
      const isAsked = copied.has(markup.id) || (measure !== undefined && markup.measure !== null);
      if (isAsked || markup.inReplyTo !== null) continue;
      const lines = document.context.obj(look).entries();
      settled.#expected.set(`${ownEntries(markup)[OWN_XFDF_KEY]}`, {
        markup,
        look: lines.map(([key, value]) => `\n${key} ${value}\n`),
      });
    }
    return settled;
  }

  /** The id of the markup that an annotation is right for; null for one that has to be looked into. */
  idOf(page: number, annotation: string): string | null {
    const own = OWN_XFDF.exec(annotation)?.[1] ?? "";
    const { markup, look = [] } = this.#expected.get(own) ?? {};
    if (markup?.page !== page || !annotation.includes("\n/AP ") || UNSETTLED.test(annotation)) return null;
    if (!look.every((line) => annotation.includes(line))) return null;
    this.#expected.delete(own); // copies of a page have the same annotations
    return markup.id;
  }
}

/** Takes note of the looks that markups are asked for. */
class ExpectedLooks extends FormerAnnotations {
  readonly expected = new Map<Annotation, Entries>();
  readonly #anyAnnotation: PDFDict;

  constructor(
    document: PDFDocument,
    private readonly asRead: ReadonlyMap<string, unknown>,
  ) {
    super(document, [], () => false, { staying: () => "none", isUndone: () => false });
    this.#anyAnnotation = document.catalog;
  }

  override stays(id: string): boolean {
    return this.asRead.has(id);
  }

  /** Those that keep the look of another program have to be looked into, or are found by their objects. */
  override withOwnLook(): PDFDict {
    return this.#anyAnnotation;
  }

  override shows(markup: Annotation, look: Entries): boolean {
    this.expected.set(markup, look);
    return true;
  }
}
