import { PDFString } from "@quorvel/pdf/library/pdfLibrary";
import type { Annotation, FreeTextMarkup } from "../../model/markupRecord";
import { richRunsIfSame } from "../../rich-text/runs/parseRuns";
import type { RichTextRun } from "../../rich-text/runs/richTextRun";
import { richRunsOf } from "../../rich-text/runs/styledToRuns";
import { justifiedRichText, pdfRichTextEscape, runsToRichText } from "../../rich-text/runs/writeRuns";

/** The rich text of a free text, as far as it says more than its plain text and its font do. */
export function freeTextRichText(markup: FreeTextMarkup): PDFString | undefined {
  const isJustified = markup.align === "justify";
  const runs = richRunsOf(markup);
  if (!runs) return isJustified ? richTextString(justifiedRichText(markup)) : undefined;
  const body = bodyOf(runs);
  return richTextString(isJustified ? body.replace("<p", '<p style="text-align:justify"') : body);
}

/** The rich text of a comment. */
export function plainRichText({ contents, richContents }: Annotation): PDFString | undefined {
  const runs = richRunsIfSame(contents, richContents);
  return runs ? richTextString(bodyOf(runs)) : undefined;
}

function bodyOf(runs: readonly RichTextRun[]): string {
  return `<?xml version="1.0"?>${runsToRichText(runs)}`;
}

function richTextString(body: string): PDFString {
  return PDFString.of(pdfRichTextEscape(body));
}
