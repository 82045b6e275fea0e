import type { FormField } from "./formField";

/**
 * How a text field shows its value, and takes what is typed. Scripts of a drawing are never run: only the formats of
 * numbers that form editors write are read from them.
 */
export interface ValueFormat {
  /** The value as it stands on the page. */
  show(value: string): string;
  /** The value as people change it. */
  toTyped(value: string): string;
  toValue(typed: string): string;
}

const NUMBER_FORMAT =
  /^\s*AFNumber_Format\s*\(\s*(\d{1,2})\s*,\s*([0-4])\s*,\s*([0-3])\s*,\s*\d+\s*,\s*(["'])((?:\\.|(?!\4).){0,32})\4\s*,\s*(true|false)\s*\)\s*;?\s*$/;
const PERCENT_FORMAT = /^\s*AFPercent_Format\s*\(\s*(\d{1,2})\s*,\s*([0-4])\s*(?:,\s*(?:true|false)\s*)?\)\s*;?\s*$/;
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

const AS_TYPED: ValueFormat = { show: (value) => value, toTyped: (value) => value, toValue: (typed) => typed };

const formats = new WeakMap<FormField["actions"], ValueFormat>();

export function valueFormat({ actions }: Pick<FormField, "actions">): ValueFormat {
  const format = formats.get(actions) ?? readFormat(actions);
  formats.set(actions, format);
  return format;
}

function readFormat(actions: FormField["actions"]): ValueFormat {
  for (const { data } of actions.F ?? []) {
    const script: unknown = data?.JS;
    if (typeof script !== "string" || script.length > MAX_SCRIPT) continue;
    const number = NUMBER_FORMAT.exec(script);
    if (number) {
      const [, decimals, style, negative, , quoted, isPrefix] = number;
      const currency = unescaped(quoted);
      return numberFormat(Number(style), (value) => {
        const digits = digitsOf(Math.abs(value), Number(decimals), Number(style));
        const text = isPrefix === "true" ? currency + digits : digits + currency;
        if (value >= 0 || !/[1-9]/.test(digits)) return text;
        return Number(negative) > 1 ? `(${text})` : `-${text}`; // others show some in red alone
      });
    }
    const percent = PERCENT_FORMAT.exec(script);
    if (percent) {
      const [decimals, style] = percent.slice(1).map(Number);
      const sign = (value: number) => (value < 0 ? "-" : "");
      return numberFormat(style, (value) => `${sign(value)}${digitsOf(Math.abs(value * 100), decimals, style)}%`);
    }
  }
  return AS_TYPED;
}

function unescaped(quoted: string): string {
  return quoted
    .replace(/\\u([0-9a-f]{4})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)))
    .replace(/\\(.)/g, "$1");
}

/** Values are written with a decimal point, whatever the page shows. Texts that are no numbers stay as they are. */
function numberFormat(style: number, show: (value: number) => string): ValueFormat {
  const hasComma = SEPARATORS[style][1] === ",";
  return {
    show(text) {
      const plain = text.replace(/[,\s]/g, "");
      const value = plain === "" ? Number.NaN : Number(plain);
      return Number.isFinite(value) ? show(value) : text;
    },
    toTyped: (value) => (hasComma && /^-?\d*\.\d+$/.test(value) ? value.replace(".", ",") : value),
    toValue(typed) {
      if (!hasComma) return typed;
      const text = typed.trim();
      if (/^-?\d{1,3}(\.\d{3})+(,\d*)?$/.test(text)) return text.replaceAll(".", "").replace(",", ".");
      return /^-?\d*,\d*$/.test(text) ? text.replace(",", ".") : typed;
    },
  };
}

function digitsOf(value: number, decimals: number, style: number): string {
  const [thousands, point] = SEPARATORS[style];
  const [whole, rest] = value.toFixed(Math.min(decimals, MAX_DECIMALS)).split(".");
  const grouped = whole.replace(/\B(?=(\d{3})+$)/g, thousands);
  return rest ? grouped + point + rest : grouped;
}
