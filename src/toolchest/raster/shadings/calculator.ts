/*
 * Reads the text of a calculator function into nested arrays and runs them over a stack of
 * numbers. Parsing checks only braces and sizes, so an unknown operator is found when a run
 * reaches it. Each run gets a new Calculator with its own stack and step count, so a parsed
 * program can be run again with other inputs. A failure passes up through nested procedures as
 * false and ends as null.
 */
import { degToRad, normaliseDegrees, radToDeg } from "@quorvel/core/geometry";
import { latin1Text } from "@quorvel/pdf/objects/syntax";

/** PostScript calculator functions: small programs over a stack of numbers. */

const MAX_BYTES = 8192;
const MAX_TOKENS = 512;
/**
 * The outermost braces count as the first level.
 */
const MAX_DEPTH = 8;
const MAX_STEPS = 512;
const MAX_STACK = 100;

/**
 * Numbers are pushed, strings name operators, and nested arrays are the procedures of if and
 * ifelse.
 */
export type Program = readonly (number | string | Program)[];

/** Null for a program that isn't whole. */
export function parseCalculator(bytes: Uint8Array): Program | null {
  // Braces are tokens of their own, so "{2 mul}" needs no spaces around them. NUL is listed
  // because \s doesn't cover it, though it separates tokens in PDF.
  const tokens = latin1Text(bytes.subarray(0, MAX_BYTES)).match(/[{}]|[^{}\0\s]+/g) ?? [];
  if (tokens.length > MAX_TOKENS || tokens[0] !== "{") return null;
  const open: (number | string | Program)[][] = [];
  for (const token of tokens) {
    if (token === "{") {
      if (open.push([]) > MAX_DEPTH) return null;
    } else if (token === "}") {
      // There is an open procedure here: the first token is a brace that opens one, and the
      // function returns as soon as that one is closed. Tokens after it are ignored.
      const done = open.pop()!;
      if (open.length === 0) return done;
      open.at(-1)!.push(done);
    } else {
      // A token such as "1e400", which isn't a finite number, stays a string; a run that reaches
      // it fails, as no operator has that name.
      const value = /^[\d+.-]/.test(token) ? Number(token) : Number.NaN;
      open.at(-1)!.push(Number.isFinite(value) ? value : token);
    }
  }
  return null;
}

/** How many elements it has, those of its procedures counted in. */
export function programLength(program: Program): number {
  // The program of "{1 {2 mul} if}" has the length 4: a procedure adds its elements but nothing
  // for itself.
  return program.reduce<number>((sum, part) => sum + (isProcedure(part) ? programLength(part) : 1), 0);
}

function isProcedure(part: Program[number] | undefined): part is Program {
  return Array.isArray(part);
}

/** The last values that it leaves; null when it fails. */
export function runCalculator(program: Program, inputs: readonly number[], count: number): readonly number[] | null {
  // The stack changes during the run, so it starts as a copy and the caller's inputs stay as they
  // are.
  const calculator = new Calculator([...inputs]);
  return calculator.run(program) && calculator.stack.length >= count ? calculator.stack.slice(-count) : null;
}

/**
 * The stack holds no booleans, only 1 and 0 in their place.
 */
const truth = (value: boolean) => (value ? 1 : 0);
const finite = (value: number) => (Number.isFinite(value) ? value : 0);

const OF_ONE: { readonly [operator: string]: (a: number) => number } = {
  neg: (a) => -a,
  abs: Math.abs,
  floor: Math.floor,
  ceiling: Math.ceil,
  cvr: (a) => a,
  cvi: Math.trunc,
  truncate: Math.trunc,
  round: (a) => Math.floor(a + 0.5),
  sqrt: (a) => Math.sqrt(Math.max(0, a)),
  sin: (a) => Math.sin(degToRad(a)),
  cos: (a) => Math.cos(degToRad(a)),
  ln: (a) => (a > 0 ? Math.log(a) : 0),
  log: (a) => (a > 0 ? Math.log10(a) : 0),
  // As true is stored as 1, the values 0 and 1 are negated as booleans and others bit by bit: 1
  // gives 0, 5 gives -6.
  not: (a) => (a === 0 || a === 1 ? 1 - a : ~Math.trunc(a)),
};

