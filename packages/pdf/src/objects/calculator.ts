/** The small stack language in which a PDF may write a function. It has no loops: no run takes more steps than a program is long. */
import { degToRad, normaliseDegrees, radToDeg } from "@quorvel/core/geometry/numbers";
import { latin1Text } from "./syntax/text";

const MAX_LENGTH = 5000;
/** For each number or operator, with what stands between them: a small program in a huge stream isn't worth its reading. */
const MAX_BYTES_EACH = 32;
/** With the outermost braces. */
const MAX_DEPTH = 13;
const MAX_STACK = 100;
const NUMBER = /^[+-]?(?:\d+\.?\d*|\.\d+)$/;

export interface Calculator {
  /** How many numbers and operators it has. */
  readonly length: number;
  /** The last `count` values that it leaves, or as many as there are; null when it fails. */
  readonly run: (inputs: readonly number[], count: number) => readonly number[] | null;
}

/** Null for a program that can't be read, or is longer than `maxLength`. */
export function readCalculator(source: Uint8Array, maxLength = MAX_LENGTH): Calculator | null {
  if (source.length > MAX_BYTES_EACH * maxLength) return null;
  const text = latin1Text(source).replace(/%[^\r\n]*/g, " ");
  const tokens = text.match(/[{}]|[^{}\0\s]+/g) ?? [];
  const length = tokens.filter((token) => token !== "{" && token !== "}").length;
  const program = length <= maxLength ? parse(tokens) : null;
  if (!program) return null;
  return {
    length,
    run(inputs, count) {
      const stack = [...inputs];
      return runs(program, stack) ? stack.slice(Math.max(0, stack.length - count)) : null;
    },
  };
}

/** False when the stack doesn't hold what it takes. */
type Operator = (stack: number[]) => boolean;
type Element = number | Operator | "if" | "ifelse" | Procedure;
type Procedure = readonly Element[];

function parse(tokens: readonly string[]): Procedure | null {
  if (tokens[0] !== "{") return null;
  const open: Element[][] = [];
  for (const token of tokens) {
    if (token === "{") {
      if (open.push([]) > MAX_DEPTH) return null;
    } else if (token === "}") {
      const done = open.pop()!;
      if (open.length === 0) return done;
      open.at(-1)!.push(done);
    } else {
      const element = NUMBER.test(token) ? Number(token) : WORDS.get(token);
      if (element === undefined) return null;
      open.at(-1)!.push(element);
    }
  }
  return null;
}

function runs(procedure: Procedure, stack: number[]): boolean {
  for (let at = 0; at < procedure.length; at++) {
    const element = procedure[at]!;
    if (typeof element === "number") stack.push(element);
    else if (typeof element === "function") {
      if (!element(stack)) return false;
    } else {
      const next = procedure[at + 1];
      const otherwise = isProcedure(next) ? next : null;
      at += otherwise ? 2 : 1;
      if (!isProcedure(element) || procedure[at] !== (otherwise ? "ifelse" : "if")) return false;
      const condition = stack.pop();
      if (condition === undefined || !runs(condition === 0 ? (otherwise ?? []) : element, stack)) return false;
    }
    if (stack.length > MAX_STACK) return false;
  }
  return true;
}

const isProcedure = (element: Element | undefined): element is Procedure => Array.isArray(element);

const flag = (value: boolean) => (value ? 1 : 0);
const finite = (value: number) => (Number.isFinite(value) ? value : 0);
/** Of whole numbers alone: fractions are cut off first. */
const ofWhole = (divide: (a: number, b: number) => number) => (a: number, b: number) =>
  Math.trunc(b) === 0 ? 0 : divide(Math.trunc(a), Math.trunc(b));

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
  not: (a) => (a === 0 || a === 1 ? 1 - a : ~a),
};

const OF_TWO: { readonly [operator: string]: (a: number, b: number) => number } = {
  add: (a, b) => a + b,
  sub: (a, b) => a - b,
  mul: (a, b) => a * b,
  div: (a, b) => (b === 0 ? 0 : a / b),
  idiv: ofWhole((a, b) => Math.trunc(a / b)),
  mod: ofWhole((a, b) => a % b),
  exp: (a, b) => finite(a ** b),
  atan: (a, b) => normaliseDegrees(radToDeg(Math.atan2(a, b))),
  eq: (a, b) => flag(a === b),
  ne: (a, b) => flag(a !== b),
  gt: (a, b) => flag(a > b),
  ge: (a, b) => flag(a >= b),
  lt: (a, b) => flag(a < b),
  le: (a, b) => flag(a <= b),
  // Of truths, which are 0 and 1 here, as well as of the bits of whole numbers.
  and: (a, b) => a & b,
  or: (a, b) => a | b,
  xor: (a, b) => a ^ b,
  bitshift: (a, b) => Math.trunc(a * 2 ** b),
};

const isCount = (value: number | undefined, most: number): value is number =>
  value !== undefined && Number.isInteger(value) && value >= 0 && value <= most;

const OF_THE_STACK: { readonly [operator: string]: Operator } = {
  pop: (stack) => stack.pop() !== undefined,
  dup: (stack) => stack.length > 0 && stack.push(stack.at(-1)!) > 0,
  exch: (stack) => stack.length > 1 && stack.push(...stack.splice(-2).reverse()) > 0,
  copy(stack) {
    const count = stack.pop();
    return isCount(count, stack.length) && stack.push(...stack.slice(stack.length - count)) >= 0;
  },
  index(stack) {
    const place = stack.pop();
    return isCount(place, stack.length - 1) && stack.push(stack[stack.length - 1 - place]!) > 0;
  },
  roll(stack) {
    const [count, places = 0.5] = stack.splice(-2);
    if (!isCount(count, stack.length) || !Number.isInteger(places)) return false;
    const rolled = stack.splice(stack.length - count);
    const cut = count === 0 ? 0 : ((-places % count) + count) % count;
    stack.push(...rolled.slice(cut), ...rolled.slice(0, cut));
    return true;
  },
};

const WORDS = new Map<string, Element>([
  ["true", 1],
  ["false", 0],
  ["if", "if"],
  ["ifelse", "ifelse"],
  ...Object.entries(OF_THE_STACK),
  ...Object.entries(OF_ONE).map(([name, of]): [string, Operator] => [
    name,
    (stack) => stack.length > 0 && stack.push(of(stack.pop()!)) > 0,
  ]),
  ...Object.entries(OF_TWO).map(([name, of]): [string, Operator] => [
    name,
    (stack) => {
      if (stack.length < 2) return false;
      const last = stack.pop()!;
      return stack.push(of(stack.pop()!, last)) > 0;
    },
  ]),
]);
