export interface FormulaToken {
  readonly kind: "number" | "name" | "column" | "operator";
  /** As typed. */
  readonly text: string;
  /** The name of a column without its braces, otherwise the text. */
  readonly name: string;
}

/** What is wrong with a formula, as a sentence for the person who wrote it. */
export class FormulaProblem extends Error {}

const MAX_TOKENS = 600;
const BLANKS = /[ \t]*/y;
const TOKEN = /([\d.]+)|([a-z_]\w*)|\{([^}]*)\}|[<>]=|<>|[-+*/%^()=,<>]/iy;

/** Throws a FormulaProblem for text that holds no tokens. */
export function tokenizeFormula(formula: string): FormulaToken[] {
  const tokens: FormulaToken[] = [];
  for (let at = skipBlanks(formula, 0); at < formula.length; at = skipBlanks(formula, at)) {
    const token = readToken(formula, at);
    tokens.push(token);
    if (tokens.length > MAX_TOKENS) throw new FormulaProblem("The formula is too long.");
    at += token.text.length;
  }
  return tokens;
}

/** The formula with other names for its columns, constants and functions; one that can't be read stays as it is. */
export function mapFormulaNames(formula: string, nameOf: (token: FormulaToken) => string): string {
  const tokens = readableTokens(formula);
  let mapped = "";
  let at = 0;
  for (const token of tokens) {
    const start = formula.indexOf(token.text, at);
    const isName = token.kind === "name" || token.kind === "column";
    mapped += formula.slice(at, start) + (isName ? nameOf(token) : token.text);
    at = start + token.text.length;
  }
  return mapped + formula.slice(at);
}

function readableTokens(formula: string): FormulaToken[] {
  try {
    return tokenizeFormula(formula);
  } catch (error) {
    if (error instanceof FormulaProblem) return [];
    throw error;
  }
}

function skipBlanks(formula: string, at: number): number {
  BLANKS.lastIndex = at;
  BLANKS.test(formula);
  return BLANKS.lastIndex;
}

function readToken(formula: string, at: number): FormulaToken {
  TOKEN.lastIndex = at;
  const match = TOKEN.exec(formula);
  if (!match) {
    const character = String.fromCodePoint(formula.codePointAt(at)!);
    throw new FormulaProblem(
      character === "{" ? "A { has no closing }." : `"${character}" cannot be used in a formula.`,
    );
  }
  const [text, number, name, column] = match;
  if (number !== undefined) {
    if (!Number.isFinite(Number(number))) throw new FormulaProblem(`"${number}" is not a number.`);
    return { kind: "number", text, name: text };
  }
  if (name !== undefined) return { kind: "name", text, name };
  if (column === undefined) return { kind: "operator", text, name: text };
  if (!column.trim()) throw new FormulaProblem("Name a column inside { }.");
  return { kind: "column", text, name: column.trim() };
}
