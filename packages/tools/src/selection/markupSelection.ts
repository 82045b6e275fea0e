import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, isShownMarkup, UNNAMED_AUTHOR } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { ChangeOrigin, StoreChange } from "@quorvel/annotations/model/store/storeChange";
import { Emitter } from "@quorvel/core/events/emitter";
import { isCommandModifier } from "@quorvel/core/geometry/colour";
import type { Modifiers } from "@quorvel/core/geometry/geometry";

/**
 * A group is one head and its members, which point at the head with the reply type "group"; it is one level deep. Any
 * other markup that answers one is a comment.
 */
export function isGroupMember({ inReplyTo, replyType }: Annotation): boolean {
  return inReplyTo !== null && replyType === "group";
}

export function isCommentReply({
  inReplyTo,
  replyType,
}: Pick<Annotation, "inReplyTo"> & Partial<Pick<Annotation, "replyType">>): boolean {
  return inReplyTo !== null && replyType !== "group";
}

export function isSelectableMarkup(markup: Annotation): boolean {
  return markup.type !== "unknown" && !isCommentReply(markup) && isShownMarkup(markup);
}

export interface EditRights {
  readonly user: string | null;
  /** May change everybody's markups. */
  readonly admin?: boolean;
}

export function mayEditByAuthor({ author }: Pick<Annotation, "author">, { user, admin = false }: EditRights): boolean {
  return admin || !author || author === UNNAMED_AUTHOR || author === user;
}

/** The one rule of who may change a markup: locked and read-only ones are closed to everybody. */
export function canEditMarkup(markup: Annotation, rights: EditRights): boolean {
  return mayEditByAuthor(markup, rights) && !markup.flags.readOnly && !markup.flags.locked;
}

/** What the store's user may change; with `admin` that is everybody's. */
export function rightsIn({ rights }: AnnotationStore, admin = false): EditRights {
  return admin ? { ...rights, admin } : rights;
}

const idsOfLists = new WeakMap<readonly Annotation[], ReadonlySet<string>>();

/** A page gives the same list until one of its markups changes. */
function idsOf(markups: readonly Annotation[]): ReadonlySet<string> {
  const ids = idsOfLists.get(markups) ?? new Set(markups.map(({ id }) => id));
  idsOfLists.set(markups, ids);
  return ids;
}

/**
 * Tells which markups a person can reach. The store's owner keeps those of hidden and locked layers out of its page
 * lists; through a group they could still be changed.
 */
export function reachableMarkups(store: AnnotationStore): (markup: Annotation) => boolean {
  const pages = new Map<number, ReadonlySet<string>>();
  return ({ id, page }) => {
    const ids = pages.get(page) ?? idsOf(store.onPage(page));
    pages.set(page, ids);
    return ids.has(id);
  };
}

/** The head of the markup's group; a markup without a group heads itself. */
export function groupHead(store: AnnotationStore, id: string): Annotation | undefined {
  const markup = store.get(id);
  if (!markup || !isGroupMember(markup)) return markup;
  return store.get(markup.inReplyTo!) ?? markup;
}

export function groupChildren(store: AnnotationStore, headId: string): Annotation[] {
  return store.childrenOf(headId).filter(isGroupMember);
}

/** The markup's whole group, its head first. */
export function groupMembers(store: AnnotationStore, id: string): Annotation[] {
  const head = groupHead(store, id);
  return head ? [head, ...groupChildren(store, head.id)] : [];
}

/** Null takes the markup out of its group. */
export function withGroupParent(markup: Annotation, headId: string | null): Annotation {
  return { ...markup, inReplyTo: headId, replyType: headId === null ? null : "group" };
}

const { columns, status, history, statuses } = MARKUP_DATA_KEYS;

/**
 * What is counted together has one row in lists: its price and its comment, say, stand at the head and hold for each marker.
 * This is the marker with all that, for when it leaves the group, or the head does.
 */
