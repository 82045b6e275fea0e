/** Number format codes by their ids; other ids are General. */
export const BUILTIN_FORMATS: Readonly<Record<number, string>> = {
  ...{ 1: "0", 2: "0.00", 3: "#,##0", 4: "#,##0.00", 9: "0%", 10: "0.00%", 11: "0.00E+00", 12: "# ?/?", 13: "# ??/??" },
  ...{ 14: "dd/mm/yyyy", 15: "d-mmm-yy", 16: "d-mmm", 17: "mmm-yy", 18: "h:mm AM/PM", 19: "h:mm:ss AM/PM", 20: "h:mm" },
  ...{ 21: "h:mm:ss", 22: "dd/mm/yyyy h:mm", 37: "#,##0 ;(#,##0)", 38: "#,##0 ;(#,##0)", 39: "#,##0.00;(#,##0.00)" },
  ...{ 40: "#,##0.00;(#,##0.00)", 45: "mm:ss", 46: "[h]:mm:ss", 47: "mm:ss.0", 48: "##0.0E+0", 49: "@" },
};

/** As the cells of a workbook show it. */
export function formatCell(value: number, code: string): string {
  // Sections with conditions of their own aren't told apart.
  if (!Number.isFinite(value) || /\[[<>=]/.test(code)) return plainNumber(value);
  const [positive = "", negative = "", zero] = sectionsOf(code);
  const hasOwnSign = value < 0 && negative.trim() !== "";
  const section = hasOwnSign ? negative : value === 0 && zero !== undefined ? withoutSpareDigits(zero) : positive;
  // With a section for each kind of number, an empty one hides its kind.
  if (zero !== undefined && (value < 0 ? negative : section).trim() === "") return "";
  const amount = hasOwnSign ? -value : value;
  if (section.trim() === "") return plainNumber(amount);
  if (isDateFormat(section)) {
    if (amount >= 0) return formatDateTime(amount, section);
    return isElapsedFormat(section) ? `-${formatDateTime(-amount, section)}` : plainNumber(value);
  }
  return formatNumber(amount, section) ?? plainNumber(value);
}

/** Without what only the arithmetic of programs adds behind the fifteenth digit. */
function plainNumber(value: number): string {
  return String(Number(value.toPrecision(15)));
}

function sectionsOf(code: string): string[] {
  return Array.from(`;${code}`.matchAll(/;((?:"[^"]*"?|\\.|[^;"\\])*)/g), ([, section]) => section!);
}

/** Whether cells with this code show no texts: the fourth section is for them. */
export function hidesTexts(code: string): boolean {
  return sectionsOf(code)[3]?.trim() === "";
}

/** A code for zero without the digits that zero doesn't have: accounts show a dash alone. */
function withoutSpareDigits(zero: string): string {
  const [texts, digits] = [/"[^"]*"?|\\.|[_*].|\[[^\]]*\]?/g, /("[^"]*"?|\\.|[_*].|\[[^\]]*\]?)|[#?,]/g];
  return zero.replace(texts, "").includes("0") ? zero : zero.replace(digits, "$1");
}

