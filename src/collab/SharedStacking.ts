import { HEIGHT_KEY } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { isCommentReply } from "@quorvel/tools/selection/markupSelection";

interface PlaceInFile {
  readonly index: number;
  /** Its own height when the file was read. */
  readonly own: number;
  /** At least that of all markups below it: other programs stack theirs regardless of dates. */
  readonly height: number;
}

/**
 * One stacking order for everybody who shares the markups of a drawing, in whatever order they hear of them: what was drawn
 * later lies higher. The time travels with each markup. One that its author's sheet shows on top all the same, as when
 * clocks differ or when it was carried to another page, gets a height of its own.
 */
export class SharedStacking {
  readonly #inFile = new Map<string, PlaceInFile>();
  /** Markups that were drawn here since the last `settle`, or put on top. */
  readonly #newest = new Set<string>();

  /** Takes the markups that the drawing's file brought along, from back to front. */
  readFile(markups: readonly Annotation[]): void {
    let height = 0;
    for (const [index, markup] of markups.entries()) {
      const own = ownHeight(markup);
      height = Math.max(height, own);
      this.#inFile.set(markup.id, { index, own, height });
    }
  }

  /** Takes note of what was done here. Undoing puts markups back to where they were. */
  follow({ origin, added, modified }: Pick<StoreChange, "origin" | "added" | "modified">): void {
    for (const { id } of added) this.#newest.add(id);
    for (const { before, after } of modified) {
      const isRestacked = before.page !== after.page || (before === after && origin === "user");
      if (isRestacked) this.#newest.add(after.id);
    }
  }

  /** What is on top here goes on top for everybody. To be called before others' changes come in. */
  settle(store: AnnotationStore): void {
    const markups = store.all();
    const top = markups.findLastIndex(({ id }) => !this.#newest.has(id)) + 1;
    this.#newest.clear();
    let height = markups.slice(0, top).reduce((highest, markup) => Math.max(highest, this.#heightOf(markup)), 0);
    const raised = markups.slice(top).flatMap((markup) => {
      const own = this.#heightOf(markup);
      const isHigher = own > height;
      height = isHigher ? own : height + 1;
      return isHigher ? [] : [{ ...markup, data: { ...markup.data, [HEIGHT_KEY]: height } }];
    });
    store.put(raised);
    this.restack(store);
  }

  restack(store: AnnotationStore): void {
    const markups = store.all();
    if (!this.#isInOrder(markups)) store.restack(this.inOrder(markups).map(({ id }) => id));
  }

  /** Of thousands of markups few ever change places. False where only sorting can tell. */
  #isInOrder(markups: readonly Annotation[]): boolean {
    const answered = new Set<string | null>();
    let below: Placed | null = null;
    for (const markup of markups) {
      const placed: Placed = { id: markup.id, ...this.#placeOf(markup) };
      if (answered.has(markup.id) || (below && compareHeights(below, placed) > 0)) return false;
      if (isCommentReply(markup)) answered.add(markup.inReplyTo);
      below = placed;
    }
    return true;
  }

  /** From back to front. */
  inOrder(markups: readonly Annotation[]): readonly Annotation[] {
    const placed = markups.map((markup) => ({ markup, id: markup.id, ...this.#placeOf(markup) })).sort(compareHeights);
    return answersAboveMarkups(placed.map(({ markup }) => markup));
  }

  #heightOf(markup: Annotation): number {
    return this.#placeOf(markup).height;
  }

  #placeOf(markup: Annotation): Pick<PlaceInFile, "index" | "height"> {
    const own = ownHeight(markup);
    const inFile = this.#inFile.get(markup.id);
    return inFile?.own === own ? inFile : { index: Number.MAX_SAFE_INTEGER, height: own };
  }
}

interface Placed extends Pick<PlaceInFile, "index" | "height"> {
  readonly id: string;
}

function compareHeights(a: Placed, b: Placed): number {
  return a.height - b.height || a.index - b.index || (a.id < b.id ? -1 : 1);
}

/** In milliseconds since 1970, as the times of drawing. */
function ownHeight({ data, createdAt }: Annotation): number {
  const height = data[HEIGHT_KEY];
  return Number.isSafeInteger(height) ? (height as number) : (createdAt ?? 0);
}

/** In a saved file an answer can only name what comes before it. */
function answersAboveMarkups(markups: readonly Annotation[]): readonly Annotation[] {
  const left = new Set(markups.map(({ id }) => id));
  const early = new Map<string, Annotation[]>();
  const ordered: Annotation[] = [];
  for (const markup of markups) {
    const { inReplyTo } = markup;
    if (isCommentReply(markup) && left.has(inReplyTo!)) {
      early.set(inReplyTo!, [...(early.get(inReplyTo!) ?? []), markup]);
      continue;
    }
    const next = [markup];
    for (const one of next) {
      left.delete(one.id);
      next.push(...(early.get(one.id) ?? []));
    }
    ordered.push(...next);
  }
  // Answers to each other have no place of their own.
  return left.size === 0 ? ordered : [...ordered, ...markups.filter(({ id }) => left.has(id))];
}
