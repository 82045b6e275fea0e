const FREE = -1;

/** A growable column of 32-bit integers. */
export class IntList {
  length = 0;
  private items = new Int32Array(256);

  push(value: number): void {
    if (this.length === this.items.length) {
      const grown = new Int32Array(2 * this.length);
      grown.set(this.items);
      this.items = grown;
    }
    this.items[this.length++] = value;
  }

  pop(): void {
    this.length--;
  }

  at(index: number): number {
    return this.items[index];
  }

  /** Makes an item at least so large. */
  raise(index: number, value: number): void {
    if (value > this.items[index]) this.items[index] = value;
  }

  /** Takes bits away from an item. */
  clear(index: number, bits: number): void {
    this.items[index] &= ~bits;
  }

  toArray(): Int32Array<ArrayBuffer> {
    return this.items.slice(0, this.length);
  }
}

/**
 * A hash table that holds rows of its owner's columns, each by its number, and none that equals another.
 * The owner writes a row first, then adds it, and takes it back when it is refused.
 */
export class DistinctRows {
  private size = 0;
  private slots = new Int32Array(1024).fill(FREE);

  constructor(
    private readonly hash: (row: number) => number,
    private readonly equal: (a: number, b: number) => boolean,
  ) {}

  /** False when an equal row is held already. */
  add(row: number): boolean {
    const slot = this.slotOf(row);
    if (this.slots[slot] !== FREE) return false;
    this.slots[slot] = row;
    this.size++;
    if (2 * this.size > this.slots.length) this.grow();
    return true;
  }

  /** The row held that equals this one. */
  equalOf(row: number): number {
    return this.slots[this.slotOf(row)];
  }

  /** Where the row, or one equal to it, stands or belongs. */
  private slotOf(row: number): number {
    const mask = this.slots.length - 1;
    let slot = this.hash(row) & mask;
    while (this.slots[slot] !== FREE && !this.equal(this.slots[slot], row)) slot = (slot + 1) & mask;
    return slot;
  }

  private grow(): void {
    const rows = this.slots;
    this.slots = new Int32Array(2 * rows.length).fill(FREE);
    for (const row of rows) if (row !== FREE) this.slots[this.slotOf(row)] = row;
  }
}

/** Points with whole coordinates, each held once, in the order of their first appearance. */
export class DistinctPoints {
  readonly x = new IntList();
  readonly y = new IntList();
  private readonly rows = new DistinctRows(
    (row) => hashPoint(this.x.at(row), this.y.at(row)),
    (a, b) => this.x.at(a) === this.x.at(b) && this.y.at(a) === this.y.at(b),
  );

  get size(): number {
    return this.x.length;
  }

  /** False when the point is held already. */
  add(x: number, y: number): boolean {
    this.x.push(x);
    this.y.push(y);
    if (this.rows.add(this.size - 1)) return true;
    this.x.pop();
    this.y.pop();
    return false;
  }
}

/** Spreads neighbouring points over all 32 bits. */
export function hashPoint(x: number, y: number): number {
  let hash = Math.imul(x, 0x9e3779b1);
  hash = Math.imul(hash ^ (hash >>> 15) ^ y, 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return hash ^ (hash >>> 16);
}
