/** Bates numbers: a number of a fixed width that counts the pages of many files, between a prefix and a suffix. */

export const BATES_LIMITS = {
  /** Characters of a query. */
  query: 80,
  /** Characters of a prefix, and of a suffix. */
  affix: 40,
  digits: 15,
  /** Added, and searched. */
  files: 200,
  bytesPerFile: 100 * 1024 * 1024,
  /** These hold for one search. */
  totalBytes: 600 * 1024 * 1024,
  pages: 5000,
  hits: 500,
} as const;

/** Characters of a page that are looked through. */
export const MAX_PAGE_CHARS = 2_000_000;
const MAX_TOKENS = 500;

export interface BatesNumber {
  readonly prefix: string;
  readonly digits: string;
  readonly suffix: string;
}

/** One number, or a range of them with both ends. */
export interface BatesQuery {
  readonly prefix: string;
  readonly suffix: string;
  /** Digits of the first number. */
  readonly width: number;
  /** Only numbers of that width count, as the first one is filled up with zeros. */
  readonly padded: boolean;
  readonly from: number;
  readonly to: number;
}

export interface BatesToken {
  readonly text: string;
  readonly number: number;
  readonly position: number;
}

const NUMBER = new RegExp(
  `^(\\D{0,${BATES_LIMITS.affix}}?)(\\d{1,${BATES_LIMITS.digits}})(\\D{0,${BATES_LIMITS.affix}})$`,
);
const BARE_DIGITS = new RegExp(`^\\d{1,${BATES_LIMITS.digits}}$`);

/** Null for a text with two numbers in it, and for one with none. */
function parseBatesNumber(text: string): BatesNumber | null {
  const match = NUMBER.exec(text.trim());
  return match && { prefix: match[1]!, digits: match[2]!, suffix: match[3]! };
}

/** A number such as ABC-000012, or a range: ABC000012-ABC000020, in short ABC000012-20. */
export function parseBatesQuery(typed: string): BatesQuery | null {
  const text = typed.trim();
  if (text === "" || text.length > BATES_LIMITS.query) return null;
  for (let dash = text.indexOf("-", 1); dash > 0; dash = text.indexOf("-", dash + 1)) {
    const first = parseBatesNumber(text.slice(0, dash));
    const last = first && lastOfRange(first, text.slice(dash + 1).trim());
    if (last) return Number(last.digits) < Number(first.digits) ? null : queryOf(first, last);
  }
  const single = parseBatesNumber(text);
  return single && queryOf(single, single);
}

function lastOfRange(first: BatesNumber, text: string): BatesNumber | null {
  if (BARE_DIGITS.test(text)) return { ...first, digits: text };
  const last = parseBatesNumber(text);
  return last?.prefix === first.prefix && last.suffix === first.suffix ? last : null;
}

function queryOf({ prefix, digits, suffix }: BatesNumber, last: BatesNumber): BatesQuery {
  const padded = digits.length > 1 && digits.startsWith("0");
  return { prefix, suffix, width: digits.length, padded, from: Number(digits), to: Number(last.digits) };
}

/** Where the numbers stand in a text. Up to two blanks may part the prefix from the digits. */
export function findBatesTokens(text: string, query: BatesQuery): BatesToken[] {
  const { prefix, suffix, width, padded, from, to } = query;
  const digits = `[ \\t]{0,2}(\\d{1,${BATES_LIMITS.digits}})`;
  const pattern = new RegExp(`(?<!\\d)${literal(prefix)}${digits}${literal(suffix)}(?!\\d)`, "g");
  const tokens: BatesToken[] = [];
  for (const match of text.slice(0, MAX_PAGE_CHARS).matchAll(pattern)) {
    const number = Number(match[1]);
    if (number < from || number > to || (padded && match[1]!.length !== width)) continue;
    tokens.push({ text: match[0], number, position: match.index });
    if (tokens.length === MAX_TOKENS) break;
  }
  return tokens;
}

function literal(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
}
