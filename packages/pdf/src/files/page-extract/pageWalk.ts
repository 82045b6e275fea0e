import { isCount } from "@quorvel/core/isCount";
import { isDictValue, isRefValue, type PdfDict, type PdfRef, type PdfValue } from "../../objects/syntax/pdfValue";
import type { ObjectLookup } from "../ranged-reader/lookup";
import type { RangedReaderState } from "../ranged-reader/rangedReaderState";
import { locate, prefetchReferences, readSpan } from "../ranged-reader/spans";

const MAX_KIDS = 100_000;
const READ_AHEAD = 64;
/** Kids stepped over, those outside the range included, for each node that may be visited. */
const STEPS_PER_NODE = 4;

/** What a page may take over from the nodes above it. */
export interface InheritedEntries {
  readonly MediaBox?: PdfValue;
  readonly CropBox?: PdfValue;
  readonly Rotate?: PdfValue;
}

export interface WalkedPage {
  readonly index: number;
  readonly dict: PdfDict;
  readonly geometry: InheritedEntries;
}

/** Finds the pages from `first` up to `end`, excluded, and passes over the subtrees before them. */
export class PageWalk {
  readonly pages: WalkedPage[] = [];
  /** False once a limit or a node that can't be read cut the walk short. */
  isWhole = true;
  #index = 0;
  #steps = 0;
  readonly #visited = new Set<number>();

  constructor(
    private readonly state: RangedReaderState,
    private readonly lookup: ObjectLookup,
    private readonly first: number,
    private readonly end: number,
  ) {}

  async visit(ref: PdfRef, inherited: InheritedEntries = {}, depth = 0): Promise<void> {
    const { maxPageNodes, maxDepth } = this.state.limits;
    if (this.#index >= this.end || this.#visited.has(ref.num)) return;
    if (this.#visited.size >= maxPageNodes || depth > maxDepth) {
      this.isWhole = false;
      return;
    }
    this.#visited.add(ref.num);
    const node = await this.lookup.get(ref.num);
    if (!isDictValue(node) || node.stream) {
      this.isWhole = false;
      this.#index += 1; // most nodes are pages, and the pages behind it must keep their places
      return;
    }
    const kids = await this.lookup.resolve(node.entries.get("Kids"));
    const count = node.entries.get("Count");
    if (Array.isArray(kids) && depth > 0 && isCount(count) && this.#index + count <= this.first) {
      this.#index += count;
      return;
    }
    const geometry = { ...inherited, ...(await this.#geometryOf(node)) };
    if (Array.isArray(kids)) {
      await this.#visitKids(kids, count === kids.length, geometry, depth + 1);
      return;
    }
    if (this.#index >= this.first) this.pages.push({ index: this.#index, dict: node, geometry });
    this.#index += 1;
  }

  /** When every kid is a page, those before the range needn't be looked at. */
  async #visitKids(
    kids: readonly PdfValue[],
    areLeaves: boolean,
    geometry: InheritedEntries,
    depth: number,
  ): Promise<void> {
    const { maxPageNodes } = this.state.limits;
    const start = this.#index;
    const from = areLeaves ? Math.max(0, this.first - start) : 0;
    const to = Math.min(kids.length, areLeaves ? this.end - start : MAX_KIDS);
    for (let place = from; place < to && this.#index < this.end; place++) {
      this.#steps += 1;
      if (this.#steps > STEPS_PER_NODE * maxPageNodes) {
        this.isWhole = false;
        return;
      }
      if ((place - from) % READ_AHEAD === 0) {
        await this.#readAhead(kids.slice(place, Math.min(to, place + READ_AHEAD)));
      }
      if (areLeaves) this.#index = start + place;
      const kid = kids[place];
      if (isRefValue(kid)) await this.visit(kid, geometry, depth);
      // As many kids as pages, and yet one of them holds another number of pages.
      if (areLeaves && this.#index !== start + place + 1) this.isWhole = false;
    }
    if (areLeaves) this.#index = Math.max(this.#index, start + kids.length);
    else if (kids.length > MAX_KIDS && this.#index < this.end) this.isWhole = false;
  }

  /** Nodes that lie far apart are read side by side, since each may take a while to come. */
  async #readAhead(kids: readonly PdfValue[]): Promise<void> {
    const { maxBytesPerWidget, maxObjectBytes } = this.state.limits;
    await prefetchReferences(this.state, kids, maxBytesPerWidget);
    const apart = kids.filter(isRefValue).filter(({ num }) => locate(this.state, num)?.kind === "file");
    await Promise.all(apart.map(({ num }) => readSpan(this.state, num, maxObjectBytes)));
  }

  async #geometryOf({ entries }: PdfDict): Promise<InheritedEntries> {
    const geometry: Record<string, PdfValue> = {};
    for (const key of ["MediaBox", "CropBox"]) {
      const box = await this.lookup.resolve(entries.get(key));
      if (Array.isArray(box) && box.length === 4 && box.every((side) => typeof side === "number")) geometry[key] = box;
    }
    const rotate = await this.lookup.resolve(entries.get("Rotate"));
    if (typeof rotate === "number") geometry.Rotate = rotate;
    return geometry;
  }
}