export function withCountValues(marker: Annotation, head: Annotation): Annotation {
  if (!isCountMarker(marker) || !isCountMarker(head)) return marker;
  const given = [columns, status, history, statuses].flatMap((key) =>
    key in head.data ? [[key, head.data[key]]] : [],
  );
  const { contents, richContents } = marker.contents ? marker : head;
  return { ...marker, contents, richContents, data: { ...marker.data, ...Object.fromEntries(given) } };
}

/** The groups of these markups, each once: thousands of them can be of one group. */
export function groupsOf(store: AnnotationStore, ids: readonly string[]): Annotation[][] {
  const heads = new Set(ids.map((id) => groupHead(store, id)?.id ?? id));
  return Array.from(heads, (id) => groupMembers(store, id));
}

export interface StoreChangeOptions {
  /** Names the kind of edit. */
  readonly source: string;
  readonly origin?: ChangeOrigin;
  /** Changed markups keep their date of change. */
  readonly keepDates?: boolean;
}

/** What a piece of work on the store says it changed. */
export type ChangedMarkups = Partial<Pick<StoreChange, "added" | "modified" | "removed">>;

/** The one way in which edits write to the store: one change with one source. Null when nothing changed. */
export function runStoreChange(
  store: AnnotationStore,
  { source, origin = "user", keepDates }: StoreChangeOptions,
  work: (date: number | undefined) => ChangedMarkups,
): StoreChange | null {
  const changes: StoreChange[] = [];
  const stopListening = store.events.on("change", (event) => changes.push(event));
  let result: ChangedMarkups;
  try {
    result = store.transaction(work, { origin, source, keepDates });
  } finally {
    stopListening();
  }
  // Another listener may answer with a change of its own, whose event then comes first.
  const [change] = changes.sort((a, b) => a.sequence - b.sequence);
  if (change) return change;
  // Within an outer transaction the event comes when that one ends.
  const { added = [], modified = [], removed = [] } = result;
  if (added.length + modified.length + removed.length === 0) return null;
  return { added, modified, removed, origin, source, sequence: -1 };
}

/** Puts whole records in the place of the stored ones, as one change. */
export function replaceMarkups(
  store: AnnotationStore,
  options: StoreChangeOptions,
  markups: readonly Annotation[],
): StoreChange | null {
  if (markups.length === 0) return null;
  return runStoreChange(store, options, () => ({
    modified: markups.map((markup) => {
      const before = store.get(markup.id)!;
      return { before, after: store.update(markup.id, () => markup) };
    }),
  }));
}

/** Joins markups to the group of the primary one; whole groups that join are dissolved into it. */
export function groupMarkups(store: AnnotationStore, primaryId: string, ids: readonly string[]): void {
  const head = groupHead(store, primaryId);
  if (!head || isCommentReply(head)) return;
  const rights = store.rights;
  const planned = new Map<string, Annotation>();
  for (const id of ids) {
    const markup = store.get(id);
    if (!markup || id === head.id || isCommentReply(markup) || !canEditMarkup(markup, rights)) continue;
    const isMember = isGroupMember(markup) && markup.inReplyTo === head.id;
    if (!isMember) planned.set(id, withGroupParent(markup, head.id));
    for (const child of groupChildren(store, id)) {
      if (child.id !== head.id) planned.set(child.id, withGroupParent(child, head.id));
    }
  }
  replaceMarkups(store, { source: "group" }, [...planned.values()]);
}

/** Members that may not be changed stay in their group. */
export function ungroupMarkups(store: AnnotationStore, ids: readonly string[]): void {
  const rights = store.rights;
  const freed = groupsOf(store, ids).flatMap(([head, ...children]) =>
    children
      .filter((child) => canEditMarkup(child, rights))
      .map((child) => withCountValues(withGroupParent(child, null), head)),
  );
  replaceMarkups(store, { source: "ungroup" }, freed);
}

