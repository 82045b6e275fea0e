/*
 * Runs Type 1 charstrings and sends the resulting moves, lines and curves to a `GlyphPathWriter`.
 * Numbers gather on a stack until a command uses them; subroutines run recursively on the same
 * machine and share its stack, position and count of commands. Flexes and accented letters need
 * state beyond the stack: a flex gathers points from moves before it becomes two curves, and a
 * composed glyph runs two other charstrings with a shifted origin. Faulty input is mostly passed
 * over or read as 0, so that what was drawn before it remains.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import type { GlyphPathWriter } from "./glyphPath";
import { MAX_CALL_DEPTH, MAX_COMMANDS } from "./glyphProgram";

const MAX_STACK = 64;
/** A reference point and two curves. */
const FLEX_POINTS = 7;
/** Deeper in subroutines no glyph is put together of others. */
const MAX_COMPOSING_DEPTH = 3;

const ESCAPE = 12;

export interface Type1Glyphs {
  readonly subroutines: ReadonlyMap<number, Uint8Array>;
  /** The program of the glyph that has a code in the standard encoding. */
  charstringOfCode(code: number): Uint8Array | null;
}

/** Draws a glyph by the commands of the Type 1 font format. Gives its advance. */
export function drawType1Glyph(glyphs: Type1Glyphs, charstring: Uint8Array, path: GlyphPathWriter): number {
  const machine = new Type1Machine(glyphs, path);
  machine.run(charstring, 0);
  return machine.advance;
}

/**
 * Serves one glyph, parts included, since neither the advance nor the count of commands is ever
 * reset.
 */
class Type1Machine {
  advance = 0;
  private stack: number[] = [];
  /** What the last call of the interpreter left behind. */
  private left: number[] = [];
  /** The points of a flex that has begun, and where the path stood then. */
  private flex: Point[] | null = null;
  private flexStart: Point = { x: 0, y: 0 };
  private sideBearing = 0;
  private commands = 0;
  /**
   * Ends all nested runs at once, whereas a return leaves just the innermost.
   */
  private isDone = false;
  /** Where the origin of a glyph lies that is part of another. */
  private origin: Point | null = null;

  constructor(
    private readonly glyphs: Type1Glyphs,
    private readonly path: GlyphPathWriter,
  ) {}

  run(code: Uint8Array, depth: number): void {
    for (let at = 0; at < code.length && !this.isDone; ) {
      const byte = code[at++];
      if (byte >= 32) {
        const { value, length } = numberAt(code, at - 1);
        // The first byte has been passed already, so one less than the length remains.
        at += length - 1;
        this.push(value);
        continue;
      }
      // Returns and calls count too, which bounds subroutines that call each other over and over.
      // The count also holds for the parts of a composed glyph.
      if (++this.commands > MAX_COMMANDS || this.path.isFull) this.isDone = true;
      else if (byte === 11) return;
      else if (byte === 10) this.callSubroutine(depth);
      else if (byte === ESCAPE) this.escaped(code[at++], depth);
      else this.command(byte);
    }
  }

  private push(value: number): void {
    this.stack.push(value);
    // Too many numbers push out the oldest.
    if (this.stack.length > MAX_STACK) this.stack.shift();
  }

  private pop(): number {
    return this.stack.pop() ?? 0;
  }

  private callSubroutine(depth: number): void {
    // The number is taken off even if no such subroutine exists; the numbers below it stay for the
    // subroutine to use.
    const subroutine = this.glyphs.subroutines.get(this.pop());
    if (subroutine && depth < MAX_CALL_DEPTH) this.run(subroutine, depth + 1);
  }

  private command(command: number): void {
    const { path } = this;
    // Commands read from the bottom of the stack, take missing numbers as 0 and leave it empty.
    // Unlisted ones, such as hints, thus just discard their numbers.
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = this.stack;
    this.stack = [];
    switch (command) {
      case 4:
        this.move(0, a);
        break;
      case 5:
        path.lineBy(a, b);
        break;
      case 6:
        path.lineBy(a, 0);
        break;
      case 7:
        path.lineBy(0, a);
        break;
      case 8:
        path.curveBy(a, b, c, d, e, f);
        break;
      case 9:
        path.close();
        break;
      case 13:
        this.start(a, 0, b);
        break;
      case 14:
        this.isDone = true;
        break;
      case 21:
        this.move(a, b);
        break;
      case 22:
        this.move(a, 0);
        break;
      case 30:
        // Starts upright and ends level, so two of the six steps are 0; the next case is its
        // mirror image.
        path.curveBy(0, a, b, c, d, 0);
        break;
      case 31:
        path.curveBy(a, 0, b, c, 0, d);
        break;
    }
  }

