import type { Rect } from "@quorvel/core/geometry/geometry";
import { quadCentre } from "@quorvel/core/geometry/quad";
import { rectContainsPoint } from "@quorvel/core/geometry/rect";
import { interpretContent } from "@quorvel/editing/content/stream/interpreter";
import { parseContentStream } from "@quorvel/editing/content/stream/operations/parseContentStream";
import { FontCache, ResourceScope } from "@quorvel/editing/pages/content/font-metrics/resourceScope";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import { lookupEntry } from "@quorvel/editing/pages/frame/resolvedValues";
import { PDFDict, type PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { arrayNumbers, type FileWidget } from "./fileFields";

/** In bytes; longer ones are pictures of something else. */
const MAX_LOOK = 1024 * 1024;
/** Some programs put the text of a field into a picture within its picture. */
const MAX_DEPTH = 3;

/** The ground of the field itself covers so much of its width and height. */
const GROUND = 0.9;
/** Some programs leave them among the letters, though fonts have no names for them. */
const LINE_BREAKS = new Set([10, 13]);
/** Operators that fill a path. */
const FILLS = /^[fFbB]/;

interface ShownText {
  readonly text: string;
  /** It stands on a ground of its own. */
  readonly isMarked: boolean;
}

/** Reads what the pictures say that a file has of its fields. */
export class ShownTexts {
  readonly #scope: ResourceScope;

  constructor(document: PDFDocument) {
    const shared = lookupEntry(document.catalog, "AcroForm");
    const resources = shared instanceof PDFDict ? lookupEntry(shared, "DR") : undefined;
    this.#scope = new ResourceScope(
      document,
      resources instanceof PDFDict ? resources : undefined,
      new FontCache(document),
    );
  }

  /** Null where nobody can tell, as with letters that the font has no names for. Empty for a field without a picture. */
  of(widget: Pick<FileWidget, "dict">): string | null {
    return this.#textsOf(widget)?.reduce((all, { text }) => all + text, "") ?? null;
  }

  /** The choices that a list's picture marks: those that stand on a ground of their own. Null where nobody can tell. */
  markedIn(widget: Pick<FileWidget, "dict">): readonly string[] | null {
    return this.#textsOf(widget)?.flatMap(({ text, isMarked }) => (isMarked ? [text] : [])) ?? null;
  }

  #textsOf({ dict }: Pick<FileWidget, "dict">): readonly ShownText[] | null {
    const looks = lookupEntry(dict, "AP");
    const look = looks instanceof PDFDict ? lookupEntry(looks, "N") : undefined;
    return look instanceof PDFStream ? this.#read(look, this.#scope, MAX_DEPTH) : [];
  }

  #read(look: PDFStream, outer: ResourceScope, depth: number): readonly ShownText[] | null {
    const bytes = readStreamBytes(look, MAX_LOOK);
    if (!bytes || depth === 0) return null;
    const scope = outer.child(look);
    const box = arrayNumbers(lookupEntry(look.dict, "BBox"));
    const texts: ShownText[] = [];
    const grounds: Rect[] = [];
    for (const item of interpretContent(parseContentStream(bytes), scope)) {
      if (item.kind === "path" && FILLS.test(item.paint) && !coversBox(item.bounds, box)) grounds.push(item.bounds);
      else if (item.kind === "text") {
        const letters = item.glyphs.map(({ unicode, code }) => unicode ?? (LINE_BREAKS.has(code) ? "\n" : null));
        if (letters.includes(null)) return null;
        const text = letters.join("");
        const [first] = item.glyphs;
        const isMarked =
          first !== undefined && grounds.some((ground) => rectContainsPoint(ground, quadCentre(first.quad)));
        texts.push({ text, isMarked });
      } else if (item.kind === "form") {
        const inner = this.#read(item.stream, scope, depth - 1);
        if (!inner) return null;
        texts.push(...inner);
      }
    }
    return texts;
  }
}

function coversBox({ x1, y1, x2, y2 }: Rect, [left = 0, bottom = 0, right = 0, top = 0]: readonly number[]): boolean {
  return x2 - x1 > GROUND * Math.abs(right - left) && y2 - y1 > GROUND * Math.abs(top - bottom);
}
