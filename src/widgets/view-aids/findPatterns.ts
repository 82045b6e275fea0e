/** Finds personal details and typed terms in a text, for redacting them. */

import { compileSearch } from "@quorvel/text/search/text-search/compileSearch";
import { findMatches } from "@quorvel/text/search/text-search/findMatches";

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
  /** It may as well be something else, such as a row of dimensions. */
  readonly isDoubtful?: boolean;
}

export interface PatternOptions {
  readonly patterns?: readonly DetailPattern[];
  readonly terms?: readonly string[];
  /** As "/body/flags", or the body alone. */
  readonly regex?: string;
  /** Whether the blank at this place is a gap between two texts. */
  readonly isGap?: (at: number) => boolean;
}

interface DetailRule {
  /** One more way to find it helps where numbers stand side by side: the first would take them for a single long one. */
  readonly find: readonly RegExp[];
  readonly isMeant?: (text: string) => boolean;
}

const BLANK = "[ \\u00a0]";
const BLANK_OR_HYPHEN = "[ \\u00a0-]";
const SEPARATOR = "[ \\u00a0.-]";
/** Written either way, and at times with the time behind it. */
const DATE = /^(?:(?:19|20)\d{2}([-./])[01]\d\1[0-3]\d|[0-3]\d([-./])[0-3]\d\2(?:19|20)\d{2})(?![-./]?\d)/;

const LEAST_PHONE_DIGITS = 9;

const RULES: Readonly<Record<DetailPattern, DetailRule>> = {
  // Lengths are bounded, so that a long run of letters is not searched anew from each of them.
  email: { find: [/[a-z0-9][a-z0-9._%+-]{0,254}@\n?(?:[a-z0-9-]{1,63}\.)+[a-z]{2,63}/gi] },
  phone: {
    find: [
      // In one piece, or in groups: many are written as an area code and up to eight digits.
      new RegExp(
        `(?<!\\d)(?:\\+?\\d{10,13}(?!\\d)|(?:\\+\\d{1,3}${SEPARATOR}?)?` +
          `(?:\\(\\d{1,5}\\)${SEPARATOR}?|\\d{2,5}${SEPARATOR})\\d{2,8}(?:${SEPARATOR}\\d{2,8}){0,3}(?!\\d))`,
        "g",
      ),
      // With the country's code, with the 0 of an area code, and as in "555-123-4567".
      new RegExp(`(?:\\+|(?<!\\d)00)\\d(?:${BLANK_OR_HYPHEN}?\\(?\\d\\)?){8,12}(?!\\d)`, "g"),
      new RegExp(`(?<![\\d+])0[1-9](?:${BLANK_OR_HYPHEN}?\\d){7,9}(?!\\d)`, "g"),
      new RegExp(`(?<![\\d-])(?:\\(\\d{3}\\)${BLANK}?|\\d{3}${BLANK_OR_HYPHEN})\\d{3}-\\d{4}(?![\\d-])`, "g"),
      // After another number, such as the town's.
      new RegExp(`(?<!\\d)[2-9]\\d{2}${BLANK}\\d{3}${BLANK}\\d{3,4}(?!\\d)`, "g"),
    ],
    isMeant: (text) => {
      const count = text.replace(/\D/g, "").replace(/^00/, "").length;
      return count >= LEAST_PHONE_DIGITS && count <= 13 && !DATE.test(text);
    },
  },
  card: {
    find: [
      new RegExp(`\\b\\d(?:${BLANK_OR_HYPHEN}?\\d){12,18}\\b`, "g"),
      // As they are printed: the month in which a card ends, or its check number, may follow.
      new RegExp(
        `(?<!\\d)(?:\\d{13,19}|[2-6]\\d{3}(?:${BLANK_OR_HYPHEN}\\d{4}){3}|` +
          `3\\d{3}${BLANK_OR_HYPHEN}\\d{6}${BLANK_OR_HYPHEN}\\d{5})(?!\\d)`,
        "g",
      ),
    ],
    isMeant: passesLuhn,
  },
  ni: { find: [new RegExp(`\\b[A-CEGHJ-PRSTW-Z][A-CEGHJ-NPRSTW-Z]${BLANK}?(?:\\d\\d${BLANK}?){3}[A-D]\\b`, "g")] },
};

