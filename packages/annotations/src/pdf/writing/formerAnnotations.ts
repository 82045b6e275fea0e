import { PDFDict, type PDFDocument, PDFName, type PDFObject, type PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation } from "../../model/markupRecord";
import { numberEntry } from "../page-measures/entries";
import { keptAppearanceOf, type MarkupEntry, nameIn, ReplyTargets } from "../reading";

/** The annotations that a file had before its markups are written into it. */
export class FormerAnnotations {
  readonly #byId: ReadonlyMap<string, MarkupEntry>;
  readonly #replaced: ReadonlySet<PDFDict>;
  readonly #takenRefs = new Set<PDFRef>();

  /** A note that tells the review state of a markup goes with it. */
  constructor(
    private readonly document: PDFDocument,
    entries: readonly MarkupEntry[],
    isReplaced: (entry: MarkupEntry) => boolean,
  ) {
    const replies = new ReplyTargets(entries);
    this.#byId = new Map(entries.map((entry) => [entry.id, entry]));
    const replaced = entries.filter((entry) => isReplaced(replies.reviewedBy(entry) ?? entry));
    this.#replaced = new Set(replaced.map(({ annotation }) => annotation));
  }

  /** What stays in a page's list, given as it is stored: all but the markups that are replaced, and their popups. */
  staying(stored: readonly PDFObject[]): PDFObject[] {
    const { context } = this.document;
    return stored.filter((entry) => {
      const annotation = context.lookup(entry);
      if (!(annotation instanceof PDFDict)) return true;
      const isPopup = nameIn(annotation, "Subtype") === "Popup";
      const subject = isPopup ? annotation.lookup(PDFName.of("Parent")) : annotation;
      return !(subject instanceof PDFDict && this.#replaced.has(subject));
    });
  }

  get(id: string): PDFDict | undefined {
    return this.#byId.get(id)?.annotation;
  }

  /** The annotation that a markup was read from and whose appearance it can keep. */
  withOwnLook({ id, page }: Annotation): PDFDict | null {
    const entry = this.#byId.get(id);
    return entry?.page === page && keptAppearanceOf(entry, true) ? entry.annotation : null;
  }

  flags(id: string): number | null {
    const annotation = this.get(id);
    return annotation ? (numberEntry(annotation, "F") ?? 0) : null;
  }

  layer(id: string): PDFObject | undefined {
    return this.get(id)?.get(PDFName.of("OC"));
  }

  /** The object of a replaced annotation, so that whatever refers to it finds the new one; each is given once. */
  takeRef(id: string): PDFRef | null {
    const entry = this.#byId.get(id);
    if (!entry?.ref || !this.#replaced.has(entry.annotation) || this.#takenRefs.has(entry.ref)) return null;
    this.#takenRefs.add(entry.ref);
    return entry.ref;
  }
}
