/** Keys in the order of their last use, the latest first, with the oldest dropped beyond a limit. */
export class RecentList<Key> {
  private order: Key[] = [];

  constructor(readonly limit: number) {}

  /** Puts the key first and gives back those that had to go, the oldest first. Pinned keys stay, whatever the limit. */
  touch(key: Key, isPinned: (key: Key) => boolean = () => false): Key[] {
    this.order = [key, ...this.order.filter((other) => other !== key)];
    const evicted: Key[] = [];
    for (let i = this.order.length - 1; i > 0 && this.order.length > this.limit; i--) {
      if (!isPinned(this.order[i])) evicted.push(...this.order.splice(i, 1));
    }
    return evicted;
  }

  remove(key: Key): void {
    this.order = this.order.filter((other) => other !== key);
  }

  /** Renames every key; null drops it. */
  remap(rename: (key: Key) => Key | null): void {
    this.order = this.order.map(rename).filter((key) => key !== null);
  }

  keys(): Key[] {
    return [...this.order];
  }
}
