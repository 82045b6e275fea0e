const FAN_OUT = 16;
/** The cells of the Hilbert curve's grid along each axis, less one. */
const GRID_MAX = 2 ** 14 - 1;
/** More than there ever are items. Times the cells of the grid it is still a whole number. */
const ID_SPAN = 2 ** 24;
/** What `end` holds for a leaf. */
const LEAF = -1;

/** The squared distance of an item from the searched point; infinity for an item that doesn't qualify. */
export type ItemDistance = (id: number) => number;

export interface NearestItem {
  readonly id: number;
  readonly dist2: number;
}

/**
 * A tree over boxes that never change, packed into flat arrays: first the leaves in the order of a Hilbert curve
 * through their centres, then each upper level, and the root last.
 *
 * Sent to another thread, an index arrives as bare data; `revive` makes it an index again.
 */
export class PackedBoxIndex {
  /** The number of items. An item's id is its position in the arrays that the index was built from. */
  readonly size: number;
  /** The last node; -1 without items. */
  readonly root: number;
  /** Min x, min y, max x and max y of each node. */
  readonly boxes: Float64Array;
  /** A leaf's item, or an inner node's first child. */
  readonly first: Int32Array;
  /** The node after an inner node's last child, or `LEAF`. */
  readonly end: Int32Array;

  constructor(minX: ArrayLike<number>, minY: ArrayLike<number>, maxX: ArrayLike<number>, maxY: ArrayLike<number>) {
    this.size = minX.length;
    const nodes = nodeCount(this.size);
    this.root = nodes - 1;
    this.boxes = new Float64Array(4 * nodes);
    this.first = new Int32Array(nodes);
    this.end = new Int32Array(nodes).fill(LEAF);
    hilbertOrder(minX, minY, maxX, maxY).forEach((id, node) => {
      this.first[node] = id;
      this.setBox(node, minX[id], minY[id], maxX[id], maxY[id]);
    });
    this.groupLevels();
  }

  static revive(data: PackedBoxIndex): PackedBoxIndex {
    return Object.assign(Object.create(PackedBoxIndex.prototype), data);
  }

  /** Visits every item whose box meets the given one; touching counts. The order is not specified. */
  search(minX: number, minY: number, maxX: number, maxY: number, visit: (id: number) => void): void {
    const { boxes, first, end } = this;
    const stack = this.size > 0 ? [this.root] : [];
    while (stack.length > 0) {
      const node = stack.pop()!;
      const at = 4 * node;
      if (boxes[at] > maxX || boxes[at + 1] > maxY || boxes[at + 2] < minX || boxes[at + 3] < minY) continue;
      if (end[node] === LEAF) visit(first[node]);
      else for (let child = first[node]; child < end[node]; child++) stack.push(child);
    }
  }

  /** The item nearest to the point among those closer than the limit (a squared distance); the lowest id wins a tie. */
  nearest(x: number, y: number, distance: ItemDistance, limit = Number.POSITIVE_INFINITY): NearestItem | null {
    if (this.size === 0 || !(this.boxDistance(this.root, x, y) < limit)) return null;
    const { first, end } = this;
    let id = -1;
    let dist2 = Number.POSITIVE_INFINITY;
    // An entry is an inner node, or an item as -(id + 1).
    const heap = new BinaryHeap();
    const add = (node: number) => {
      const isLeaf = end[node] === LEAF;
      const key = isLeaf ? distance(first[node]) : this.boxDistance(node, x, y);
      if (key < limit && key <= dist2) heap.push(key, isLeaf ? -(first[node] + 1) : node);
    };
    add(this.root);
    while (heap.size > 0 && heap.peekKey() <= dist2) {
      const key = heap.peekKey();
      const entry = heap.pop();
      if (entry >= 0) {
        for (let child = first[entry]; child < end[entry]; child++) add(child);
        continue;
      }
      const item = -entry - 1;
      if (key < dist2 || item < id) [id, dist2] = [item, key];
    }
    return id < 0 ? null : { id, dist2 };
  }

  /** Squared; 0 inside the box. */
  private boxDistance(node: number, x: number, y: number): number {
    const at = 4 * node;
    const dx = Math.max(this.boxes[at] - x, 0, x - this.boxes[at + 2]);
    const dy = Math.max(this.boxes[at + 1] - y, 0, y - this.boxes[at + 3]);
    return dx * dx + dy * dy;
  }

  private setBox(node: number, minX: number, minY: number, maxX: number, maxY: number): void {
    const at = 4 * node;
    this.boxes[at] = minX;
    this.boxes[at + 1] = minY;
    this.boxes[at + 2] = maxX;
    this.boxes[at + 3] = maxY;
  }

