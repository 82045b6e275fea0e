import { Emitter } from "@quorvel/core/events/emitter";
import { groupBy } from "@quorvel/core/groupBy";
import { type Annotation, newId, systemClock } from "../markupRecord";
import { type MarkupPatch, updateAnnotation } from "../operations/createAndUpdate";
import type { ChangeOrigin, StoreChange, TransactionOptions } from "./storeChange";

export interface StoreOptions {
  readonly idGenerator?: () => string;
  readonly clock?: () => number;
  readonly currentUser?: string | null;
}

interface Transaction {
  readonly origin: ChangeOrigin;
  readonly source: unknown;
  /** What stored records get as their date of change; undefined when they keep theirs. */
  readonly date: number | undefined;
  /** Each id touched, in order, with the record it had before; undefined when there was none. */
  readonly journal: Map<string, Annotation | undefined>;
  orderBefore: string[] | null;
  readonly reordered: Set<string>;
}

export type Reordering = "front" | "back" | "forward" | "backward";

const NO_MARKUPS: readonly Annotation[] = Object.freeze([]);

/**
 * The markups of one open drawing, by id and in stacking order. Every change is a transaction, and each one that
 * changed something emits exactly one event.
 */
export class AnnotationStore {
  readonly events = new Emitter<{ change: StoreChange }>();
  /** For its users; the store itself takes no notice of it. */
  currentUser: string | null;
  /** The user may change everybody's markups, as the owner of a live session may. */
  changesAll = false;

  readonly #newId: () => string;
  readonly #clock: () => number;
  readonly #records = new Map<string, Annotation>();
  /** Ids from back to front. */
  #order: string[] = [];
  #transaction: Transaction | null = null;
  #sequence = 0;
  #revision = 0;

  #all: readonly Annotation[] | null = null;
  #pages: Map<number, readonly Annotation[]> | null = null;
  #children: Map<string, readonly Annotation[]> | null = null;

  constructor({ idGenerator = newId, clock = systemClock, currentUser = null }: StoreOptions = {}) {
    this.#newId = idGenerator;
    this.#clock = clock;
    this.currentUser = currentUser;
  }

  /** Of the user, over the markups. */
  get rights(): { readonly user: string | null; readonly admin: boolean } {
    return { user: this.currentUser, admin: this.changesAll };
  }

  get size(): number {
    return this.#records.size;
  }

  /** Differs after every change, also within a transaction: what was read is good for as long as it stays. */
  get revision(): number {
    return this.#revision;
  }

  get(id: string): Annotation | undefined {
    return this.#records.get(id);
  }

  has(id: string): boolean {
    return this.#records.has(id);
  }

  /** From back to front; always the same list until markups come, go or change places. */
  get ids(): readonly string[] {
    return this.#order;
  }

  /** From back to front, as in every list given here. */
  all(): readonly Annotation[] {
    this.#all ??= this.#order.map((id) => this.#records.get(id)!);
    return this.#all;
  }

  onPage(page: number): readonly Annotation[] {
    this.#pages ??= groupBy(this.all(), (markup) => markup.page);
    return this.#pages.get(page) ?? NO_MARKUPS;
  }

  /** Replies and members of the markup's group alike. */
  childrenOf(id: string): readonly Annotation[] {
    this.#children ??= groupBy(this.all(), (markup) => markup.inReplyTo);
    return this.#children.get(id) ?? NO_MARKUPS;
  }

  /** Puts new markups on top of all others and gives them as stored. */
  add(markups: Annotation | readonly Annotation[], options?: TransactionOptions): Annotation[] {
    const addOne = (markup: Annotation) => {
      const record = this.#withId(markup);
      if (this.#records.has(record.id)) {
        throw new Error(`An annotation with id "${record.id}" is already in the store; use update or put`);
      }
      return this.#save(record);
    };
    return this.transaction(() => asList(markups).map(addOne), options);
  }

