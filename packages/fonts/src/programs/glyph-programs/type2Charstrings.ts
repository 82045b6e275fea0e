/*
 * Runs a glyph's Type 2 charstring and sends its moves, lines and curves to a path writer, giving
 * back the advance. The run loop puts numbers on a stack until a command takes them, and passes on
 * to subroutines, flexes or plain commands. Subroutines run on the same machine, so the stack,
 * stem count, width and command budget carry across calls. The width must be settled before a
 * clearing command reads its operands, and stems must be counted before mask bytes can be skipped.
 */
import type { GlyphPathWriter } from "./glyphPath";
import { MAX_CALL_DEPTH, MAX_COMMANDS } from "./glyphProgram";

const MAX_STACK = 96;
const ESCAPE = 12;

export interface Subroutines {
  readonly length: number;
  /** Null for one that isn't there. */
  item(index: number): Uint8Array | null;
}

/** What the glyphs of a font share. */
export interface Type2Font {
  readonly globalSubroutines: Subroutines;
  readonly subroutines: Subroutines;
  /**
   * The advance of a glyph whose charstring gives no width; it stands alone and isn't added to
   * `nominalWidth`.
   */
  readonly defaultWidth: number;
  /** Widths in glyphs are told as differences from it. */
  readonly nominalWidth: number;
  /** The program of the glyph that has a code in the standard encoding: letters with accents may be put together. */
  charstringOfCode?(code: number): Uint8Array | null;
}

/** Draws a glyph by the commands of Adobe's Technical Note 5177. Gives its advance. */
export function drawType2Glyph(font: Type2Font, charstring: Uint8Array, path: GlyphPathWriter): number {
  const machine = new Type2Machine(font, path);
  machine.run(charstring, 0);
  return machine.advance;
}

class Type2Machine {
  advance: number;
  private stack: number[] = [];
  private stems = 0;
  private isWidthSettled = false;
  /**
   * Counted across subroutines, since nested calls can make a short charstring run for very long.
   */
  private commands = 0;
  /**
   * Checked by the loop at every call depth, so setting it ends the whole glyph, whereas command
   * 11 ends only the current subroutine.
   */
  private isDone = false;

  constructor(
    private readonly font: Type2Font,
    private readonly path: GlyphPathWriter,
  ) {
    this.advance = font.defaultWidth;
  }

  run(code: Uint8Array, depth: number): void {
    for (let at = 0; at < code.length && !this.isDone; ) {
      const byte = code[at];
      if (byte >= 32 || byte === 28) {
        const { value, length } = numberAt(code, at);
        at += length;
        this.stack.push(value);
        // Past the limit the oldest number is dropped, so the latest operands stay on top.
        if (this.stack.length > MAX_STACK) this.stack.shift();
        continue;
      }
      at++;
      if (++this.commands > MAX_COMMANDS || this.path.isFull) this.isDone = true;
      else if (byte === 11) return;
      else if (byte === 10) this.call(this.font.subroutines, depth);
      else if (byte === 29) this.call(this.font.globalSubroutines, depth);
      else if (byte === 19 || byte === 20) {
        // Operands still on the stack here are stems declared without a command of their own; they
        // must count before the mask is measured.
        this.countStems();
        // The mask has one bit for each stem, rounded up to whole bytes: 9 stems give (9 + 7) >> 3
        // = 2. A wrong count would make mask bytes run as commands.
        at += (this.stems + 7) >> 3;
      } else if (byte === ESCAPE) this.flex(code[at++]);
      else this.command(byte);
    }
  }

  private call(subroutines: Subroutines, depth: number): void {
    // The bias lets short negative numbers reach the first entries: with 200 subroutines, -107 +
    // 107 is index 0.
    const subroutine = subroutines.item((this.stack.pop() ?? 0) + biasOf(subroutines.length));
    if (subroutine && depth < MAX_CALL_DEPTH) this.run(subroutine, depth + 1);
  }

  /** The first command that clears the stack may find the width before its own operands. */
  private settleWidth(hasWidth: boolean): void {
    if (!this.isWidthSettled && hasWidth) this.advance = this.font.nominalWidth + this.stack.shift()!;
    // Set even when no width was found, so that a later command with an extra operand can't change
    // the advance.
    this.isWidthSettled = true;
  }

  private countStems(): void {
    // Stems come as pairs, so an odd count means that a width lies at the bottom.
    this.settleWidth(this.stack.length % 2 === 1);
    this.stems += this.stack.length >> 1;
    this.stack = [];
  }

  private command(command: number): void {
    const { path } = this;
    switch (command) {
      case 1:
      case 3:
      case 18:
      case 23:
        this.countStems();
        break;
      case 4:
      case 22: {
        this.settleWidth(this.stack.length > 1);
        const distance = this.stack.at(-1) ?? 0;
        if (command === 4) path.moveBy(0, distance);
        else path.moveBy(distance, 0);
        break;
      }
      case 21:
        this.settleWidth(this.stack.length > 2);
        path.moveBy(this.stack.at(-2) ?? 0, this.stack.at(-1) ?? 0);
        break;
      case 14:
        // This command takes no operands or four, so one or five means a width comes first. The
        // width is shifted off before the check for four.
        this.settleWidth(this.stack.length === 1 || this.stack.length > 4);
        if (this.stack.length === 4) this.compose(this.stack);
        this.isDone = true;
        break;
      default:
        this.draw(command, this.stack);
    }
    this.stack = [];
  }

