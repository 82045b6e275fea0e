import type { Annotation, StampMarkup } from "@quorvel/annotations/model/markupRecord";
import type { KeptAppearance } from "@quorvel/annotations/pdf/reading";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { invertMatrix, type Matrix, multiplyMatrices, rectArea, rectHeight, rectWidth } from "@quorvel/core/geometry";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import type { OwnLook } from "@quorvel/viewer/layers/markup-and-highlight";
import { boxFrame } from "@quorvel/viewer/painting/canvas";

interface Look {
  readonly appearance: KeptAppearance;
  /** As it was read: a changed markup is another record, and is drawn anew. */
  markup: Annotation;
  /** What it says, once that was asked for. */
  text?: string;
  /** The file now has the markup as it was changed. */
  isReplaced?: true;
  scale: number;
  picture: OwnLook | null | undefined;
  /** Of the picture. */
  pixels: number;
  usedAt: number;
}

/** What all pictures together may have. Those of the last paint stay in any case. */
const MAX_PIXELS = 48e6;
const LONGEST_PAINT_MS = 1000;

/**
 * The markups of other programs, drawn as their file draws them for as long as nobody changes them. Stamps take their
 * pictures along, since nothing else tells what is on them.
 */
export class OwnLooks {
  readonly #looks = new Map<string, Look>();

  constructor(
    private readonly document: PdfDocument,
    private readonly redraw: (page: number) => void,
  ) {}

  read(appearances: readonly KeptAppearance[], markupOf: (id: string) => Annotation | undefined): void {
    for (const appearance of appearances) {
      const markup = markupOf(appearance.id);
      if (markup) this.#looks.set(appearance.id, { appearance, markup, scale: 0, picture: null, pixels: 0, usedAt: 0 });
    }
  }

  isUnchanged(markup: Annotation): boolean {
    const look = this.#looks.get(markup.id);
    return look?.markup === markup && !look.isReplaced;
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

  /** To be told what was saved, and what of it was unchanged: the file has lost the own looks of all else but stamps. */
  noteSaved(markups: readonly Annotation[], unchanged: ReadonlySet<Annotation>): void {
    const saved = new Map(markups.map((markup) => [markup.id, markup]));
    for (const [id, look] of this.#looks) {
      const markup = saved.get(id);
      if (markup && unchanged.has(markup)) continue;
      if (markup && hasPicture(markup)) look.isReplaced = true;
      else this.#looks.delete(id);
    }
  }

  /** Null until the first picture is there; a sharper one takes its place later. */
  pictureOf(markup: Annotation, scale: number): OwnLook | null | undefined {
    const look = this.#looks.get(markup.id);
    if (!look) return undefined;
    const move = look.markup === markup ? undefined : moveOf(look.markup, markup);
    if (move === null) return undefined;
    look.usedAt = performance.now();
    const wanted = 2 ** Math.ceil(Math.log2(scale)); // not another one for each step of a zoom
    if (wanted > look.scale) void this.#draw(look, wanted);
    return look.picture && move ? { ...look.picture, move } : look.picture;
  }

  async #draw(look: Look, scale: number): Promise<void> {
    look.scale = scale;
    const { page, pdfId, rect } = look.appearance;
    const drawn = await this.document.markupAppearance(page, pdfId, rect, scale);
    if (look.scale !== scale) return;
    look.picture = drawn ? { image: drawn.canvas, rect: drawn.rect } : undefined;
    look.pixels = drawn ? drawn.width * drawn.height : 0;
    this.#dropUnused();
    this.redraw(page);
  }

  #dropUnused(): void {
    const looks = [...this.#looks.values()].sort((a, b) => b.usedAt - a.usedAt);
    let pixels = 0;
    for (const look of looks) {
      pixels += look.pixels;
      const isUsed = looks[0].usedAt - look.usedAt < LONGEST_PAINT_MS;
      if (pixels > MAX_PIXELS && look.pixels > 0 && !isUsed) {
        Object.assign(look, { scale: 0, picture: null, pixels: 0 });
      }
    }
  }
}

function hasPicture(markup: Annotation): markup is StampMarkup {
  return markup.type === "stamp" && !markup.image;
}

/** Null for markups that are drawn anew once they have changed. */
function moveOf(from: Annotation, to: Annotation): Matrix | null {
  if (!hasPicture(from) || !hasPicture(to) || rectArea(from.box) === 0) return null;
  return multiplyMatrices(invertMatrix(placeOf(from)), placeOf(to));
}

/** From a square of size one to the box of a stamp. */
function placeOf({ box, rotation }: StampMarkup): Matrix {
  return multiplyMatrices([rectWidth(box), 0, 0, rectHeight(box), 0, 0], boxFrame(box, rotation));
}