/** Every match once, in the order of the text; overlapping ones are one. */
export function findPatterns(text: string, options: PatternOptions): PatternMatch[] {
  const { patterns = [], terms = [], regex, isGap = () => false } = options;
  const found = [
    ...patterns.flatMap((pattern) => {
      const meant = detailsIn(text, pattern);
      if (pattern !== "phone") return meant;
      return [...meant.flatMap((match) => weighPhoneNumber(text, match, isGap)), ...brokenPhoneNumbers(text)];
    }),
    ...terms.flatMap((term) => termsIn(text, term.trim())),
    ...(regex ? matchesOf(text, typedPattern(regex), "regex") : []),
  ];
  return merged(text, found);
}

function detailsIn(text: string, pattern: DetailPattern): PatternMatch[] {
  const { find, isMeant } = RULES[pattern];
  const matches = find.flatMap((way) => matchesOf(text, way, pattern));
  return matches.filter((match) => !isMeant || isMeant(match.text));
}

/** Phone numbers in which a line ends. Without a word before them they may as well be numbers that stand under each other. */
function brokenPhoneNumbers(text: string): PatternMatch[] {
  return detailsIn(text.replaceAll("\n", " "), "phone").flatMap((match) => {
    const number = text.slice(match.start, match.end);
    const [first, ...more] = number.split("\n");
    const isWhole = first.replace(/\D/g, "").length >= LEAST_PHONE_DIGITS;
    if (more.length !== 1 || isWhole || !/^[+(0]/.test(number)) return [];
    const hasLabel = /[^\d\s-][ \u00a0]*$/.test(text.slice(Math.max(0, match.start - 3), match.start));
    return [{ ...match, text: number, isDoubtful: !(hasLabel && /^(?:[+(]|0\d{3})/.test(number)) }];
  });
}

/**
 * Plans are full of dimensions and of short numbers in rows, which look like phone numbers in groups. What may be such a
 * row is doubtful. Round dimensions in a row are left out, unless a word before them may say that they are a phone number.
 */
function weighPhoneNumber(text: string, match: PatternMatch, isGap: (at: number) => boolean): PatternMatch[] {
  const groups = match.text.split(/[ \u00a0]/);
  if (groups.length === 1 || /[^\d \u00a0]/.test(match.text)) return [match];
  // No dimension begins with 0, and the short numbers that do have two digits.
  if (groups.some((group) => group.startsWith("0")) && groups.some((group) => group.length > 2)) return [match];
  const before = text.slice(Math.max(0, match.start - 3), match.start);
  const after = text.slice(match.end, match.end + 3);
  const isRound = groups.length > 2 && groups.every((group) => Number(group) % 5 === 0);
  const isRow =
    /\d\d[ \u00a0]$/.test(before) ||
    /^[ \u00a0]\d\d/.test(after) ||
    [...match.text].some((character, at) => /\s/.test(character) && isGap(match.start + at));
  const hasLabel = /[^\d\s][ \u00a0]*$/.test(before);
  if (isRound && isRow && !hasLabel) return [];
  return [{ ...match, isDoubtful: isRound || isRow }];
}

function matchesOf(text: string, find: RegExp | null, pattern: PatternMatch["pattern"]): PatternMatch[] {
  if (!find) return [];
  return [...text.matchAll(find)]
    .filter(([matched]) => matched !== "")
    .map(({ 0: matched, index }) => ({ pattern, start: index, end: index + matched.length, text: matched }));
}

/** What the search finds, so that nothing stays that it finds afterwards. */
function termsIn(text: string, term: string): PatternMatch[] {
  return findMatches(text, compileSearch(term)).map(({ start, end }) => {
    return { pattern: "text", start, end, text: text.slice(start, end) };
  });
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
    if (!last || match.start >= last.end) {
      kept.push(match);
      continue;
    }
    const end = Math.max(last.end, match.end);
    const isDoubtful = last.isDoubtful && match.isDoubtful;
    kept[kept.length - 1] = { ...last, end, text: text.slice(last.start, end), isDoubtful };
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