export function isDateFormat(section: string): boolean {
  return /[dmyhs]/i.test(section.replace(/"[^"]*"?|\\.|[_*].|\[(?!(?:h+|m+|s+)\])[^\]]*\]?/gi, ""));
}

/** Whether it shows how long something took, and not when it was. */
export function isElapsedFormat(section: string): boolean {
  return /\[(?:h+|m+|s+)\]/i.test(section.replace(/"[^"]*"?|\\./g, ""));
}

/** Stands for a character that is text, whatever it would mean in a code. */
const LITERAL = "\u0000";
/** Stands for the number as it is. */
const PLAIN_PART = /general|@/i;
/** Each comma behind the digits divides by a thousand. */
const NUMBER_PART = /([#0?,]*[#0?]|(?=\.[#0?]))(,*)(?:\.([#0?]*)(,*))?(%?)(?:E([+-])(0+))?/i;

/** Null for a code that asks for more than one number, such as a fraction. */
function formatNumber(value: number, section: string): string | null {
  let [shown, codes] = ["", ""];
  for (const [part] of section.matchAll(/"[^"]*"?|\\.|[_*].|\[[^\]]*\]?|./gsu)) {
    // A currency stands in brackets with its language: [$€-407].
    const currency = /^\[\$([^\]-]*)/.exec(part)?.[1];
    const isText = currency !== undefined || part.startsWith('"') || (part.startsWith("\\") && part.length > 1);
    if (!isText && part.length > 1) continue;
    const text = currency ?? (isText ? part.replace(/^\\|^"|"$/g, "") : part);
    shown += text;
    codes += isText ? LITERAL.repeat(text.length) : text;
  }
  const plain = PLAIN_PART.exec(codes);
  if (plain) {
    const number = plainNumber(Math.abs(value));
    return `${value < 0 ? "-" : ""}${shown.slice(0, plain.index)}${number}${shown.slice(plain.index + plain[0].length)}`;
  }
  const found = NUMBER_PART.exec(codes);
  if (!found) return shown;
  const [part, whole = "", commas = "", decimals = "", moreCommas = "", percent, exponentSign, exponent] = found;
  const end = found.index + part.length;
  if (/[#0?]/.test(codes.slice(end))) return null;
  const scale = (codes.includes("%") ? 100 : 1) / 1000 ** (commas.length + moreCommas.length);
  const amount = Math.abs(value) * scale;
  const digits = exponent
    ? exponential(amount, decimals.length, exponentSign === "+", exponent.length)
    : fixedNumber(amount, whole, decimals.length);
  const sign = value < 0 && /[1-9]/.test(digits) ? "-" : "";
  return `${sign}${shown.slice(0, found.index)}${digits}${percent}${shown.slice(end)}`;
}

const MAX_DECIMALS = 30;
/** Larger numbers have no digits behind the point. */
const MAX_EXACT = 2 ** 53;

function fixedNumber(amount: number, whole: string, places: number): string {
  const decimals = Math.min(places, MAX_DECIMALS);
  const [integer = "", fraction] = roundedDecimals(amount, decimals).split(".");
  const least = whole.replace(/[^0]/g, "").length;
  const padded = integer === "0" && least === 0 && fraction ? "" : integer.padStart(least, "0");
  const grouped = whole.includes(",") ? padded.replace(/\B(?=(\d{3})+$)/g, ",") : padded;
  return fraction === undefined ? grouped : `${grouped}.${fraction}`;
}

/** Rounds the decimal number that people see: 2.675 is 2.68, though its binary form is a little less. */
function roundedDecimals(amount: number, decimals: number): string {
  const [digits, exponent = "0"] = amount.toPrecision(15).split("e");
  const moved = Number(`${digits}e${Number(exponent) + decimals}`);
  return (moved < MAX_EXACT ? Number(`${Math.round(moved)}e-${decimals}`) : amount).toFixed(decimals);
}

function exponential(amount: number, decimals: number, hasPlus: boolean, least: number): string {
  const [digits, exponent = ""] = amount.toExponential(Math.min(decimals, MAX_DECIMALS)).split("e");
  const sign = exponent.startsWith("-") ? "-" : hasPlus ? "+" : "";
  return `${digits}E${sign}${exponent.slice(1).padStart(Math.max(2, least), "0")}`;
}

const MONTHS = [
  ...["January", "February", "March", "April", "May", "June", "July"],
  ...["August", "September", "October", "November", "December"],
];
const DAYS = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];
const DAY_SECONDS = 86_400;
/** 30 December 1899 */
const DAY_ZERO = Date.UTC(1899, 11, 30);
const DATE_PARTS = /"[^"]*"?|\\.|\[[^\]]*\]?|[_*].|AM\/PM|A\/P|y+|m+|d+|h+|s+|\.0+|./gis;

/** A number of days as a date and time. */
function formatDateTime(value: number, code: string): string {
  const parts = Array.from(code.matchAll(DATE_PARTS), ([part]) => part);
  const places = parts.find((part) => /^\.0/.test(part))?.slice(1).length ?? 0;
  const units = 10 ** Math.min(places, 6);
  // Rounded once, to the smallest unit that shows, so that no part goes over its most.
  const total = Math.round(value * DAY_SECONDS * units);
  const seconds = Math.floor(total / units);
  const date = new Date(DAY_ZERO + seconds * 1000);
  if (Number.isNaN(date.getTime())) return String(value);
  const hour = date.getUTCHours();
  const hasHalves = parts.some((part) => /^(AM\/PM|A\/P)$/i.test(part));
  const shownHour = hasHalves ? hour % 12 || 12 : hour;
  const two = (number: number, length: number) => String(number).padStart(length > 1 ? 2 : 1, "0");
  const showPart = (part: string, at: number): string => {
    const kind = part.toLowerCase();
    const { length } = part;
    if (part.startsWith('"')) return part.replace(/"/g, "");
    if (part.startsWith("\\")) return part.slice(1);
    if (part.startsWith("[")) return elapsed(kind, seconds);
    if (/^[_*]./s.test(part)) return "";
    if (kind === "am/pm") return hour < 12 ? "AM" : "PM";
    if (kind === "a/p") return hour < 12 ? "A" : "P";
    if (/^\.0/.test(part)) return `.${String(total % units).padStart(places, "0")}`;
    if (kind.startsWith("y")) return length > 2 ? String(date.getUTCFullYear()) : two(date.getUTCFullYear() % 100, 2);
    if (kind.startsWith("d"))
      return length > 2 ? named(DAYS[date.getUTCDay()]!, length) : two(date.getUTCDate(), length);
    if (kind.startsWith("h")) return two(shownHour, length);
    if (kind.startsWith("s")) return two(date.getUTCSeconds(), length);
    if (!kind.startsWith("m")) return part;
    if (length < 3 && isMinutes(parts, at)) return two(date.getUTCMinutes(), length);
    const month = date.getUTCMonth();
    return length > 2 ? named(MONTHS[month]!, length) : two(month + 1, length);
  };
  return parts.map(showPart).join("");
}

/** Five letters ask for the first one alone. */
function named(name: string, length: number): string {
  if (length === 3) return name.slice(0, 3);
  return length === 5 && MONTHS.includes(name) ? name.slice(0, 1) : name;
}

function elapsed(part: string, seconds: number): string {
  const unit = { h: 3600, m: 60, s: 1 }[/^\[(h|m|s)\1*\]$/.exec(part)?.[1] ?? ""];
  return unit ? String(Math.floor(seconds / unit)).padStart(part.length - 2, "0") : "";
}

const LETTERS = /^(?:\[[hms]+\]|[ymdhs]+)$/i;

/** The same letter stands for months, but for minutes behind hours and before seconds. */
function isMinutes(parts: readonly string[], at: number): boolean {
  const before = parts.slice(0, at).findLast((part) => LETTERS.test(part));
  const after = parts.slice(at + 1).find((part) => LETTERS.test(part));
  return /^\[?h/i.test(before ?? "") || /^s/i.test(after ?? "");
}