  /** A letter and its accent, by their codes, with the place of the accent before them. */
  private compose([x, y, letter, accent]: readonly number[]): void {
    // Without `charstringOfCode` a part can't be composed of parts in turn, which keeps this to
    // one level.
    const { charstringOfCode, ...font } = this.font;
    for (const [code, at] of [
      [letter, { x: 0, y: 0 }],
      [accent, { x, y }],
    ] as const) {
      const charstring = charstringOfCode?.(code);
      this.path.close();
      // Set outright, so the accent's place doesn't depend on where the letter's drawing ended.
      Object.assign(this.path, at);
      // A fresh machine gives each part its own stack, stems and width; its advance is dropped,
      // and the composed glyph keeps its own.
      if (charstring) new Type2Machine(font, this.path).run(charstring, 0);
    }
  }

  private draw(command: number, values: readonly number[]): void {
    const count = values.length;
    switch (command) {
      case 5:
        this.lines(values);
        break;
      case 6:
      case 7:
        for (const [index, value] of values.entries()) {
          // Directions take turns: 10 20 30 under command 6 goes 10 across, 20 up, 30 across;
          // command 7 starts upright.
          if ((index % 2 === 0) === (command === 6)) this.path.lineBy(value, 0);
          else this.path.lineBy(0, value);
        }
        break;
      case 8:
        this.curves(values);
        break;
      case 24:
        this.curves(values.slice(0, count - 2));
        this.lines(values.slice(count - 2));
        break;
      case 25:
        this.lines(values.slice(0, count - 6));
        this.curves(values.slice(count - 6));
        break;
      case 26:
      case 27:
        this.levelCurves(values, command === 27);
        break;
      case 30:
      case 31:
        this.alternatingCurves(values, command === 31);
        break;
    }
  }

  private lines(values: readonly number[]): void {
    for (let at = 0; at + 2 <= values.length; at += 2) this.path.lineBy(values[at], values[at + 1]);
  }

  private curves(values: readonly number[]): void {
    for (let at = 0; at + 6 <= values.length; at += 6) {
      this.path.curveBy(...(values.slice(at, at + 6) as [number, number, number, number, number, number]));
    }
  }

  /** Curves that begin and end level, or upright; the first may begin a little aside. */
  private levelCurves(values: readonly number[], isLevel: boolean): void {
    // One value beyond the groups of four is the first curve's sideways start, so 9 values are 1 +
    // 4 + 4.
    let aside = values.length % 4 === 1 ? values[0] : 0;
    for (let at = values.length % 4 === 1 ? 1 : 0; at + 4 <= values.length; at += 4) {
      const [start, x, y, end] = values.slice(at, at + 4);
      if (isLevel) this.path.curveBy(start, aside, x, y, end, 0);
      else this.path.curveBy(aside, start, x, y, 0, end);
      aside = 0;
    }
  }

  /** Curves that begin level and end upright, and the other way round, by turns. */
  private alternatingCurves(values: readonly number[], startsLevel: boolean): void {
    let isLevel = startsLevel;
    for (let at = 0; at + 4 <= values.length; at += 4) {
      const [start, x, y, end] = values.slice(at, at + 4);
      // Only the last group can have a fifth value: of 9, the group at 4 has 5 left and takes
      // `values[8]`, which keeps its end from being exactly level or upright.
      const aside = values.length - at === 5 ? values[at + 4] : 0;
      if (isLevel) this.path.curveBy(start, 0, x, y, aside, end);
      else this.path.curveBy(0, start, x, y, end, aside);
      isLevel = !isLevel;
    }
  }

  private flex(command: number): void {
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0, g = 0, h = 0, i = 0, j = 0, k = 0, l = 0] = this.stack;
    this.stack = [];
    switch (command) {
      case 34:
        this.path.curveBy(a, 0, b, c, d, 0);
        this.path.curveBy(e, 0, f, -c, g, 0);
        break;
      case 35:
        this.path.curveBy(a, b, c, d, e, f);
        this.path.curveBy(g, h, i, j, k, l);
        break;
      case 36:
        this.path.curveBy(a, b, c, d, e, 0);
        // The last step undoes b, d and h, so the flex ends at the height where it began.
        this.path.curveBy(f, 0, g, h, i, -(b + d + h));
        break;
      case 37: {
        const x = a + c + e + g + i;
        const y = b + d + f + h + j;
        // The longer direction takes the last operand and the other returns to its start: with x =
        // 100, y = 5 and k = 20, the final step is (20, -5).
        const endsLevel = Math.abs(x) > Math.abs(y);
        this.path.curveBy(a, b, c, d, e, f);
        this.path.curveBy(g, h, i, j, endsLevel ? k : -x, endsLevel ? -y : k);
        break;
      }
    }
  }
}

/** What the numbers of subroutines are told from. */
function biasOf(count: number): number {
  if (count < 1240) return 107;
  return count < 33_900 ? 1131 : 32_768;
}

function numberAt(code: Uint8Array, at: number): { value: number; length: number } {
  const byte = code[at];
  const [first = 0, second = 0, third = 0, fourth = 0] = code.subarray(at + 1, at + 5);
  // The shifts carry the sign of the high byte: 0xFF 0xFE gives -256 | 254 = -2.
  if (byte === 28) return { value: ((first << 24) >> 16) | second, length: 3 };
  if (byte <= 246) return { value: byte - 139, length: 1 };
  if (byte <= 250) return { value: (byte - 247) * 256 + first + 108, length: 2 };
  if (byte <= 254) return { value: -(byte - 251) * 256 - first - 108, length: 2 };
  // A signed 16.16 number: bytes 0, 1, 128, 0 give 98304 / 65536 = 1.5.
  return { value: ((first << 24) | (second << 16) | (third << 8) | fourth) / 65_536, length: 5 };
}
