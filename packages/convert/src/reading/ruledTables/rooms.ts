import type { Segment } from "../segments";
import { type LinePlace, WholeLines } from "./wholeLines";

/** What lines close in on all four sides, with y downwards. */
export interface Room {
  readonly x1: number;
  readonly y1: number;
  readonly x2: number;
  readonly y2: number;
}

/** In points. Thinner ones are the inside of a double line, or the gap between cells that are drawn apart. */
const THINNEST = 4.5;
/** How far past a border its neighbour begins. */
const NEXT_DOOR = [2.5, 5.5] as const;
const SAME_SIDE = 2;
/** The nearest lines may be short ones within a room; after so many tries a place counts as open. */
const TRIES = 4;

export class Rooms {
  readonly #level: WholeLines;
  readonly #upright: WholeLines;
  /** Each room is one record, by its upper left corner. */
  readonly #known = new Map<string, Room>();

  constructor(level: readonly (Segment | LinePlace)[], upright: readonly (Segment | LinePlace)[]) {
    this.#level = new WholeLines(level);
    this.#upright = new WholeLines(upright);
  }

  at(x: number, y: number): Room | null {
    let [y1, y2] = [y, y];
    for (let tries = 0; tries < TRIES; tries++) {
      const x1 = this.#upright.before(x, y1, y2);
      const x2 = x1 === null ? null : this.#upright.after(x, y1, y2);
      if (x1 === null || x2 === null) return null;
      const top = this.#level.before(y, x1, x2);
      const bottom = top === null ? null : this.#level.after(y, x1, x2);
      if (top === null || bottom === null) return null;
      if (top === y1 && bottom === y2) return this.#room({ x1, y1, x2, y2 });
      [y1, y2] = [top, bottom];
    }
    return null;
  }

  /** The rooms that the middles of its sides lead to. */
  neighbours(room: Room): Room[] {
    const [x, y] = [(room.x1 + room.x2) / 2, (room.y1 + room.y2) / 2];
    const doors = [
      (step: number) => this.at(room.x1 - step, y),
      (step: number) => this.at(room.x2 + step, y),
      (step: number) => this.at(x, room.y1 - step),
      (step: number) => this.at(x, room.y2 + step),
    ];
    return doors.flatMap((door) => {
      for (const step of NEXT_DOOR) {
        const next = door(step);
        if (next && next !== room && isWideEnough(next)) return [next];
      }
      return [];
    });
  }

  #room(room: Room): Room {
    const key = `${room.x1} ${room.y1}`;
    const known = this.#known.get(key);
    if (known) return known;
    this.#known.set(key, room);
    return room;
  }
}

export function isWideEnough({ x1, y1, x2, y2 }: Room): boolean {
  return x2 - x1 >= THINNEST && y2 - y1 >= THINNEST;
}

export function isSameRow(a: Room, b: Room): boolean {
  return Math.abs(a.y1 - b.y1) <= SAME_SIDE && Math.abs(a.y2 - b.y2) <= SAME_SIDE;
}

export function isSameColumn(a: Room, b: Room): boolean {
  return Math.abs(a.x1 - b.x1) <= SAME_SIDE && Math.abs(a.x2 - b.x2) <= SAME_SIDE;
}