  private groupLevels(): void {
    let [start, levelEnd] = [0, this.size];
    while (levelEnd - start > 1) {
      let node = levelEnd;
      for (let child = start; child < levelEnd; child += FAN_OUT) {
        this.group(node++, child, Math.min(child + FAN_OUT, levelEnd));
      }
      [start, levelEnd] = [levelEnd, node];
    }
  }

  private group(node: number, first: number, end: number): void {
    const { boxes } = this;
    let [minX, minY, maxX, maxY] = boxes.subarray(4 * first, 4 * first + 4);
    for (let at = 4 * first; at < 4 * end; at += 4) {
      minX = Math.min(minX, boxes[at]);
      minY = Math.min(minY, boxes[at + 1]);
      maxX = Math.max(maxX, boxes[at + 2]);
      maxY = Math.max(maxY, boxes[at + 3]);
    }
    this.setBox(node, minX, minY, maxX, maxY);
    this.first[node] = first;
    this.end[node] = end;
  }
}

function nodeCount(items: number): number {
  let total = items;
  for (let level = items; level > 1; total += level) level = Math.ceil(level / FAN_OUT);
  return total;
}

/** The item ids along the curve, ties by id. */
function hilbertOrder(
  minX: ArrayLike<number>,
  minY: ArrayLike<number>,
  maxX: ArrayLike<number>,
  maxY: ArrayLike<number>,
): Float64Array {
  const columns = gridPositions(minX, maxX);
  const rows = gridPositions(minY, maxY);
  // Plain numbers are sorted fastest, so each carries its item's id behind the place on the curve.
  const places = new Float64Array(columns.length);
  for (let id = 0; id < places.length; id++) places[id] = hilbertIndex(columns[id], rows[id]) * ID_SPAN + id;
  return places.sort().map((place) => place % ID_SPAN);
}

/** Where the boxes' centres lie on one axis of the grid. */
function gridPositions(min: ArrayLike<number>, max: ArrayLike<number>): Uint32Array {
  let low = Number.POSITIVE_INFINITY;
  let high = Number.NEGATIVE_INFINITY;
  for (let id = 0; id < min.length; id++) {
    low = Math.min(low, min[id]);
    high = Math.max(high, max[id]);
  }
  const factor = high > low ? GRID_MAX / (high - low) : 0;
  return new Uint32Array(min.length).map((_, id) => ((min[id] + max[id]) / 2 - low) * factor);
}

/** How far along the curve a cell of the grid lies. */
function hilbertIndex(column: number, row: number): number {
  let [x, y] = [column, row];
  let index = 0;
  for (let side = (GRID_MAX + 1) / 2; side >= 1; side /= 2) {
    const right = x & side ? 1 : 0;
    const upper = y & side ? 1 : 0;
    index += side * side * ((3 * right) ^ upper);
    if (upper) continue;
    const former = x;
    x = right ? GRID_MAX - y : y;
    y = right ? GRID_MAX - former : former;
  }
  return index;
}

/** A queue that gives the value with the smallest key first. */
class BinaryHeap {
  private readonly keys: number[] = [];
  private readonly values: number[] = [];

  get size(): number {
    return this.keys.length;
  }

  /** The smallest key; infinity when the heap is empty. */
  peekKey(): number {
    return this.size > 0 ? this.keys[0] : Number.POSITIVE_INFINITY;
  }

  push(key: number, value: number): void {
    let hole = this.size;
    while (hole > 0) {
      const parent = (hole - 1) >> 1;
      if (this.keys[parent] <= key) break;
      this.put(hole, this.keys[parent], this.values[parent]);
      hole = parent;
    }
    this.put(hole, key, value);
  }

  /** The value with the smallest key; the heap must not be empty. */
  pop(): number {
    const top = this.values[0];
    const key = this.keys.pop()!;
    const value = this.values.pop()!;
    if (this.size > 0) this.sink(key, value);
    return top;
  }

  /** Puts an entry in the root's place and lets it down to where it belongs. */
  private sink(key: number, value: number): void {
    let hole = 0;
    for (let child = 1; child < this.size; child = 2 * hole + 1) {
      if (child + 1 < this.size && this.keys[child + 1] < this.keys[child]) child++;
      if (this.keys[child] >= key) break;
      this.put(hole, this.keys[child], this.values[child]);
      hole = child;
    }
    this.put(hole, key, value);
  }

  private put(position: number, key: number, value: number): void {
    this.keys[position] = key;
    this.values[position] = value;
  }
}
