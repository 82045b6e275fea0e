/** Pieces of ink that make up one letter. */
import { rectUnion } from "@quorvel/core/geometry/rect";
import { type InkComponent, inkComponents } from "../../inkMap";
import type { PixelMap } from "../../pixelMaps";
import type { PixelBox } from "../../scanPixels";

export interface LetterGroup {
  readonly box: PixelBox;
  /** The marks of its pieces. */
  readonly ids: ReadonlySet<number>;
}

/** From left to right. `counts` tells the pieces that belong to letters from specks and neighbours. */
export function letterGroups(
  map: PixelMap,
  counts: (component: InkComponent) => boolean,
): { labels: Int32Array; groups: LetterGroup[] } {
  const { labels, components } = inkComponents(map);
  const groups: LetterGroup[] = [];
  for (const { id, box } of components.filter(counts).sort((a, b) => a.box.x1 - b.box.x1)) {
    const piece = { box, ids: new Set([id]) };
    const last = groups.at(-1);
    if (last && standsOver(last.box, box)) groups.splice(-1, 1, joinedGroups(last, piece));
    else groups.push(piece);
  }
  return { labels, groups };
}

/** Whether they share more than half of the narrower one's columns, as a dot and its stem do. */
function standsOver(a: PixelBox, b: PixelBox): boolean {
  const shared = Math.min(a.x2, b.x2) - Math.max(a.x1, b.x1);
  return shared > 0.5 * Math.min(a.x2 - a.x1, b.x2 - b.x1);
}

export function joinedGroups(a: LetterGroup, b: LetterGroup): LetterGroup {
  return { box: rectUnion(a.box, b.box), ids: new Set([...a.ids, ...b.ids]) };
}

/** The group's own ink, cut out of the map. */
export function inkOfGroup({ width, on }: PixelMap, labels: Int32Array, { box, ids }: LetterGroup): PixelMap {
  const size = { width: box.x2 - box.x1, height: box.y2 - box.y1 };
  const own = new Uint8Array(size.width * size.height);
  for (let pixel = 0; pixel < own.length; pixel++) {
    const source = (box.y1 + Math.floor(pixel / size.width)) * width + box.x1 + (pixel % size.width);
    if (on[source] && ids.has(labels[source]!)) own[pixel] = 1;
  }
  return { ...size, on: own };
}

/** The characters of a word that leave ink. */
export function inkedCharacters(text: string): string[] {
  return [...text.replace(/\s/g, "")];
}
