import { DATE_PATTERNS, DatePattern, TIME_PATTERNS } from "./dateFormat";
import type { FormField } from "./formField";

/**
 * How a text field shows its value, and takes what is typed. Scripts of a drawing are never run: only the formats of
 * numbers and dates that form editors write are read from them.
 */
export interface ValueFormat {
  /** The value as it stands on the page. */
  show(value: string): string;
  /** The value as people change it. */
  toTyped(value: string): string;
  toValue(typed: string): string;
  /** What the field takes, where the value is nothing of the kind: it stays as it was typed. */
  fault(value: string): string | null;
  /** What stands before the decimals; missing where values are no numbers. */
  readonly decimalMark?: "," | ".";
}

const NUMBER_FORMAT =
  /^\s*AFNumber_Format\s*\(\s*(\d{1,2})\s*,\s*([0-4])\s*,\s*([0-3])\s*,\s*\d+\s*,\s*(["'])((?:\\.|(?!\4).){0,32})\4\s*,\s*(true|false)\s*\)\s*;?\s*$/;
const PERCENT_FORMAT = /^\s*AFPercent_Format\s*\(\s*(\d{1,2})\s*,\s*([0-4])\s*(?:,\s*(?:true|false)\s*)?\)\s*;?\s*$/;
const DATE_FORMAT = /^\s*AF(Date|Time)_Format(?:Ex)?\s*\(\s*(?:(\d{1,2})|(["'])([^"'\\]{1,40})\3)\s*\)\s*;?\s*$/;
const MAX_SCRIPT = 2048;
const MAX_DECIMALS = 20;

/** Between thousands and before the decimals, by the number that stands in the script. */
const SEPARATORS = [
  [",", "."],
  ["", "."],
  [".", ","],
  ["", ","],
  ["'", "."],
] as const;

const AS_TYPED: ValueFormat = {
  ...{ show: (value) => value, toTyped: (value) => value, toValue: (typed) => typed, fault: () => null },
};

const formats = new WeakMap<FormField["actions"], ValueFormat>();

export function valueFormat({ actions }: Pick<FormField, "actions">): ValueFormat {
  const format = formats.get(actions) ?? readFormat(actions);
  formats.set(actions, format);
  return format;
}

/** Whether a script shows the value in a way that we can't tell. */
export function hasUnknownFormat(field: Pick<FormField, "actions">): boolean {
  return (field.actions.F?.length ?? 0) > 0 && valueFormat(field) === AS_TYPED;
}

/** What a number field shows, with a decimal point, commas between thousands and a minus; null for other fields. */
export function withDecimalPoint(field: Pick<FormField, "actions">, shown: string): string | null {
  const { decimalMark } = valueFormat(field);
  if (!decimalMark) return null;
  return shown.replace(/[.,']/g, (mark) => (mark === decimalMark ? "." : ",")).replace(/^\((.*)\)$/, "-$1");
}

/** The number that a value stands for: with a decimal point, and perhaps with commas between thousands. */
export function numberOf(value: string): number | null {
  const text = value.replace(/\s/g, "");
  const isNumber = /^[-+]?(\d+\.?\d*|\.\d+|\d{1,3}(,\d{3})+(\.\d*)?)$/.test(text);
  return isNumber ? Number(text.replaceAll(",", "")) : null;
}

function readFormat(actions: FormField["actions"]): ValueFormat {
  for (const { data } of actions.F ?? []) {
    const script: unknown = data?.JS;
    if (typeof script !== "string" || script.length > MAX_SCRIPT) continue;
    const number = NUMBER_FORMAT.exec(script);
    if (number) {
      const [, decimals, style, negative, , quoted, isPrefix] = number;
      const currency = unescaped(quoted);
      const show = (value: number) => {
        const digits = digitsOf(Math.abs(value), Number(decimals), Number(style));
        const text = isPrefix === "true" ? currency + digits : digits + currency;
        if (value >= 0 || !/[1-9]/.test(digits)) return text;
        return Number(negative) > 1 ? `(${text})` : `-${text}`; // others show some in red alone
      };
      return numberFormat({
        style: Number(style),
        unit: currency,
        example: digitsOf(1250.5, Number(decimals), Number(style)),
        show,
      });
    }
    const percent = PERCENT_FORMAT.exec(script);
    if (percent) {
      const [decimals, style] = percent.slice(1).map(Number);
      const sign = (value: number) => (value < 0 ? "-" : "");
      const show = (value: number) => `${sign(value)}${digitsOf(Math.abs(value * 100), decimals, style)}%`;
      return numberFormat({ style, unit: "", example: `${digitsOf(0.25, 2, style)} for 25%`, show });
    }
    const [, kind, place, , pattern = (kind === "Time" ? TIME_PATTERNS : DATE_PATTERNS)[Number(place)]] =
      DATE_FORMAT.exec(script) ?? [];
    if (pattern) return dateFormat(new DatePattern(pattern), kind === "Time" ? "time" : "date");
  }
  return AS_TYPED;
}

function unescaped(quoted: string): string {
  return quoted
    .replace(/\\u([0-9a-f]{4})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/\\(.)/g, "$1");
}

interface NumberFacts {
  /** A place in `SEPARATORS`. */
  readonly style: number;
  /** What may stand beside the number. */
  readonly unit: string;
  readonly example: string;
  readonly show: (value: number) => string;
}

/** Values are written with a decimal point, whatever the page shows. Texts that are no numbers stay as they are. */
function numberFormat({ style, unit, example, show }: NumberFacts): ValueFormat {
  const hasComma = SEPARATORS[style][1] === ",";
  const toValue = (typed: string) => {
    const text = (unit.trim() ? typed.replace(unit.trim(), "") : typed).replace(/[\s']/g, "");
    if (!hasComma) return numberOf(text) === null ? typed : text.replaceAll(",", "");
    if (/^-?\d{1,3}(\.\d{3})+(,\d*)?$/.test(text)) return text.replaceAll(".", "").replace(",", ".");
    if (/^-?\d*,\d*$/.test(text)) return text.replace(",", ".");
    return numberOf(text) === null || text.includes(",") ? typed : text;
  };
  // Other programs write some values as people type them.
  const read = (value: string) => numberOf(value) ?? numberOf(toValue(value));
  return {
    decimalMark: hasComma ? "," : ".",
    show(text) {
      const value = read(text);
      return value === null ? text : show(value);
    },
    toTyped: (value) => (hasComma && /^-?\d*\.\d+$/.test(value) ? value.replace(".", ",") : value),
    toValue,
    fault: (value) => (value.trim() === "" || read(value) !== null ? null : `Enter a number, such as ${example}.`),
  };
}

function dateFormat(pattern: DatePattern, what: "date" | "time"): ValueFormat {
  if (!pattern.isRead) return AS_TYPED;
  return {
    ...AS_TYPED,
    // Other programs read a date by the pattern alone, and make another day of some that we understand.
    toValue: (typed) => pattern.format(typed) ?? typed,
    show: (text) => pattern.format(text) ?? text,
    fault: (value) =>
      value.trim() === "" || pattern.format(value) ? null : `Enter a ${what}, such as ${pattern.example}.`,
  };
}

function digitsOf(value: number, decimals: number, style: number): string {
  const [thousands, point] = SEPARATORS[style];
  const [whole, rest] = value.toFixed(Math.min(decimals, MAX_DECIMALS)).split(".");
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, thousands);
  return rest ? grouped + point + rest : grouped;
}
