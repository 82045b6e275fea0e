import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromPoints, rectUnionAll, transformRect } from "@quorvel/core/geometry/rect";
import type { PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import type { ResourceScope } from "../../../pages/content/font-metrics/resourceScope";
import { readStreamBytes } from "../../../pages/content/streams/streamBytes";
import { type ContentItem, interpretContent } from "../../stream/interpreter";
import { parseContentStream } from "../../stream/operations/parseContentStream";

const MAX_DEPTH = 12;

/** Null for what draws nothing, or has no edge of its own. */
export function boundsOfItem(item: ContentItem): Rect | null {
  if (item.kind === "text")
    return item.glyphs.length > 0 ? rectFromPoints(item.glyphs.flatMap(({ quad }) => quad)) : null;
  return item.kind === "shading" ? null : item.bounds;
}

/** What content covers, whether or not a form's box lets it be seen. */
export class ContentReach {
  readonly #reaches = new Map<PDFStream, Rect | null>();

  /** In the form's own space. Null when it draws nothing. */
  of(form: PDFStream, scope: ResourceScope, depth = 0): Rect | null {
    const known = this.#reaches.get(form);
    if (known !== undefined) return known;
    this.#reaches.set(form, null); // one that draws itself reaches no further for it
    const bytes = depth < MAX_DEPTH ? readStreamBytes(form) : null;
    if (!bytes) return null;
    const inner = scope.child(form);
    const boxes = interpretContent(parseContentStream(bytes), inner).flatMap((item) => {
      if (item.kind !== "form") return boundsOfItem(item) ?? [];
      const reach = this.of(item.stream, inner, depth + 1);
      return reach ? [transformRect(item.ctm, reach)] : [];
    });
    const reach = boxes.length > 0 ? rectUnionAll(boxes) : null;
    this.#reaches.set(form, reach);
    return reach;
  }
}
