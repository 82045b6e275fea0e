import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { KeptAppearance } from "@quorvel/annotations/pdf/reading";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import type { OwnLook } from "@quorvel/viewer/layers/markup-and-highlight";

interface Look {
  readonly appearance: KeptAppearance;
  /** As it was read: a changed markup is another record, and is drawn anew. */
  markup: Annotation;
  /** What it says, once that was asked for. */
  text?: string;
  scale: number;
  picture: OwnLook | null | undefined;
}

/** The markups of other programs, drawn as their file draws them for as long as nobody changes them. */
export class OwnLooks {
  readonly #looks = new Map<string, Look>();

  constructor(
    private readonly document: PdfDocument,
    private readonly redraw: (page: number) => void,
  ) {}

  read(appearances: readonly KeptAppearance[], markupOf: (id: string) => Annotation | undefined): void {
    for (const appearance of appearances) {
      const markup = markupOf(appearance.id);
      if (markup) this.#looks.set(appearance.id, { appearance, markup, scale: 0, picture: null });
    }
  }

  isUnchanged(markup: Annotation): boolean {
    return this.#looks.get(markup.id)?.markup === markup;
  }

  /** Undoing brings markups back as they were, but as other records. */
  recognise(markups: readonly Annotation[]): void {
    for (const markup of markups) {
      const look = this.#looks.get(markup.id);
      if (!look) continue;
      look.text ??= writeXfdf([look.markup]);
      if (writeXfdf([markup]) === look.text) look.markup = markup;
    }
  }

  /** All others have lost their own looks to the file, which was saved without them. */
  keepOnly(markups: Iterable<Annotation>): void {
    const kept = new Set(Array.from(markups, ({ id }) => id));
    for (const id of this.#looks.keys()) if (!kept.has(id)) this.#looks.delete(id);
  }

  /** Null until the first picture is there; a sharper one takes its place later. */
  pictureOf(markup: Annotation, scale: number): OwnLook | null | undefined {
    const look = this.#looks.get(markup.id);
    if (look?.markup !== markup) return undefined;
    if (scale > look.scale) void this.#draw(look, scale);
    return look.picture;
  }

  async #draw(look: Look, scale: number): Promise<void> {
    look.scale = scale;
    const { page, pdfId, rect } = look.appearance;
    const drawn = await this.document.markupAppearance(page, pdfId, rect, scale);
    if (look.scale !== scale) return;
    look.picture = drawn ? { image: drawn.canvas, rect: drawn.rect } : undefined;
    this.redraw(page);
  }
}
