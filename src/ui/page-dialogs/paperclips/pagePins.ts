import type { EngineHandles } from "@app/state/engine-access/operations/engine";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";

/** A file that is pinned to a page. */
export interface PagePin {
  /** Its object in the file: "12 0 R". */
  readonly reference: string;
  readonly page: PageIndex;
  readonly rect: Rect;
  readonly name: string;
  readonly description: string;
}

/** An annotation in the renderer's names. It comes from the file, so nothing is taken for granted. */
interface PinAnnotation {
  readonly id?: unknown;
  readonly subtype?: unknown;
  readonly rect?: unknown;
  readonly contentsObj?: { readonly str?: unknown };
  readonly file?: { readonly filename?: unknown };
}

type PinnedDocument = Pick<EngineHandles["backend"], "readPage">;

/** The pins of an open drawing, read page by page when a page is first shown. */
export class PagePins {
  readonly #pages = new Map<PageIndex, readonly PagePin[] | "reading">();

  constructor(private readonly document: PinnedDocument) {}

  get isReading(): boolean {
    return [...this.#pages.values()].includes("reading");
  }

  /** None until they are read. */
  onPage(page: PageIndex): readonly PagePin[] {
    const pins = this.#pages.get(page);
    if (pins === undefined) void this.#read(page);
    return Array.isArray(pins) ? pins : [];
  }

  async #read(page: PageIndex): Promise<void> {
    this.#pages.set(page, "reading");
    try {
      const annotations = await (await this.document.readPage(page))?.getAnnotations({ intent: "display" });
      this.#pages.set(page, annotations?.flatMap((annotation) => pinOf(annotation, page) ?? []) ?? []);
    } catch {
      this.#pages.set(page, []); // a page that can't be read shows that itself
    }
  }
}

function pinOf({ id, subtype, rect, contentsObj, file }: PinAnnotation, page: PageIndex): PagePin | null {
  const [, object, generation] = /^(\d+)R(\d*)$/.exec(String(id)) ?? [];
  const numbers = Array.isArray(rect) || rect instanceof Float32Array ? Array.from<unknown>(rect) : [];
  if (subtype !== "FileAttachment" || object === undefined || numbers.length < 4) return null;
  if (!numbers.every((value): value is number => Number.isFinite(value))) return null;
  return {
    reference: `${object} ${generation || 0} R`,
    page,
    rect: rectFromArray(numbers),
    name: textOr(file?.filename, "attachment"),
    description: textOr(contentsObj?.str, ""),
  };
}

function textOr(value: unknown, other: string): string {
  return typeof value === "string" && value !== "" ? value : other;
}
