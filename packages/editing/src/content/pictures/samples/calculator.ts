/** The small stack language in which a PDF may write a function. */
import type { PdfFunction } from "./pdfFunctions";

const MAX_NESTING = 12;
const MAX_STEPS = 5000;
const MAX_STACK = 100;
/**
 * Plain decimals only: 1. and .5 pass, while an exponent as in 1e3 makes the whole program
 * unreadable.
 */
const NUMBER = /^[+-]?(?:\d+\.?\d*|\.\d+)$/;

type Element = number | string | Procedure;
type Procedure = readonly Element[];

const degrees = (radians: number) => (radians * 180) / Math.PI;
const radians = (angle: number) => (angle * Math.PI) / 180;
const flag = (value: boolean) => (value ? 1 : 0);

const UNARY: Readonly<Record<string, (value: number) => number>> = {
  abs: Math.abs,
  neg: (value) => -value,
  ceiling: Math.ceil,
  floor: Math.floor,
  // Halves go up, so -2.5 gives -2.
  round: (value) => Math.floor(value + 0.5),
  truncate: Math.trunc,
  cvi: Math.trunc,
  cvr: (value) => value,
  sqrt: (value) => Math.sqrt(Math.max(0, value)),
  sin: (value) => Math.sin(radians(value)),
  cos: (value) => Math.cos(radians(value)),
  ln: Math.log,
  log: Math.log10,
  not: (value) => flag(value === 0),
};

const BINARY: Readonly<Record<string, (a: number, b: number) => number>> = {
  // Adding 360 and taking the remainder brings the angle into the range from 0 up to but not
  // including 360: -90 becomes 270, and 0 stays 0.
  atan: (a, b) => (degrees(Math.atan2(a, b)) + 360) % 360,
  exp: (a, b) => a ** b,
  add: (a, b) => a + b,
  sub: (a, b) => a - b,
  mul: (a, b) => a * b,
  div: (a, b) => (b === 0 ? 0 : a / b),
  // Both numbers lose their fractions first: 7.9 and 2.5 give 7 / 2, cut to 3.
  idiv: (a, b) => (Math.trunc(b) === 0 ? 0 : Math.trunc(Math.trunc(a) / Math.trunc(b))),
  mod: (a, b) => (Math.trunc(b) === 0 ? 0 : Math.trunc(a) % Math.trunc(b)),
  eq: (a, b) => flag(a === b),
  ne: (a, b) => flag(a !== b),
  gt: (a, b) => flag(a > b),
  ge: (a, b) => flag(a >= b),
  lt: (a, b) => flag(a < b),
  le: (a, b) => flag(a <= b),
  and: (a, b) => flag(a !== 0 && b !== 0),
  or: (a, b) => flag(a !== 0 || b !== 0),
  xor: (a, b) => flag((a !== 0) !== (b !== 0)),
  bitshift: (a, b) => Math.trunc(a * 2 ** b),
};

/**
 * The parser needs if and ifelse here; a run takes them together with the procedures before them,
 * and one that stands alone stops the program.
 */
const OTHERS: ReadonlySet<string> = new Set([
  "true",
  "false",
  "dup",
  "pop",
  "exch",
  "copy",
  "index",
  "roll",
  "if",
  "ifelse",
]);

/** Null for a program that can't be read. One that fails while it runs gives zeros. */
export function readCalculator(source: string, outputs: number): PdfFunction | null {
  const tokens = source
    .replace(/%[^\r\n]*/g, " ")
    .replace(/[{}]/g, " $& ")
    .split(/[\s\0]+/)
    .filter((token) => token !== "");
  const program = tokens[0] === "{" ? parseProcedure(tokens, { at: 1 }, 0) : null;
  if (!program) return null;
  // A new run for each call keeps stack and step count from carrying over. Results come from the
  // top of the stack, with zeros after them for missing ones: 0.5 alone for three outputs gives
  // 0.5, 0, 0.
  return (inputs) => {
    const run = new CalculatorRun(inputs);
    const results = run.runs(program) ? run.stack.slice(-outputs) : [];
    return [...results, ...new Array<number>(outputs - results.length).fill(0)];
  };
}

/**
 * Reads up to the closing brace. The place is shared with nested calls, so the outer one goes on
 * behind the inner brace; a null from within or a missing brace fails the whole program.
 */