  /** A patch derives the dependent fields anew; a function's result is taken as it stands. */
  update(
    id: string,
    change: MarkupPatch | ((markup: Annotation) => Annotation),
    options?: TransactionOptions,
  ): Annotation {
    return this.transaction(() => {
      const current = this.#require(id);
      if (typeof change !== "function") {
        if (Object.keys(change).length === 0) return current;
        const { date } = this.#transaction!;
        return this.#keep(updateAnnotation(current, date === undefined ? change : { ...change, modifiedAt: date }));
      }
      const next = change(current);
      if (next.id !== id) {
        throw new Error(`An update cannot change an annotation's id ("${id}" to "${next.id}")`);
      }
      if (next.type !== current.type) throw new Error("An update cannot change an annotation's type");
      return next === current ? current : this.#save(next);
    }, options);
  }

  /** Adds markups, or replaces those that are there already in their place. */
  put(markups: readonly Annotation[], options?: TransactionOptions): void {
    this.transaction(() => {
      for (const markup of markups) {
        const record = this.#withId(markup);
        if (this.#records.get(record.id) !== record) this.#save(record);
      }
    }, options);
  }

  /** Removes markups with all that answers or belongs to them, and gives what was removed, parents first. */
  remove(ids: string | readonly string[], options?: TransactionOptions): Annotation[] {
    return this.transaction(() => {
      const taken = new Set(asList(ids).filter((id) => this.#records.has(id)));
      // A set is walked in the order of adding, ids added on the way included.
      for (const id of taken) for (const child of this.childrenOf(id)) taken.add(child.id);
      return this.#delete(taken);
    }, options);
  }

  clear(options?: TransactionOptions): void {
    this.transaction(() => this.#delete(new Set(this.#order)), options);
  }

  /** "forward" and "backward" pass one markup of the same page; "front" and "back" pass all markups. */
  reorder(id: string, where: Reordering, options?: TransactionOptions): void {
    this.transaction(() => {
      const { page } = this.#require(id);
      const from = this.#order.indexOf(id);
      const to = this.#targetOf(from, page, where);
      if (to === from) return;
      this.#setOrder(this.#order.toSpliced(from, 1).toSpliced(to, 0, id));
      this.#touch(id);
      this.#transaction!.reordered.add(id);
    }, options);
  }

  /** Puts the markups in the order of these ids, from back to front; those that aren't among them stay on top. */
  restack(ids: readonly string[], options?: TransactionOptions): void {
    this.transaction(() => {
      const places = new Map(ids.map((id, place) => [id, place]));
      const placeOf = (id: string) => places.get(id) ?? ids.length;
      const order = this.#order.toSorted((a, b) => placeOf(a) - placeOf(b));
      if (order.every((id, place) => id === this.#order[place])) return;
      const { journal, reordered } = this.#transaction!;
      const isUntouched = (id: string) => !journal.has(id); // the others are told of anyway
      const moved = movedIds(this.#order.filter(isUntouched), order.filter(isUntouched));
      this.#setOrder(order);
      for (const id of moved) {
        this.#touch(id);
        reordered.add(id);
      }
    }, options);
  }

  #targetOf(from: number, page: number, where: Reordering): number {
    if (where === "front") return this.#order.length - 1;
    if (where === "back") return 0;
    const step = where === "forward" ? 1 : -1;
    for (let place = from + step; place >= 0 && place < this.#order.length; place += step) {
      if (this.#records.get(this.#order[place])?.page === page) return place;
    }
    return from;
  }

  /**
   * Runs the function as one change. Within an open transaction it joins that one, and these options don't count. It is
   * told the date that changed records get: those that have it already are stored as they are, without another copy.
   */
  transaction<Result>(run: (date: number | undefined) => Result, options: TransactionOptions = {}): Result {
    if (this.#transaction) return run(this.#transaction.date);
    const { origin = "user", source = null, keepDates = false } = options;
    const transaction: Transaction = {
      origin,
      source,
      date: origin === "user" && !keepDates ? this.#clock() : undefined,
      journal: new Map(),
      orderBefore: null,
      reordered: new Set(),
    };
    this.#transaction = transaction;
    let result: Result;
    try {
      result = run(transaction.date);
    } catch (error) {
      this.#rollBack(transaction);
      throw error;
    }
    // Closed before the event goes out, so that listeners may start transactions of their own.
    this.#transaction = null;
    this.#announce(transaction);
    return result;
  }

  #rollBack({ journal, orderBefore }: Transaction): void {
    for (const [id, before] of journal) {
      if (before) this.#records.set(id, before);
      else this.#records.delete(id);
    }
    if (orderBefore) this.#order = orderBefore;
    this.#dropCaches();
    this.#transaction = null;
  }

  #announce({ journal, reordered, origin, source }: Transaction): void {
    const added: Annotation[] = [];
    const modified: { before: Annotation; after: Annotation }[] = [];
    const removed: Annotation[] = [];
    for (const [id, before] of journal) {
      const after = this.#records.get(id);
      if (before && !after) removed.push(before);
      else if (after && !before) added.push(after);
      else if (before && after && (before !== after || reordered.has(id))) modified.push({ before, after });
    }
    if (added.length + modified.length + removed.length === 0) return;
    this.#sequence++;
    this.events.emit("change", { added, modified, removed, origin, source, sequence: this.#sequence });
  }

  #require(id: string): Annotation {
    const record = this.#records.get(id);
    if (!record) throw new Error(`No annotation with id "${id}"`);
    return record;
  }

  #withId(markup: Annotation): Annotation {
    return markup.id ? markup : { ...markup, id: this.#newId() };
  }

  #save(markup: Annotation): Annotation {
    const { date = markup.modifiedAt } = this.#transaction!;
    return this.#keep(markup.modifiedAt === date ? markup : { ...markup, modifiedAt: date });
  }

  /** A new markup goes on top of all others. Thousands are kept at once, so that each is looked up as seldom as can be. */
  #keep(record: Annotation): Annotation {
    const { id } = record;
    const before = this.#records.get(id);
    const { journal, orderBefore } = this.#transaction!;
    if (!journal.has(id)) journal.set(id, before);
    if (!before) {
      // The order of before the transaction is kept as it was; a list made since may grow.
      if (!orderBefore) this.#setOrder([...this.#order]);
      this.#order.push(id);
    }
    this.#records.set(id, record);
    this.#dropCaches();
    return record;
  }

  #delete(ids: ReadonlySet<string>): Annotation[] {
    if (ids.size === 0) return [];
    const removed = Array.from(ids, (id) => {
      this.#touch(id);
      const record = this.#records.get(id)!;
      this.#records.delete(id);
      return record;
    });
    this.#setOrder(this.#order.filter((id) => !ids.has(id)));
    return removed;
  }

  #touch(id: string): void {
    const { journal } = this.#transaction!;
    if (!journal.has(id)) journal.set(id, this.#records.get(id));
  }

  #setOrder(order: string[]): void {
    this.#transaction!.orderBefore ??= this.#order;
    this.#order = order;
    this.#dropCaches();
  }

  #dropCaches(): void {
    this.#revision++;
    this.#all = null;
    this.#pages = null;
    this.#children = null;
  }
}

/** Enough of them to tell one order from the other. */
function movedIds(before: readonly string[], after: readonly string[]): ReadonlySet<string> {
  const moved = new Set<string>();
  let place = 0;
  for (const id of after) {
    while (moved.has(before[place]!)) place++;
    if (before[place] === id) place++;
    else moved.add(id);
  }
  return moved;
}

function asList<T>(value: T | readonly T[]): readonly T[] {
  return Array.isArray(value) ? value : [value as T];
}
