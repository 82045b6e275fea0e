/** The patterns that the older calls of form editors name by their place. */
export const DATE_PATTERNS = [
  ...["m/d", "m/d/yy", "mm/dd/yy", "mm/yy", "d-mmm", "d-mmm-yy", "dd-mmm-yy", "yy-mm-dd", "mmm-yy", "mmmm-yy"],
  ...["mmm d, yyyy", "mmmm d, yyyy", "m/d/yy h:MM tt", "m/d/yy HH:MM"],
] as const;
export const TIME_PATTERNS = ["HH:MM", "h:MM tt", "HH:MM:ss", "h:MM:ss tt"] as const;

const MONTHS = [
  ...["January", "February", "March", "April", "May", "June", "July"],
  ...["August", "September", "October", "November", "December"],
];
/** What stands for a part of a moment; everything else stands for itself. */
const PARTS = /y{4}|yy|m{1,4}|d{1,2}|H{1,2}|h{1,2}|M{1,2}|s{1,2}|tt?/g;
/** Two digits of a year count from 1950 on. */
const FIRST_SHORT_YEAR = 50;

type Part = "year" | "month" | "day" | "hour" | "minute" | "second" | "half";
type Moment = Readonly<Partial<Record<Part, number>>>;

const PART_OF: Readonly<Record<string, Part>> = {
  ...{ y: "year", m: "month", d: "day", H: "hour", h: "hour", M: "minute", s: "second", t: "half" },
};

/** Dates and times by a pattern such as "dd.mm.yyyy HH:MM". */
export class DatePattern {
  readonly #parts: readonly Part[];

  constructor(readonly pattern: string) {
    this.#parts = (pattern.match(PARTS) ?? []).map((token) => PART_OF[token[0]]);
  }

  get isRead(): boolean {
    return this.#parts.length > 0;
  }

  /** As people write it who follow the pattern. */
  get example(): string {
    return this.#write({ year: 2027, month: 3, day: 31, hour: 14, minute: 5, second: 0 });
  }

  /** Null for a text that is no such date. */
  format(text: string): string | null {
    const moment = this.#read(text);
    return moment && this.#write(moment);
  }

  /** Takes the parts in the order of the pattern, whatever stands between them; a time may be left out behind a date. */
  #read(text: string): Moment | null {
    const found = text.toLowerCase().match(/\d+|\p{L}+/gu) ?? [];
    const isDate = this.#parts.includes("day") || this.#parts.includes("month");
    const told = isDate && found.length < this.#parts.length ? this.#parts.filter(isOfDate) : this.#parts;
    const wanted = /^\d{4}$/.test(found[0] ?? "") ? yearFirst(told) : told;
    if (found.length !== wanted.length || /[^\p{L}\d\s.,:/-]/u.test(text)) return null;
    const moment: Partial<Record<Part, number>> = {};
    for (const [index, part] of wanted.entries()) {
      const value = partValue(part, found[index]);
      if (value === null) return null;
      moment[part] = value;
    }
    const { half, hour } = moment;
    if (half !== undefined && hour !== undefined) {
      if (hour < 1 || hour > 12) return null;
      moment.hour = (hour % 12) + half;
    }
    return isReal(moment) ? moment : null;
  }

  #write({ year = 0, month = 1, day = 1, hour = 0, minute = 0, second = 0 }: Moment): string {
    const numbers = { y: year % 100, m: month, d: day, H: hour, h: hour % 12 || 12, M: minute, s: second };
    return this.pattern.replace(PARTS, (token) => {
      if (token === "yyyy") return String(year).padStart(4, "0");
      if (token === "mmmm") return MONTHS[month - 1];
      if (token === "mmm") return MONTHS[month - 1].slice(0, 3);
      if (token[0] === "t") return (hour < 12 ? "am" : "pm").slice(0, token.length);
      return String(numbers[token[0] as keyof typeof numbers]).padStart(token.length, "0");
    });
  }
}

/** "2027-03-31" is the same day to everybody. */
function yearFirst(parts: readonly Part[]): readonly Part[] {
  const others = parts.filter((part) => !isOfDate(part));
  return parts.length - others.length === 3 ? ["year", "month", "day", ...others] : parts;
}

function isOfDate(part: Part): boolean {
  return part === "year" || part === "month" || part === "day";
}

function partValue(part: Part, text: string): number | null {
  const isNumber = /^\d/.test(text);
  if (part === "half") return /^[ap]m?$/.test(text) ? (text[0] === "a" ? 0 : 12) : null;
  if (part === "month" && !isNumber) {
    const month = text.length < 3 ? -1 : MONTHS.findIndex((name) => name.toLowerCase().startsWith(text));
    return month < 0 ? null : month + 1;
  }
  if (!isNumber || text.length > (part === "year" ? 4 : 2)) return null;
  const value = Number(text);
  if (part !== "year" || text.length > 2) return value;
  return value + (value < FIRST_SHORT_YEAR ? 2000 : 1900);
}

function isReal({ year = 2000, month = 1, day = 1, hour = 0, minute = 0, second = 0 }: Moment): boolean {
  const isDay = month >= 1 && month <= 12 && day >= 1 && day <= new Date(Date.UTC(year, month, 0)).getUTCDate();
  return isDay && hour < 24 && minute < 60 && second < 60;
}