function parseProcedure(tokens: readonly string[], place: { at: number }, depth: number): Procedure | null {
  const elements: Element[] = [];
  while (place.at < tokens.length) {
    const token = tokens[place.at++];
    if (token === "}") return elements;
    if (token === "{") {
      const inner = depth < MAX_NESTING ? parseProcedure(tokens, place, depth + 1) : null;
      if (!inner) return null;
      elements.push(inner);
    } else if (NUMBER.test(token)) elements.push(Number(token));
    else if (Object.hasOwn(UNARY, token) || Object.hasOwn(BINARY, token) || OTHERS.has(token)) elements.push(token);
    else return null;
  }
  return null;
}

class CalculatorRun {
  readonly stack: number[];
  /**
   * Nested procedures draw on the same allowance as the program around them.
   */
  #steps = MAX_STEPS;

  constructor(inputs: readonly number[]) {
    this.stack = [...inputs];
  }

  /** False when it had to stop. */
  runs(procedure: Procedure): boolean {
    for (let at = 0; at < procedure.length; at++) {
      // A copy can nearly double the stack in one step, so the height is checked before the next
      // step and once more at the end.
      if (this.#steps-- <= 0 || this.stack.length > MAX_STACK) return false;
      const element = procedure[at];
      if (typeof element === "number") this.stack.push(element);
      else if (typeof element === "string") {
        if (!this.#operate(element)) return false;
      } else {
        // A procedure never goes onto the stack: the elements after it tell whether it belongs to
        // an if or an ifelse, and only the condition is popped.
        const other = procedure[at + 1];
        const isChoice = Array.isArray(other) && procedure[at + 2] === "ifelse";
        if (!isChoice && other !== "if") return false;
        const condition = this.stack.pop();
        if (condition === undefined) return false;
        const chosen = condition !== 0 ? element : isChoice ? other : [];
        if (!this.runs(chosen)) return false;
        // The loop's own increment adds one more, which passes the operator itself.
        at += isChoice ? 2 : 1;
      }
    }
    return this.stack.length <= MAX_STACK;
  }

  #operate(operator: string): boolean {
    const { stack } = this;
    const isBinary = Object.hasOwn(BINARY, operator);
    if (isBinary || Object.hasOwn(UNARY, operator)) {
      if (stack.length < (isBinary ? 2 : 1)) return false;
      // The last number is the second operand: 7 2 sub takes 2, then 7, and gives 5.
      const last = stack.pop()!;
      stack.push(isBinary ? BINARY[operator](stack.pop()!, last) : UNARY[operator](last));
      return true;
    }
    if (operator === "true" || operator === "false") {
      stack.push(flag(operator === "true"));
      return true;
    }
    const top = stack.pop();
    if (top === undefined) return false;
    switch (operator) {
      case "pop":
        return true;
      case "dup":
        stack.push(top, top);
        return true;
      case "exch": {
        const below = stack.pop();
        if (below === undefined) return false;
        stack.push(top, below);
        return true;
      }
      case "copy":
        if (!isCount(top, stack.length)) return false;
        stack.push(...stack.slice(stack.length - top));
        return true;
      case "index":
        // The operand is already off the stack and 0 means the top, so it must stay below the
        // remaining height: 5 6 7 with 1 gives 6.
        if (!isCount(top, stack.length - 1)) return false;
        stack.push(stack[stack.length - 1 - top]);
        return true;
      case "roll":
        return this.#roll(top);
    }
    return false;
  }

  #roll(places: number): boolean {
    const { stack } = this;
    const count = stack.pop();
    if (count === undefined || !isCount(count, stack.length) || !Number.isInteger(places)) return false;
    // Without this the remainder by zero below would be NaN.
    if (count === 0) return true;
    const turned = stack.splice(stack.length - count);
    // Negative places become the equal positive shift: on 1 2 3, places 1 gives 3 1 2, while -1
    // counts as 2 and gives 2 3 1.
    const shift = ((places % count) + count) % count;
    stack.push(...turned.slice(count - shift), ...turned.slice(0, count - shift));
    return true;
  }
}

const isCount = (value: number, most: number) => Number.isInteger(value) && value >= 0 && value <= most;
