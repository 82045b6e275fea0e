import { escapeXmlValue } from "@quorvel/core/guardedXml";
import type { FreeTextMarkup } from "../../model/markupRecord";
import { normaliseLineBreaks } from "../lineBreaks";
import { joinRuns, type RichTextRun } from "./richTextRun";
import { runCss } from "./runCss";
import { hexColour } from "./styledToRuns";

const NAMESPACES = 'xmlns="http://www.w3.org/1999/xhtml" xmlns:xfa="http://www.xfa.org/schema/xfa-data/1.0/"';
const MAX_FAMILY_LENGTH = 100;

/** The XHTML body that PDF annotations and XFDF keep the runs in. */
export function runsToRichText(runs: readonly RichTextRun[]): string {
  const spans = joinBlankRuns(joinRuns(runs)).map((run) => {
    const css = runCss(run);
    return `<span${css && ` style="${escapeXmlValue(css)}"`}>${linesMarkup(run.text)}</span>`;
  });
  return `<body ${NAMESPACES} xfa:APIVersion="Acrobat:11.0.0" xfa:spec="2.0.2"><p>${spans.join("")}</p></body>`;
}

/** Readers drop elements that hold blanks only, so blanks move into the run before them, or after them at the start. */
function joinBlankRuns(runs: readonly RichTextRun[]): RichTextRun[] {
  const joined: RichTextRun[] = [];
  let leading = "";
  for (const run of runs) {
    const last = joined.at(-1);
    if (run.text.trim() !== "" || !/[^\n]/.test(run.text)) {
      joined.push({ ...run, text: leading + run.text });
      leading = "";
    } else if (last) {
      joined[joined.length - 1] = { ...last, text: last.text + run.text };
    } else {
      leading += run.text;
    }
  }
  return leading ? [{ text: leading }] : joined;
}

/** The body of a justified free text that has no styled runs. */
export function justifiedRichText({ font, contents }: Pick<FreeTextMarkup, "font" | "contents">): string {
  const family = font.family
    .replace(/[^\p{L}\p{Nd} ,._-]/gu, "")
    .slice(0, MAX_FAMILY_LENGTH)
    .trim();
  const css = `font-family:${family || "Helvetica"};font-size:${font.size}pt;color:${hexColour(font.colour)};text-align:justify`;
  const text = linesMarkup(normaliseLineBreaks(contents));
  return `<?xml version="1.0"?><body ${NAMESPACES} xfa:spec="2.0.2" style="${css}"><p style="text-align:justify">${text}</p></body>`;
}

function linesMarkup(text: string): string {
  return text.split("\n").map(escapeXmlValue).join("<br/>");
}

/** Markup text as a PDF literal string can hold it: what the string would need to escape becomes a reference. */
export function pdfRichTextEscape(text: string): string {
  return text.replace(/[^ -~]|[()\\]/gu, (char) => `&#${char.codePointAt(0)};`);
}
