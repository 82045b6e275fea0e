/*
 * Recognises a few fixed shapes of PDF form script and gives the form matching functions, or lists
 * of names for hiding. A calculation script is tried first as a call with named fields, then as a
 * formula, which is cut into tokens and read by `FormulaReader`. A reader that meets something
 * unknown gives null for the whole script, so a half-understood one has no effect. Field values
 * are asked for by name only when a calculator is called, so the same function serves changing
 * values.
 */
import { numberOf } from "@quorvel/forms/fields/model/displayFormat";
import type { FieldCalculator, FormModel } from "@quorvel/forms/fields/model/formModel";

/**
 * A script beyond one of these limits is refused as a whole, not cut short.
 */
const MAX_SCRIPT = 2048;
const MAX_NAMES = 64;
const MAX_TOKENS = 256;
/**
 * Bounds the recursion of `FormulaReader`: 24 brackets around a number are still read, 25 are not.
 */
const MAX_DEPTH = 24;

/** Scripts of a drawing are never run. The common ones, which only sum or multiply fields, are read and worked out. */
export function installFieldCalculators(form: FormModel): number {
  let installed = 0;
  // Collected before the loop, so a name can stand for fields that come later in the form.
  const names = new Set(form.fields.map(({ name }) => name));
  const calculatorOf = (script: string) => fieldCalculator(script, (name) => fieldsCalled(name, names));
  for (const { name, actions } of form.fields) {
    // Takes the first script of a trigger that `readScript` understands, and passes over actions
    // without a script text.
    const read = <Rule>(trigger: "C" | "V", readScript: (script: string) => Rule | null) =>
      (actions[trigger] ?? [])
        .map(({ data }) => (typeof data?.JS === "string" ? readScript(data.JS) : null))
        .find((rule) => rule !== null);
    const emptied = read("V", hidingFields);
    // Comes before the `continue` below, so a field without a calculator still gets its hiding
    // rule.
    if (emptied) form.setHiding(name, emptied);
    const calculator = read("C", calculatorOf);
    if (!calculator) continue;
    form.setCalculator(name, calculator);
    installed++;
  }
  // Runs after all calculators are in place, since one calculated field can be an operand of
  // another.
  if (installed > 0) form.calculate();
  return installed;
}

/** Forms sum up "Price.1" and "Price.2" by the name "Price". */
function fieldsCalled(name: string, names: ReadonlySet<string>): readonly string[] {
  // An exact match wins: if "Price" is itself a field, "Price.1" isn't added to it.
  if (names.has(name)) return [name];
  const below = [...names].filter((field) => field.startsWith(`${name}.`));
  // An unknown name stays in the list and later counts as 0, so it still takes part in a mean: AVG
  // of 10 and an unknown field is 5.
  return below.length === 0 ? [name] : below;
}

/** Gives the fields that a name in a list stands for. */
type FieldsCalled = (name: string) => readonly string[];

/** Null for a script that does anything else. */
export function fieldCalculator(script: string, fieldsOf: FieldsCalled = (name) => [name]): FieldCalculator | null {
  if (script.length > MAX_SCRIPT) return null;
  const calculate = simpleFieldFunction(script, fieldsOf) ?? arithmeticFunction(script);
  return (
    calculate &&
    ((fieldValue) => {
      // Operands are finite by now, but the result may not be: a division by 0 ends as null.
      const value = calculate((name) => parseFieldNumber(fieldValue(name)));
      return Number.isFinite(value) ? value : null;
    })
  );
}

const HIDES = /^\s*event\s*\.\s*target\s*\.\s*hidden\s*=\s*\((.*)\)\s*;?\s*$/s;
/**
 * The `y` flag makes each match start exactly where the last one ended, so nothing between two
 * parts is skipped. `&&(?!$)` refuses a condition that breaks off after `&&`.
 */
