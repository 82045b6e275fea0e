/** Fonts and captions of things shown beside the drawing. */

const STANDARD_FONTS: { readonly [name: string]: string } = {
  "std:Helvetica": "Helvetica, Arial, sans-serif",
  "std:Times": '"Times New Roman", Times, serif',
  "std:Courier": '"Courier New", Courier, monospace',
  "std:Symbol": "Symbol, serif",
  "std:ZapfDingbats": '"Zapf Dingbats", serif',
};

/** The font family that shows a PDF's font best on the screen. */
export function standardFontCss(fontName: string): string {
  if (Object.hasOwn(STANDARD_FONTS, fontName)) return STANDARD_FONTS[fontName]!;
  // Names come out of files: nothing in them may end the quotes.
  const name = fontName.replace(/^(std|doc):/, "").replace(/["\\\p{Cc}]/gu, "");
  return `"${name}", ${genericFamily(name)}`;
}

function genericFamily(name: string): string {
  if (/serif|times|roman|garamond|georgia/i.test(name) && !/sans/i.test(name)) return "serif";
  return /mono|courier|consol/i.test(name) ? "monospace" : "sans-serif";
}

const MONTHS = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];

/** "Ines, 14:05" today, "Ines, 3 Mar" this year, "Ines, 3 Mar 2024" before. Times are milliseconds since 1970. */
export function authorAndTime(author: string, time: number | null | undefined, now: number): string {
  const name = author.trim();
  if (typeof time !== "number" || !Number.isFinite(time)) return name;
  return [name, shortTime(new Date(time), new Date(now))].filter(Boolean).join(", ");
}

function shortTime(time: Date, now: Date): string {
  const twoDigits = (value: number) => String(value).padStart(2, "0");
  if (time.toDateString() === now.toDateString())
    return `${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`;
  const day = `${time.getDate()} ${MONTHS[time.getMonth()]}`;
  return time.getFullYear() === now.getFullYear() ? day : `${day} ${time.getFullYear()}`;
}