const OF_TWO: { readonly [operator: string]: (a: number, b: number) => number } = {
  add: (a, b) => a + b,
  sub: (a, b) => a - b,
  mul: (a, b) => a * b,
  div: (a, b) => (b === 0 ? 0 : a / b),
  idiv: (a, b) => (b === 0 ? 0 : Math.trunc(a / b)),
  mod: (a, b) => (b === 0 ? 0 : a % b),
  // A negative base with a fractional exponent gives NaN, and a large power Infinity; both become
  // 0.
  exp: (a, b) => finite(a ** b),
  atan: (a, b) => normaliseDegrees(radToDeg(Math.atan2(a, b))),
  eq: (a, b) => truth(a === b),
  ne: (a, b) => truth(a !== b),
  gt: (a, b) => truth(a > b),
  ge: (a, b) => truth(a >= b),
  lt: (a, b) => truth(a < b),
  le: (a, b) => truth(a <= b),
  and: (a, b) => Math.trunc(a) & Math.trunc(b),
  or: (a, b) => Math.trunc(a) | Math.trunc(b),
  xor: (a, b) => Math.trunc(a) ^ Math.trunc(b),
};

class Calculator {
  /**
   * Shared by the nested runs, so the limit holds for the program as a whole.
   */
  private steps = 0;

  constructor(readonly stack: number[]) {}

  /** False once anything fails. */
  run(program: Program): boolean {
    for (let at = 0; at < program.length; at++) {
      if (++this.steps > MAX_STEPS) return false;
      const part = program[at];
      if (typeof part === "number") this.stack.push(part);
      else if (typeof part === "string") {
        if (!this.operate(part)) return false;
      } else {
        // A procedure isn't pushed. Its one or two arrays and the operator after them are taken
        // together, and `at` ends on the operator, so that the loop goes on behind it. Past the
        // end the element is undefined, which fails the comparison below.
        const next = program[at + 1];
        const otherwise = isProcedure(next) ? next : null;
        at += otherwise ? 2 : 1;
        if (program[at] !== (otherwise ? "ifelse" : "if")) return false;
        if (!this.choose(part, otherwise)) return false;
      }
      if (this.stack.length > MAX_STACK) return false;
    }
    return true;
  }

  private choose(then: Program, otherwise: Program | null): boolean {
    const condition = this.stack.pop();
    if (condition === undefined) return false;
    if (condition !== 0) return this.run(then);
    return otherwise === null || this.run(otherwise);
  }

  private operate(name: string): boolean {
    const { stack } = this;
    if (name === "true" || name === "false") {
      stack.push(truth(name === "true"));
      return true;
    }
    // Only own keys count, so a name like "constructor" isn't found on the prototype.
    if (Object.hasOwn(OF_ONE, name)) {
      if (stack.length < 1) return false;
      stack.push(OF_ONE[name](stack.pop()!));
      return true;
    }
    if (Object.hasOwn(OF_TWO, name)) {
      if (stack.length < 2) return false;
      // The values come out in the order they were pushed: "7 2 sub" has 7 as a and 2 as b, and
      // leaves 5.
      const [a, b] = stack.splice(-2);
      stack.push(OF_TWO[name](a, b));
      return true;
    }
    return this.arrange(name);
  }

  private arrange(name: string): boolean {
    const { stack } = this;
    const size = stack.length;
    switch (name) {
      case "pop":
        return stack.pop() !== undefined;
      case "dup":
        if (size === 0) return false;
        stack.push(stack[size - 1]);
        return true;
      case "exch":
        if (size < 2) return false;
        stack.push(...stack.splice(-2).reverse());
        return true;
      case "copy": {
        const count = stack.pop();
        if (!isCount(count, stack.length) || stack.length + count > MAX_STACK) return false;
        // Counted from the start of the stack, because slice(-0) would copy all of it for a count
        // of 0.
        stack.push(...stack.slice(stack.length - count));
        return true;
      }
      case "index": {
        const place = stack.pop();
        if (!isCount(place, stack.length - 1)) return false;
        // Place 0 is the top value: "4 5 6 1 index" pushes 5.
        stack.push(stack[stack.length - 1 - place]);
        return true;
      }
      case "roll": {
        if (size < 2) return false;
        const [count, by] = stack.splice(-2);
        if (!isCount(count, stack.length) || !Number.isInteger(by)) return false;
        const rolled = stack.splice(stack.length - count);
        // A positive `by` moves values from the top to the bottom of the group. For "1 2 3 3 1
        // roll" the cut is 2 and 3 1 2 is left; for -1 it is 1, leaving 2 3 1. A count of 0 is set
        // apart since a remainder by 0 is NaN.
        const cut = count === 0 ? 0 : ((-by % count) + count) % count;
        stack.push(...rolled.slice(cut), ...rolled.slice(0, cut));
        return true;
      }
      default:
        return false;
    }
  }
}

function isCount(value: number | undefined, most: number): value is number {
  return value !== undefined && Number.isInteger(value) && value >= 0 && value <= most;
}