  private escaped(command: number, depth: number): void {
    if (command === 12) {
      // The divisor lies on top: 7, then 2, gives 3.5.
      const divisor = this.pop();
      const value = this.pop();
      this.push(divisor === 0 ? 0 : value / divisor);
      return;
    }
    if (command === 16 || command === 17) {
      if (command === 16) this.callInterpreter();
      else this.push(this.left.pop() ?? 0);
      return;
    }
    const [a = 0, b = 0, c = 0, d = 0, e = 0] = this.stack;
    this.stack = [];
    if (command === 6) this.compose(a, { x: b, y: c }, [d, e], depth);
    else if (command === 7) this.start(a, b, c);
    else if (command === 33) this.place(a, b);
  }

  private start(x: number, y: number, advance: number): void {
    this.place(x + (this.origin?.x ?? 0), y + (this.origin?.y ?? 0));
    // A part of a composed glyph sets its position but leaves the advance and side bearing of the
    // whole alone.
    if (this.origin) return;
    this.advance = advance;
    this.sideBearing = x;
  }

  private place(x: number, y: number): void {
    this.path.x = x;
    this.path.y = y;
  }

  private move(dx: number, dy: number): void {
    if (!this.flex) {
      this.path.moveBy(dx, dy);
      return;
    }
    this.place(this.path.x + dx, this.path.y + dy);
    // Stores a copy, as the path's own position moves on. Moves past the seventh still shift the
    // position.
    if (this.flex.length < FLEX_POINTS) this.flex.push({ x: this.path.x, y: this.path.y });
  }

  private callInterpreter(): void {
    const routine = this.pop();
    // The stack ends with the values, their count and the routine. The count is capped, as it may
    // claim more than there is.
    const count = Math.min(this.pop(), this.stack.length);
    const values: number[] = [];
    for (let i = 0; i < count; i++) values.push(this.pop());
    if (routine === 1) {
      this.flex = [];
      this.flexStart = { x: this.path.x, y: this.path.y };
    } else if (routine === 0) {
      this.endFlex();
      // The end is taken from the back, so x comes first and then y, the order in which command 33
      // expects them.
      this.left = [this.path.y, this.path.x];
    } else if (routine !== 2) this.left = values;
  }

  /** A flex is two curves; its moves only told their points. */
  private endFlex(): void {
    const points = this.flex;
    this.flex = null;
    // With too few or no points nothing is drawn, and the position stays where the moves led.
    if (points?.length !== FLEX_POINTS) return;
    let from = this.flexStart;
    this.place(from.x, from.y);
    // Leaves out the reference point. Points are absolute, so nothing is lost: from 0, moves of 50
    // and -40 make the first step 10.
    for (const curve of [points.slice(1, 4), points.slice(4)]) {
      const steps = curve.flatMap((point) => {
        const step = [point.x - from.x, point.y - from.y];
        from = point;
        return step;
      });
      this.path.curveBy(...(steps as [number, number, number, number, number, number]));
    }
  }

  /** A letter and its accent, by their codes. */
  private compose(accentBearing: number, accent: Point, codes: readonly number[], depth: number) {
    // The part adds its own bearing in `start`. With bearings of 20 for the whole and 5 for the
    // accent and a shift of 100, the offset is 115 and the accent starts at 120.
    const offset = { x: this.sideBearing - accentBearing + accent.x, y: accent.y };
    // A part can't be composed in turn, which rules out glyphs that contain themselves.
    if (depth < MAX_COMPOSING_DEPTH && !this.origin) {
      for (const [index, code] of codes.entries()) {
        const charstring = this.glyphs.charstringOfCode(code);
        this.origin = index === 0 ? { x: 0, y: 0 } : offset;
        // The end of the letter has set this, and the accent wouldn't run otherwise.
        this.isDone = false;
        this.path.close();
        if (charstring) this.run(charstring, depth + 1);
      }
    }
    this.isDone = true;
  }
}

function numberAt(code: Uint8Array, at: number): { value: number; length: number } {
  const byte = code[at];
  const next = code[at + 1] ?? 0;
  // One byte covers -107 to 107, and two bytes reach on to 1131 either way: 247 and 86 give 86 +
  // 108 = 194.
  if (byte <= 246) return { value: byte - 139, length: 1 };
  if (byte <= 250) return { value: (byte - 247) * 256 + next + 108, length: 2 };
  if (byte <= 254) return { value: -(byte - 251) * 256 - next - 108, length: 2 };
  // A signed number of 32 bits, highest byte first. Bytes missing at the end of the code count as
  // 0.
  return { value: (next << 24) | (code[at + 2] << 16) | (code[at + 3] << 8) | code[at + 4], length: 5 };
}
