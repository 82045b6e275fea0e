/*
 * Keeps track of which scale each user has, in two maps that must agree: one from a scale's key to
 * its group, one from a user to that key. Single edits go through the batch method, which applies
 * its pairs in order and then emits one event with a snapshot of the groups if any pair changed
 * something. Clearing empties both maps directly and emits once.
 */
import { Emitter } from "@quorvel/core/events/emitter";
import { isValidScale, type Scale, scaleKey } from "./scale";

export interface ScaleGroup {
  readonly key: string;
  readonly scale: Scale;
  readonly users: readonly string[];
}

export interface ScaleRegistryEvents {
  "scales-changed": { readonly groups: readonly ScaleGroup[] };
}

/** Groups the users of scales (markup ids) by scale; groups and their users stand in the order in which they came. */
export class ScaleRegistry {
  readonly events = new Emitter<ScaleRegistryEvents>();
  readonly #groups = new Map<string, { readonly scale: Scale; readonly users: Set<string> }>();
  readonly #keys = new Map<string, string>();

  /** Null, or a scale that isn't valid, leaves the user without one. */
  set(user: string, scale: Scale | null): void {
    this.setMany([[user, scale]]);
  }

  /** Announces all changes together. */
  setMany(pairs: Iterable<readonly [user: string, scale: Scale | null]>): void {
    let changed = false;
    // The call stands left of the || so that it runs for each pair; the other way round, the first
    // change would keep the later pairs from being applied.
    for (const [user, scale] of pairs) changed = this.#change(user, scale) || changed;
    if (changed) this.#announce();
  }

  remove(user: string): void {
    this.set(user, null);
  }

  groups(): readonly ScaleGroup[] {
    return Array.from(this.#groups, ([key, { scale, users }]) =>
      Object.freeze({ key, scale, users: Object.freeze([...users]) }),
    );
  }

  keyOf(user: string): string | null {
    return this.#keys.get(user) ?? null;
  }

  scaleOf(key: string): Scale | null {
    return this.#groups.get(key)?.scale ?? null;
  }

  /** The scale of the oldest group, for tools that have none of their own. */
  defaultScale(): Scale | null {
    const [oldest] = this.#groups.values();
    return oldest?.scale ?? null;
  }

  clear(): void {
    if (this.#groups.size === 0) return;
    this.#groups.clear();
    this.#keys.clear();
    this.#announce();
  }

  #change(user: string, scale: Scale | null): boolean {
    const key = keyOrNull(scale);
    // Keys are compared, not objects: 2 mm = 200 mm has the key of 1 mm = 100 mm, so going from
    // one to the other is no change.
    if (key === this.keyOf(user)) return false;
    this.#leave(user);
    if (scale && key !== null) this.#join(user, key, scale);
    return true;
  }

  #leave(user: string): void {
    const key = this.keyOf(user);
    if (key === null) return;
    this.#keys.delete(user);
    const users = this.#groups.get(key)?.users;
    users?.delete(user);
    // An emptied group goes at once, so defaultScale cannot return a scale without users. If that
    // scale comes back, its group stands last.
    if (users?.size === 0) this.#groups.delete(key);
  }

  #join(user: string, key: string, scale: Scale): void {
    // The first user's scale stands for the whole group. It is copied, so that a later edit of the
    // caller's object cannot part it from its key.
    const group = this.#groups.get(key) ?? { scale: frozenCopy(scale), users: new Set() };
    group.users.add(user);
    this.#groups.set(key, group);
    this.#keys.set(user, key);
  }

  #announce(): void {
    this.events.emit("scales-changed", { groups: this.groups() });
  }
}

function keyOrNull(scale: Scale | null | undefined): string | null {
  return isValidScale(scale) ? scaleKey(scale) : null;
}

function frozenCopy({ page, world }: Scale): Scale {
  return Object.freeze({ page: Object.freeze({ ...page }), world: Object.freeze({ ...world }) });
}
