import { moverBy } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectsEqual } from "@quorvel/core/geometry/rect";
import { isPlainObject } from "@quorvel/core/plainObject";
import {
  canEditMarkup,
  isCommentReply,
  reachableMarkups,
  rightsIn,
  runStoreChange,
} from "../../selection/markupSelection";
import { isSameRecord } from "../pendingChanges";
import type { GestureModifiers, GestureOptions, OverPage } from "./gestureOptions";

const DEFAULT_THRESHOLD = 0.1;

/** All markups went as far. Thousands are moved one by one only when the drag ends, or somebody asks for them. */
export interface Shift {
  readonly by: Point;
}

/** One drag that edits markups: shown while it runs, stored when it is committed. */
export abstract class EditGesture {
  abstract readonly kind: "move" | "handle";
  #current: readonly Annotation[] | Shift;
  #moved: (Shift & { readonly markups: readonly Annotation[] }) | null = null;
  #active = false;
  #finished = false;
  /** What the pages held when the originals were checked: as long as it is the same, nothing has changed for them. */
  readonly #pages: ReadonlyMap<number, readonly Annotation[]>;

  constructor(
    protected readonly store: AnnotationStore,
    /** The markups as they were at the start. */
    readonly originals: readonly Annotation[],
    /** Names the kind of edit. */
    readonly source: string,
    protected readonly start: Point,
    protected readonly options: GestureOptions,
  ) {
    this.#current = originals;
    const pages = new Set(originals.map(({ page }) => page));
    this.#pages = new Map(Array.from(pages, (page) => [page, store.onPage(page)]));
  }

  /** The edited markups, in the order of the originals, or how far all were moved; null keeps the last ones. */
  protected abstract edited(
    point: Point,
    modifiers: GestureModifiers,
    over?: OverPage,
  ): readonly Annotation[] | Shift | null;

  get ids(): readonly string[] {
    return this.originals.map(({ id }) => id);
  }

  /** The pointer has gone past the threshold, and the drag isn't over. */
  get started(): boolean {
    return this.#active && !this.#finished;
  }

  get preview(): readonly Annotation[] {
    const current = this.#current;
    if (!("by" in current)) return current;
    if (this.#moved?.by !== current.by) {
      const { x, y } = current.by;
      this.#moved = { by: current.by, markups: this.originals.map(moverBy(x, y)) };
    }
    return this.#moved.markups;
  }

  /** How far all markups were moved, when that is the whole edit. */
  get shift(): Point | null {
    return "by" in this.#current ? this.#current.by : null;
  }

