/** Finds personal details and typed terms in a text, for redacting them. */

export const DETAIL_PATTERNS = [
  { id: "email", label: "Emails" },
  { id: "phone", label: "Phone numbers" },
  { id: "card", label: "Card numbers" },
  { id: "ni", label: "NI numbers" },
] as const;

export type DetailPattern = (typeof DETAIL_PATTERNS)[number]["id"];

export interface PatternMatch {
  readonly pattern: DetailPattern | "text" | "regex";
  /** Characters of the text. */
  readonly start: number;
  readonly end: number;
  readonly text: string;
}

export interface PatternOptions {
  readonly patterns?: readonly DetailPattern[];
  readonly terms?: readonly string[];
  /** As "/body/flags", or the body alone. */
  readonly regex?: string;
}

interface DetailRule {
  readonly find: RegExp;
  readonly isMeant?: (text: string) => boolean;
}

const BLANK = "[ \\u00a0]";
const SEPARATOR = "[ \\u00a0.-]";

const RULES: Readonly<Record<DetailPattern, DetailRule>> = {
  // Lengths are bounded, so that a long run of letters is not searched anew from each of them.
  email: { find: /[a-z0-9][a-z0-9._%+-]{0,254}@(?:[a-z0-9-]{1,63}\.)+[a-z]{2,63}/gi },
  phone: {
    // In one piece, or in groups: many are written as an area code and up to eight digits.
    find: new RegExp(
      `(?<!\\d)(?:\\+?\\d{10,13}(?!\\d)|(?:\\+\\d{1,3}${SEPARATOR}?)?` +
        `(?:\\(\\d{1,5}\\)${SEPARATOR}?|\\d{2,5}${SEPARATOR})\\d{2,8}(?:${SEPARATOR}\\d{2,8}){0,3}(?!\\d))`,
      "g",
    ),
    isMeant: (text) => {
      const count = text.replace(/\D/g, "").length;
      return count >= 9 && count <= 13 && !/^\d{4}([-./])\d{2}\1\d{2}$/.test(text);
    },
  },
  card: { find: new RegExp(`\\b\\d(?:(?:${BLANK}|-)?\\d){12,18}\\b`, "g"), isMeant: passesLuhn },
  ni: { find: new RegExp(`\\b[A-CEGHJ-PRSTW-Z][A-CEGHJ-NPRSTW-Z]${BLANK}?(?:\\d\\d${BLANK}?){3}[A-D]\\b`, "g") },
};

/** Every match once, in the order of the text; overlapping ones are one. */
export function findPatterns(text: string, { patterns = [], terms = [], regex }: PatternOptions): PatternMatch[] {
  const found = [
    ...patterns.flatMap((pattern) => {
      const { find, isMeant } = RULES[pattern];
      return matchesOf(text, find, pattern).filter((match) => !isMeant || isMeant(match.text));
    }),
    ...terms.flatMap((term) => {
      const words = term.trim();
      return words ? matchesOf(text, termPattern(words), "text") : [];
    }),
    ...(regex ? matchesOf(text, typedPattern(regex), "regex") : []),
  ];
  return merged(text, found);
}

function matchesOf(text: string, find: RegExp | null, pattern: PatternMatch["pattern"]): PatternMatch[] {
  if (!find) return [];
  return [...text.matchAll(find)]
    .filter(([matched]) => matched !== "")
    .map(({ 0: matched, index }) => ({ pattern, start: index, end: index + matched.length, text: matched }));
}

function termPattern(words: string): RegExp {
  const literal = words.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&").replace(/\s+/g, "\\s+");
  return new RegExp(literal, "gi");
}

function typedPattern(typed: string): RegExp | null {
  const [, body = typed, flags = ""] = /^\/(.+)\/([a-z]*)$/s.exec(typed) ?? [];
  try {
    return new RegExp(body, `${flags.replaceAll("g", "")}g`);
  } catch {
    return null; // half typed
  }
}

function merged(text: string, matches: readonly PatternMatch[]): PatternMatch[] {
  const kept: PatternMatch[] = [];
  for (const match of matches.toSorted((a, b) => a.start - b.start || b.end - a.end)) {
    const last = kept.at(-1);
    if (!last || match.start >= last.end) kept.push(match);
    else if (match.end > last.end) {
      kept[kept.length - 1] = { ...last, end: match.end, text: text.slice(last.start, match.end) };
    }
  }
  return kept;
}

/** The check digit rule of payment cards. */
function passesLuhn(text: string): boolean {
  const digits = [...text.replace(/\D/g, "")].reverse().map(Number);
  const sum = digits.reduce((total, digit, place) => {
    const weighed = place % 2 === 0 ? digit : digit * 2;
    return total + (weighed > 9 ? weighed - 9 : weighed);
  }, 0);
  return sum % 10 === 0;
}
