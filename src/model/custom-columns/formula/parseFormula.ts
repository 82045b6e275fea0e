/*
 * Reads a formula by recursive descent. The tokens go through a Parser whose methods call each
 * other from the loosest operators down to single values, sharing one position and one count of
 * open brackets. Each returns its steps in the order in which they run. A problem is thrown from
 * any depth, and parse turns it into a refusal. Results are kept by the exact text, so callers
 * share one array of steps and must not change it.
 */
import { type Refusal, refuse } from "../../refusal";
import { FormulaProblem, type FormulaToken, tokenizeFormula } from "./formulaTokens";
import { formulaFunctionNames, functionRange } from "./language";

/**
 * A formula is kept as steps for a machine with a stack of numbers: every step takes its operands from the top and
 * leaves its result there. `2 * {Rate}` becomes number 2, column rate, operator *.
 */
export type FormulaStep =
  | { readonly kind: "number"; readonly value: number }
  /** The name in lower case. */
  | { readonly kind: "column"; readonly name: string }
  /** The name as typed. */
  | { readonly kind: "constant"; readonly name: string }
  | { readonly kind: "negate" }
  | { readonly kind: "operator"; readonly operator: string }
  | { readonly kind: "call"; readonly name: string; readonly count: number }
  /** Takes a condition, and passes over the next steps when it is 0. */
  | { readonly kind: "if"; readonly skip: number }
  | { readonly kind: "skip"; readonly skip: number };

export type ParsedFormula = { readonly ok: true; readonly steps: readonly FormulaStep[] } | Refusal;

/**
 * Bounds how deep brackets make the parser recurse; those of functions count too.
 */
const MAX_OPEN_BRACKETS = 20;
const MAX_KNOWN_FORMULAS = 400;
const COMPARISONS = ["<", ">", "<=", ">=", "=", "<>"];

const knownFormulas = new Map<string, ParsedFormula>();

export function parseFormula(formula: string): ParsedFormula {
  const known = knownFormulas.get(formula);
  if (known) return known;
  const parsed = parse(formula);
  // Emptied as a whole when full, which costs no more than parsing again.
  if (knownFormulas.size >= MAX_KNOWN_FORMULAS) knownFormulas.clear();
  knownFormulas.set(formula, parsed);
  return parsed;
}

function parse(formula: string): ParsedFormula {
  try {
    return { ok: true, steps: new Parser(tokenizeFormula(formula)).formula() };
  } catch (error) {
    if (error instanceof FormulaProblem) return refuse(error.message);
    // Other errors aren't the writer's doing, so they go on to the caller.
    throw error;
  }
}

/** One method for each level of the grammar, the loosest first; each gives the steps of what it read. */
class Parser {
  readonly #tokens: readonly FormulaToken[];
  #at = 0;
  #openBrackets = 0;

  constructor(tokens: readonly FormulaToken[]) {
    this.#tokens = tokens;
  }

  formula(): FormulaStep[] {
    const steps = this.#comparison();
    // Tokens can be left over: in 1 < 2 < 3 one comparison is read, and the second "<" is out of
    // place.
    const left = this.#tokens[this.#at];
    if (left) throw outOfPlace(left);
    return steps;
  }

  #comparison(): FormulaStep[] {
    const steps = this.#sum();
    const operator = this.#takeOperator(COMPARISONS);
    if (operator) steps.push(...this.#sum(), { kind: "operator", operator });
    return steps;
  }