  update(point: Point, modifiers: GestureModifiers, over?: OverPage): void {
    if (this.#finished || this.originals.length === 0) return;
    const threshold = Math.max(0, this.options.threshold ?? DEFAULT_THRESHOLD);
    if (!this.#active && !over && pointDistance(point, this.start) < threshold) return;
    this.#active = true;
    this.#current = this.edited(point, modifiers, over) ?? this.#current;
  }

  /** Stores the edit as one change; null when there is nothing to store. */
  commit(): StoreChange | null {
    const { started, shift, store, source, options } = this;
    this.#finished = true;
    if (!started) return null;
    if (shift) return storeShift(store, this.#stillEditable(), shift, source);
    return storeEdits(store, this.originals, this.preview, source, options);
  }

  cancel(): void {
    this.#finished = true;
    this.#current = this.originals;
  }

  /** The originals as they stand by now, without those that somebody has closed or removed during the drag. */
  #stillEditable(): readonly Annotation[] {
    const isAsBefore = [...this.#pages].every(([page, markups]) => this.store.onPage(page) === markups);
    return isAsBefore ? this.originals : editableMarkups(this.store, this.ids, this.options.admin);
  }
}

/** The markups of these ids that the store's user may change. */
export function editableMarkups(
  store: AnnotationStore,
  ids: readonly string[],
  admin: boolean | undefined,
): Annotation[] {
  const rights = rightsIn(store, admin);
  const isReachable = reachableMarkups(store);
  const editable: Annotation[] = [];
  for (const id of new Set(ids)) {
    const markup = store.get(id);
    if (markup && markup.type !== "unknown" && canEditMarkup(markup, rights) && isReachable(markup)) {
      editable.push(markup);
    }
  }
  return editable;
}

/** Moves markups that may be changed from where they stand. */
export function storeShift(
  store: AnnotationStore,
  before: readonly Annotation[],
  { x, y }: Point,
  source: string,
): StoreChange | null {
  if (x === 0 && y === 0) return null;
  return runStoreChange(store, { source }, (date) => {
    const after = before.map(moverBy(x, y, date));
    store.put(after);
    return { modified: after.map((markup, index) => ({ before: before[index], after: markup })) };
  });
}

/** Stores those of the edited markups that differ from their originals and may still be changed. */
export function storeEdits(
  store: AnnotationStore,
  originals: readonly Annotation[],
  edited: readonly Annotation[],
  source: string,
  { admin }: Pick<GestureOptions, "admin">,
): StoreChange | null {
  const stillEditable = new Map(
    editableMarkups(
      store,
      originals.map(({ id }) => id),
      admin,
    ).map((markup) => [markup.id, markup]),
  );
  const changed = edited.flatMap((markup, index) => {
    const stored = stillEditable.get(markup.id);
    const original = originals[index];
    if (!stored || (rectsEqual(markup.rect, original.rect) && isSameRecord(markup, original))) return [];
    return [{ before: stored, after: withEdits(stored, original, markup) }];
  });
  if (changed.length === 0) return null;
  return runStoreChange(store, { source }, () => {
    store.put(changed.map(({ after }) => after));
    const modified = changed.map(({ before }) => ({ before, after: store.get(before.id)! }));
    const carried = modified.filter(({ before, after }) => before.page !== after.page).map(({ after }) => after.id);
    return { modified: [...modified, ...carryAlong(store, carried)] };
  });
}

/** These follow from what a drag changes. */
const DERIVED: ReadonlySet<string> = new Set(["rect", "contents", "richContents", "extras", "modifiedAt"]);

/** What others changed during the drag stays, as far as the drag left it alone. */
function withEdits(stored: Annotation, original: Annotation, edited: Annotation): Annotation {
  if (stored === original) return edited;
  const isEdit = ([field, value]: [string, unknown]) =>
    !DERIVED.has(field) && value !== original[field as keyof Annotation];
  // One value of the data, or the scale of a measurement, may be somebody else's while the drag changed another.
  return updateAnnotation(stored, {
    ...Object.fromEntries(Object.entries(edited).filter(isEdit)),
    data: withMemberEdits(stored.data, original.data, edited.data),
    measure: withMemberEdits(stored.measure, original.measure, edited.measure),
  });
}

function withMemberEdits<Value>(stored: Value, original: Value, edited: Value): Value {
  if (original === edited) return stored;
  if (!isPlainObject(stored) || !isPlainObject(original) || !isPlainObject(edited)) return edited;
  const members = Object.keys({ ...stored, ...edited }).map((key) => [
    key,
    withMemberEdits(stored[key], original[key], edited[key]),
  ]);
  return Object.fromEntries(members.filter(([, value]) => value !== undefined)) as Value;
}

/** Puts markups that came to another page on top of it, and takes the answers to them there too. */
function carryAlong(
  store: AnnotationStore,
  ids: readonly string[],
): { readonly before: Annotation; readonly after: Annotation }[] {
  if (ids.length === 0) return [];
  const carried = new Set(ids);
  for (const { id } of store.all().filter((markup) => carried.has(markup.id))) store.reorder(id, "front");

  const replies: { before: Annotation; after: Annotation }[] = [];
  // A set is walked in the order of adding, ids added on the way included.
  for (const id of carried) {
    const { page } = store.get(id)!;
    for (const reply of store.childrenOf(id).filter(isCommentReply)) {
      if (carried.has(reply.id)) continue;
      carried.add(reply.id);
      store.reorder(reply.id, "front"); // a save needs them after what they answer
      if (reply.page === page) continue;
      replies.push({ before: reply, after: store.update(reply.id, (markup) => updateAnnotation(markup, { page })) });
    }
  }
  return replies;
}