/** Whether a press takes a markup into the selection, or out of it, and leaves the others chosen. */
export function changesSelection(modifiers: Modifiers): boolean {
  return isCommandModifier(modifiers) || (modifiers.shift && !modifiers.alt);
}

export interface SelectionChange {
  readonly selected: readonly string[];
  readonly added: readonly string[];
  readonly removed: readonly string[];
}

/** The selected markups of one open drawing, in the order of selection. Only ids are kept, so nothing shown is stale. */
export class MarkupSelection {
  readonly events = new Emitter<{ "selection-changed": SelectionChange }>();
  readonly #store: AnnotationStore;
  readonly #stopListening: () => void;
  #ids: ReadonlySet<string> = new Set();
  #read: { readonly revision: number; readonly markups: readonly Annotation[] } | null = null;

  constructor(store: AnnotationStore) {
    this.#store = store;
    this.#stopListening = store.events.on("change", (change) => this.#follow(change));
  }

  get ids(): string[] {
    return [...this.#ids];
  }

  get size(): number {
    return this.#ids.size;
  }

  has(id: string): boolean {
    return this.#ids.has(id);
  }

  /** As the store holds them now. Every frame asks for them, and thousands may be selected. */
  get annotations(): readonly Annotation[] {
    const { revision } = this.#store;
    if (this.#read?.revision !== revision) {
      const markups: Annotation[] = [];
      for (const id of this.#ids) {
        const markup = this.#store.get(id);
        if (markup) markups.push(markup);
      }
      this.#read = { revision, markups };
    }
    return this.#read.markups;
  }

  /** Each markup brings its whole group. */
  set(ids: readonly string[]): void {
    this.#replace(this.#withGroups(ids));
  }

  add(ids: readonly string[]): void {
    this.#replace([...this.#ids, ...this.#withGroups(ids)]);
  }

  remove(ids: readonly string[]): void {
    const members = groupsOf(this.#store, ids).flat();
    const leaving = new Set([...ids, ...members.map(({ id }) => id)]);
    this.#replace(this.ids.filter((id) => !leaving.has(id)));
  }

  toggle(id: string): void {
    if (this.has(id)) this.remove([id]);
    else this.add([id]);
  }

  clear(): void {
    this.#replace([]);
  }

  dispose(): void {
    this.#stopListening();
  }

  /** The given markups first, then the rest of their groups. */
  #withGroups(ids: readonly string[]): Set<string> {
    const isReachable = reachableMarkups(this.#store);
    const canSelect = (markup: Annotation) => isSelectableMarkup(markup) && isReachable(markup);
    const chosen = new Set<string>();
    const heads = new Set<string>();
    for (const id of ids) {
      const markup = this.#store.get(id);
      if (!markup || !canSelect(markup)) continue;
      chosen.add(id);
      // Most of thousands of markups are in no group.
      if (isGroupMember(markup) || this.#store.childrenOf(id).length > 0) heads.add(groupHead(this.#store, id)!.id);
    }
    for (const head of heads) {
      for (const markup of groupMembers(this.#store, head)) if (canSelect(markup)) chosen.add(markup.id);
    }
    return chosen;
  }

  #replace(ids: Iterable<string>): void {
    const before = this.#ids;
    const after = ids instanceof Set ? (ids as ReadonlySet<string>) : new Set(ids);
    this.#ids = after;
    this.#read = null;
    const selected = [...after];
    const added = before.size === 0 ? selected : selected.filter((id) => !before.has(id));
    const removed = [...before].filter((id) => !after.has(id));
    if (added.length + removed.length === 0) return;
    this.events.emit("selection-changed", { selected, added, removed });
  }

  #follow({ modified, removed }: StoreChange): void {
    if (this.size === 0) return;
    const lost = new Set<string>();
    for (const { id } of removed) if (!this.#store.has(id)) lost.add(id);
    for (const { after } of modified) if (!isSelectableMarkup(after)) lost.add(after.id);
    if (lost.size > 0) this.#replace(this.ids.filter((id) => !lost.has(id)));
  }
}