  #sum(): FormulaStep[] {
    return this.#joined(["+", "-"], () => this.#product());
  }

  #product(): FormulaStep[] {
    return this.#joined(["*", "/", "%"], () => this.#unary());
  }

  #joined(operators: readonly string[], readOperand: () => FormulaStep[]): FormulaStep[] {
    const steps = readOperand();
    for (let operator = this.#takeOperator(operators); operator; operator = this.#takeOperator(operators)) {
      // Adding the operator after each operand groups from the left: 10 - 2 - 3 becomes 10, 2, -,
      // 3, -, which is 5.
      steps.push(...readOperand(), { kind: "operator", operator });
    }
    return steps;
  }

  /** A power binds tighter than the minus before it, and groups to the right. */
  #unary(): FormulaStep[] {
    // The minus is applied after all that follows it at this level: -2^2 becomes 2, 2, ^, negate,
    // which is -4.
    if (this.#takeOperator(["-"])) return [...this.#unary(), { kind: "negate" }];
    const steps = this.#primary();
    // The exponent is read by #unary, which allows 2^-1 and makes 2^3^2 into 2^9 = 512.
    if (this.#takeOperator(["^"])) steps.push(...this.#unary(), { kind: "operator", operator: "^" });
    return steps;
  }

  #primary(): FormulaStep[] {
    const token = this.#tokens[this.#at++];
    if (!token) throw new FormulaProblem("The formula ends too soon.");
    if (token.kind === "number") return [{ kind: "number", value: Number(token.text) }];
    if (token.kind === "column") return [{ kind: "column", name: token.name.toLowerCase() }];
    if (token.kind === "name")
      return this.#nextIs("(") ? this.#call(token.name) : [{ kind: "constant", name: token.name }];
    if (token.text !== "(") throw outOfPlace(token);
    this.#openBracket();
    // Starts again at the loosest level, so a comparison in brackets can be an operand.
    const steps = this.#comparison();
    this.#closeBracket("A (");
    return steps;
  }

  #call(typedName: string): FormulaStep[] {
    const range = functionRange(typedName);
    if (!range) {
      throw new FormulaProblem(`${typedName} is not a function (use ${formulaFunctionNames.join(", ")}).`);
    }
    const name = typedName.toUpperCase();
    // Passes the bracket that #primary has seen but not taken.
    this.#at++;
    this.#openBracket();
    const values: FormulaStep[][] = [];
    // Without this test round() would fail at the bracket instead of telling how many values it
    // takes.
    if (!this.#nextIs(")")) {
      do values.push(this.#comparison());
      while (this.#takeOperator([","]));
    }
    this.#closeBracket(name);
    const [fewest, most] = range;
    if (values.length < fewest || values.length > most) {
      const wanted = fewest === most ? `${most}` : `${fewest} to ${most}`;
      throw new FormulaProblem(`${name} takes ${wanted} ${most === 1 ? "value" : "values"}.`);
    }
    // IF gets no call step, since a call has all its values computed first.
    return name === "IF" ? choice(values) : [...values.flat(), { kind: "call", name, count: values.length }];
  }

  #nextIs(text: string): boolean {
    const next = this.#tokens[this.#at];
    return next?.kind === "operator" && next.text === text;
  }

  #takeOperator(operators: readonly string[]): string | null {
    const found = operators.find((operator) => this.#nextIs(operator));
    if (found) this.#at++;
    return found ?? null;
  }

  #openBracket(): void {
    if (++this.#openBrackets > MAX_OPEN_BRACKETS) throw new FormulaProblem("Too many brackets.");
  }

  #closeBracket(opened: string): void {
    if (!this.#takeOperator([")"])) throw new FormulaProblem(`${opened} has no closing ).`);
    // Closing gives the bracket back, so the limit is on depth, not on the total.
    this.#openBrackets--;
  }
}

/**
 * IF(1, 2, 3) becomes number 1, if with skip 2, number 2, skip 1, number 3. The extra 1 takes a
 * false condition past the skip step too, which would otherwise jump over the last branch.
 */
function choice([condition, yes, no]: readonly FormulaStep[][]): FormulaStep[] {
  return [...condition, { kind: "if", skip: yes.length + 1 }, ...yes, { kind: "skip", skip: no.length }, ...no];
}

function outOfPlace({ text }: FormulaToken): FormulaProblem {
  return new FormulaProblem(`"${text}" is out of place.`);
}