const IS_EMPTY =
  /\s*(?:this\s*\.\s*)?getField\s*\(\s*(["'])((?:\\.|(?!\1)[^\\])*)\1\s*\)\s*\.\s*value\s*==\s*(?:""|'')\s*(?:&&(?!$)|$)/y;

/** The fields that are all empty while a script hides its own field, as forms do with subtotals; null for any other script. */
export function hidingFields(script: string): readonly string[] | null {
  const condition = script.length > MAX_SCRIPT ? undefined : HIDES.exec(script)?.[1].trimEnd();
  // An empty condition gives null, so a list that is returned has at least one name.
  if (!condition) return null;
  const names: string[] = [];
  // The pattern is shared between calls and keeps its place in `lastIndex`. Without the reset, a
  // call could start where an earlier one stopped at `MAX_NAMES`.
  for (IS_EMPTY.lastIndex = 0; IS_EMPTY.lastIndex < condition.length; ) {
    const part = IS_EMPTY.exec(condition);
    if (!part || names.length === MAX_NAMES) return null;
    names.push(part[2].replace(/\\(.)/g, "$1"));
  }
  return names;
}

type NumberOf = (name: string) => number;
type FieldFunction = (numberOf: NumberOf) => number;

/**
 * The third group is set only if the names come in an array, which decides below how the rest is
 * read.
 */
const SIMPLE_CALL = /^\s*AFSimple_Calculate\s*\(\s*(["'])(SUM|PRD|AVG|MIN|MAX)\1\s*,\s*(new\s+Array\s*\(|\[)?/;

/**
 * The numbers are never an empty list: at least one name is read, and each name stands for at
 * least one field. AVG therefore doesn't divide by 0.
 */
const SIMPLE_FUNCTIONS: Readonly<Record<string, (numbers: readonly number[]) => number>> = {
  SUM: sumOf,
  PRD: (numbers) => numbers.reduce((product, number) => product * number, 1),
  AVG: (numbers) => sumOf(numbers) / numbers.length,
  MIN: (numbers) => Math.min(...numbers),
  MAX: (numbers) => Math.max(...numbers),
};

function sumOf(numbers: readonly number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0);
}

/** The function that a form's editor writes for a sum, a product, a mean or an extreme of named fields. */
function simpleFieldFunction(script: string, fieldsOf: FieldsCalled): FieldFunction | null {
  const call = SIMPLE_CALL.exec(script);
  if (!call) return null;
  const names: string[] = [];
  let at = call[0].length;
  // Each round reads one quoted name. A comma asks for another, so a comma after the last name
  // refuses the script.
  for (;;) {
    const quoted = readQuotedText(script, at + blanksAt(script, at));
    if (!quoted || names.length === MAX_NAMES) return null;
    names.push(quoted.text);
    at = quoted.end + blanksAt(script, quoted.end);
    if (script[at] !== ",") break;
    at++;
  }
  const isList = call[3] !== undefined;
  // A list has to close its own bracket and that of the call; anything but a semicolon after that
  // refuses the script.
  if (!(isList ? /^[)\]]\s*\)\s*;?\s*$/ : /^\)\s*;?\s*$/).test(script.slice(at))) return null;
  if (!isList && names.length > 1) return null;
  const combine = SIMPLE_FUNCTIONS[call[2]];
  // One text can name several fields, too: "Quantity, Price".
  const fields = (isList ? names : names[0].split(",").map((name) => name.trim())).flatMap(fieldsOf);
  return (numberOf) => combine(fields.map(numberOf));
}

function blanksAt(text: string, position: number): number {
  // `$` also matches, so the search doesn't give -1: at the end of the text the answer is 0.
  return text.slice(position).search(/\S|$/);
}

/** A quoted text that starts at the position; a backslash stands before a letter that is meant as it is. */
function readQuotedText(text: string, position: number): { readonly text: string; readonly end: number } | null {
  const quote = text[position];
  if (quote !== '"' && quote !== "'") return null;
  let read = "";
  for (let at = position + 1; at < text.length; at++) {
    if (text[at] === quote) return { text: read, end: at + 1 };
    if (text[at] === "\\") at++;
    // A backslash at the very end steps past the text; nothing is added then, and the open quote
    // gives null.
    read += text[at] ?? "";
  }
  return null;
}

/** A number as people type it into fields; 0 for everything else. */
function parseFieldNumber(value: unknown): number {
  const number = typeof value === "string" ? numberOf(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : 0;
}

/**
 * A string is a sign or bracket. Fields are wrapped in an object, so one that is named "+" can't
 * be taken for a sign.
 */
type Token = string | number | { readonly field: string };

const COMMENT = /^\s*\/\*.*?\*\//s;
/**
 * This also matches `event.value == 1`, but leaves `= 1`, which `tokensOf` refuses.
 */
const RESULT = /^\s*event\.value\s*=/;
const FIELD = /^(?:AFMakeNumber\s*\(\s*)?(?:this\s*\.\s*)?getField\s*\(\s*/;
const FIELD_END = /^\s*\)\s*\.\s*value\b/;

/** `event.value =` with numbers, fields, the four operations and brackets. */
function arithmeticFunction(script: string): FieldFunction | null {
  const formula = script.replace(COMMENT, "");
  const start = RESULT.exec(formula);
  const tokens = start && tokensOf(formula.slice(start[0].length).replace(/;?\s*$/, ""));
  return tokens && new FormulaReader(tokens).read();
}

function tokensOf(formula: string): Token[] | null {
  const tokens: Token[] = [];
  let rest = formula.trimStart();
  while (rest) {
    if (tokens.length === MAX_TOKENS) return null;
    // A minus is always a token of its own: `-2 - -3` becomes `-`, 2, `-`, `-`, 3, and the reader
    // tells a negative value from a subtraction.
    const sign = /^(?:[-+*/()]|\d+(?:\.\d+)?|\.\d+)/.exec(rest)?.[0];
    const field = sign ? null : fieldAt(rest);
    if (!sign && !field) return null;
    tokens.push(field ? { field: field.name } : /\d/.test(sign!) ? Number(sign) : sign!);
    rest = rest.slice(field?.length ?? sign!.length).trimStart();
  }
  return tokens;
}

function fieldAt(text: string): { readonly name: string; readonly length: number } | null {
  const start = FIELD.exec(text)?.[0];
  const name = start === undefined ? null : readQuotedText(text, start.length);
  const end = name && FIELD_END.exec(text.slice(name.end))?.[0];
  if (!name || !end) return null;
  const length = name.end + end.length;
  // `AFMakeNumber(` has opened a bracket that must be closed here; its length counts too, or the
  // `)` would be left over as a token.
  if (!start?.startsWith("AFMakeNumber")) return { name: name.text, length };
  const closing = /^\s*\)/.exec(text.slice(length))?.[0];
  return closing ? { name: name.text, length: length + closing.length } : null;
}

/** Reads a formula by the rules of arithmetic; null as soon as something doesn't fit. */
class FormulaReader {
  #at = 0;

  constructor(private readonly tokens: readonly Token[]) {}

  read(): FieldFunction | null {
    const sum = this.#sum(0);
    // Tokens that are left over, as the 2 in `1 2`, refuse the formula.
    return this.#at === this.tokens.length ? sum : null;
  }

  #sum(depth: number): FieldFunction | null {
    // The parts of a sum are whole products, so `*` and `/` bind more strongly than `+` and `-`.
    return this.#chain(() => this.#product(depth), { "+": (a, b) => a + b, "-": (a, b) => a - b });
  }

  #product(depth: number): FieldFunction | null {
    return this.#chain(() => this.#value(depth), { "*": (a, b) => a * b, "/": (a, b) => a / b });
  }

  /**
   * Joins parts from left to right, so 10 - 4 - 3 is 3 and not 9.
   */
  #chain(
    part: () => FieldFunction | null,
    operations: Readonly<Record<string, (a: number, b: number) => number>>,
  ): FieldFunction | null {
    let all = part();
    for (let sign = this.tokens[this.#at]; all && typeof sign === "string" && sign in operations; ) {
      this.#at++;
      // `before` keeps the function of this round. As `all` is assigned anew below, a function
      // that used `all` itself would end up calling itself. The array also takes `all` before
      // `part()` moves on.
      const [before, next, operation] = [all, part(), operations[sign]];
      all = next && ((numberOf) => operation(before(numberOf), next(numberOf)));
      sign = this.tokens[this.#at];
    }
    return all;
  }

  #value(depth: number): FieldFunction | null {
    const token = this.tokens[this.#at++];
    if (typeof token === "number") return () => token;
    if (typeof token === "object") return (numberOf) => numberOf(token.field);
    if (depth === MAX_DEPTH) return null;
    // The minus takes only the next value, so `-2 * 3` is read as (-2) * 3.
    if (token === "-") {
      const value = this.#value(depth + 1);
      return value && ((numberOf) => -value(numberOf));
    }
    const inner = token === "(" ? this.#sum(depth + 1) : null;
    // The inner sum stops at the first token that it can't use, which must be the closing bracket.
    // After any token other than `(` the result is null either way.
    return this.tokens[this.#at++] === ")" ? inner : null;
  }
}
