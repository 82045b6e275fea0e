/*
 * Writes pages as plain text, HTML or RTF, each returned as one string. All three take a page's
 * paragraphs from `paragraphs` and the text of each line from `recordedLineText`, and differ in
 * how they join, mark up and escape them.
 */
import { escapeXmlValue } from "@quorvel/core/guardedXml";
import type { PageReading, RecordedLine } from "../../reading/pageRecord";
import { recordedLineText } from "../../reading/paragraphsAndTables/cells";
import { paragraphs } from "../../reading/paragraphsAndTables/paragraphs";

/**
 * A form feed, the usual page break of plain text.
 */
const PAGE_BREAK = "\n\f";

/** Lines, with a blank line between paragraphs. */
export function toText(pages: readonly PageReading[]): string {
  return pages
    .map((page) =>
      paragraphs(page)
        .map((lines) => lines.map(recordedLineText).join("\n"))
        .join("\n\n"),
    )
    .join(PAGE_BREAK);
}

const PAGE_STYLE = "body{font-family:Arial,sans-serif;max-width:50em;margin:2em auto;padding:0 1em}p{margin:0 0 .6em}";

export function toHtml(pages: readonly PageReading[], title: string): string {
  const sections = pages.map((page, index) => {
    // A paragraph takes the size of its first line, and its lines are joined by blanks so that the
    // browser can wrap them anew.
    const texts = paragraphs(page).map(
      (lines) => `<p style="font-size:${lines[0].size.toFixed(1)}pt">${lines.map(htmlLine).join(" ")}</p>`,
    );
    return `<section aria-label="Page ${index + 1}">\n${texts.join("\n")}\n</section>`;
  });
  const head = `<meta charset="utf-8"><title>${escapeXmlValue(title)}</title><style>${PAGE_STYLE}</style>`;
  return `<!doctype html>\n<html><head>${head}</head><body>\n${sections.join("\n<hr>\n")}\n</body></html>\n`;
}

function htmlLine(line: RecordedLine): string {
  // Escaped before the tags are put around it, which would otherwise be escaped too.
  const text = escapeXmlValue(recordedLineText(line));
  const bold = line.bold ? `<b>${text}</b>` : text;
  return line.italic ? `<i>${bold}</i>` : bold;
}

export function toRtf(pages: readonly PageReading[]): string {
  const texts = pages.map((page) =>
    paragraphs(page)
      .map((lines) => `{\\pard\\sa120 ${lines.map(rtfLine).join("")}\\par}`)
      .join("\n"),
  );
  return `{\\rtf1\\ansi\\deff0{\\fonttbl{\\f0 Arial;}}\n${texts.join("\n\\page\n")}\n}`;
}

function rtfLine(line: RecordedLine): string {
  // RTF counts in half points: 10.5 becomes 21. The least is 2, one point.
  const size = Math.max(2, Math.round(line.size * 2));
  // The braces keep bold, italic and size to this line; the blank before the last one parts it
  // from the next.
  return `{${line.bold ? "\\b " : ""}${line.italic ? "\\i " : ""}\\fs${size} ${rtfText(recordedLineText(line))} }`;
}

/** Other letters than those of ASCII are written as the signed numbers of their UTF-16 units. */
function rtfText(text: string): string {
  // Without the `u` flag the pattern matches single UTF-16 units, so a letter beyond 65,535
  // becomes two numbers.
  return text.replace(/[^ -~]|[\\{}]/g, (character) => {
    const code = character.charCodeAt(0);
    if (code < 32) return " ";
    // Units above 32,767 turn negative: 65,281 is written as -255. The question mark is what
    // readers without Unicode show instead.
    return code < 127 ? `\\${character}` : `\\u${code > 32_767 ? code - 65_536 : code}?`;
  });
}
