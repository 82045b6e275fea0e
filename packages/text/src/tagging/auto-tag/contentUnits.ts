import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectUnion } from "@quorvel/core/geometry/rect";
import { joinedTexts, type MarkedStretch, type PageContent, type PageItem, type TaggableText } from "../pageContent";

/** Content that is tagged as one: a text object, or pictures and paths that follow each other. */
export interface ContentUnit {
  readonly kind: "text" | "figure" | "art";
  /** Where it stands in the content of the page. */
  readonly start: number;
  readonly end: number;
  /** The stretches in which it begins and ends. */
  readonly from: number;
  readonly to: number;
  readonly text: string;
  readonly size: number;
  readonly box: Rect;
}

/** Thin rules and frames are fewer; what has as many paths shows something. */
const FIGURE_PATHS = 20;
const NO_BOX: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };

/** All that a page draws but what is marked as decoration already. */
export function contentUnits({ items, stretches }: PageContent): ContentUnit[] {
  const free = items.filter((item) => !isArtifact(stretches, item) && isTaggable(item));
  const units: ContentUnit[] = [];
  let group: Drawn | null = null;
  const closeGroup = () => {
    if (group) units.push(group.unit());
    group = null;
  };
  for (const item of merged(free)) {
    if (item.kind === "text") {
      closeGroup();
      const text = item.text.trim();
      units.push({ ...item, kind: text ? "text" : "art", text, box: item.box ?? NO_BOX });
      continue;
    }
    if (group && !group.takes(item, stretches)) closeGroup();
    group ??= new Drawn(item);
    group.add(item);
  }
  closeGroup();
  let end = 0;
  return units.filter((unit) => {
    if (unit.start < end || !staysAtDepth(stretches, unit.from, unit.to)) return false;
    end = unit.end;
    return true;
  });
}

function isArtifact(stretches: readonly MarkedStretch[], { from, at }: PageItem): boolean {
  return stretches[from].isArtifact || stretches[at].isArtifact;
}

function isTaggable(item: PageItem): boolean {
  return item.kind === "text" ? item.characters > 0 : item.kind !== "path" || item.isSeen;
}

/** In the order of the content, with the texts of each text object in one. */
function merged(items: readonly PageItem[]): PageItem[] {
  const pieces: PageItem[] = [];
  const open = new Map<number, { readonly place: number; last: TaggableText }>();
  for (const item of items) {
    const known = item.kind === "text" ? open.get(item.start) : undefined;
    if (item.kind !== "text" || !known) {
      if (item.kind === "text") open.set(item.start, { place: pieces.length, last: item });
      pieces.push(item);
      continue;
    }
    const first = pieces[known.place] as TaggableText;
    pieces[known.place] = {
      ...first,
      text: joinedTexts(first.text, known.last, item),
      size: Math.max(first.size, item.size),
      box: first.box && item.box ? rectUnion(first.box, item.box) : (first.box ?? item.box),
      end: Math.max(first.end, item.end),
      to: Math.max(first.to, item.to),
    };
    known.last = item;
  }
  return pieces.sort((a, b) => a.start - b.start);
}

/** Pictures and paths that nothing parts. */
class Drawn {
  #end: number;
  #to: number;
  #paths = 0;
  #hasPicture = false;
  #box: Rect | null = null;

  constructor(private readonly first: PageItem) {
    this.#end = first.end;
    this.#to = first.to;
  }

  takes({ from, to }: PageItem, stretches: readonly MarkedStretch[]): boolean {
    return stretches[from].depth === stretches[to].depth && staysAtDepth(stretches, this.#to, from);
  }

  add({ kind, end, to, box }: PageItem): void {
    this.#end = end;
    this.#to = to;
    if (kind === "picture") this.#hasPicture = true;
    else this.#paths++;
    if (box) this.#box = this.#box ? rectUnion(this.#box, box) : box;
  }

  unit(): ContentUnit {
    const { start, from } = this.first;
    const kind = this.#hasPicture || this.#paths >= FIGURE_PATHS ? "figure" : "art";
    return { kind, start, end: this.#end, from, to: this.#to, text: "", size: 0, box: this.#box ?? NO_BOX };
  }
}

/** Whether whatever is opened between two stretches is closed there as well, and nothing else is. */
function staysAtDepth(stretches: readonly MarkedStretch[], from: number, to: number): boolean {
  const { depth } = stretches[from];
  if (stretches[to].depth !== depth) return false;
  for (let index = from; index < to; index++) if (stretches[index].depth < depth) return false;
  return true;
}
